/*
 * Writes mail settings with TEBOMailSet(), reads them back with TEBOMailGet(), and looks at the
 * file between the two: its mode, and that the password isn't legible in it. The cases edit that
 * file and the defaults by hand to reach states that the functions themselves don't produce. What
 * a successful TEBOMailGet() filled is released with TEBOMailFree() before the record is filled
 * again.
 */
#include <tebosdk/mail.h>

#include "tests/test.h"

static const char kSettings[] = "/usr/tebo/etc/tebosmtp.conf";

TEST("mail settings come from the defaults, and what is set reads back, closed to others") {
  TEBOMAIL mail;
  // The record is uninitialised on purpose: a failed reading must still leave null pointers in it.
  EQUAL(TEBOMailGet(&mail), -1);  // no defaults either
  EQUAL(mail.server, nullptr);
  Put("/usr/tebo/etc.defaults/tebosmtp.conf", "eventsmtp=\"\"\neventport=\"\"\neventsubjectprefix=\"[Box]\"\n");
  Shell("mkdir -p /usr/tebo/etc");
  EQUAL(TEBOMailGet(&mail), 0);
  // The reading itself has made this file from the defaults.
  EQUAL(Shell("stat -c %a " + std::string(kSettings)), "600\n");
  // An empty port in the defaults counts as 25.
  EQUAL(mail.port, 25);
  EQUAL(mail.auth, 0);
  EQUAL(mail.subjectPrefix, "[Box]");
  EQUAL(mail.senderName, "");
  EQUAL(mail.textFolder, nullptr);
  EQUAL(TEBOMailSetTextDir(&mail, "/a/"), 0);
  EQUAL(TEBOMailSetTextDir(&mail, "/b/"), 0);
  EQUAL(mail.textFolder, "/b/");
  TEBOMailFree(&mail);
  // Freeing twice has to be harmless, so the first call must leave nothing behind that could be
  // freed again.
  TEBOMailFree(&mail);

  char server[] = "mail.example.com", user[] = "joe", password[] = "a \"secret\" = 1", sender[] = "The \"Box\"";
  TEBOMAIL wanted{};
  wanted.server = server, wanted.user = user, wanted.password = password, wanted.senderName = sender;
  wanted.port = 465, wanted.auth = 1, wanted.ssl = 1;
  // Opened to others first, so that the next check shows TEBOMailSet() closing an existing file.
  Shell("chmod 644 " + std::string(kSettings));
  EQUAL(TEBOMailSet(&wanted), 0);
  EQUAL(Shell("stat -c %a " + std::string(kSettings)), "600\n");
  EQUAL(Text(kSettings).find("secret"), std::string::npos);
  wanted.user = wanted.password = nullptr;  // stay as they are
  EQUAL(TEBOMailSet(&wanted), 0);
  EQUAL(TEBOMailGet(&mail), 0);
  EQUAL(mail.server, server);
  EQUAL(mail.port, 465);
  EQUAL(mail.auth, 1);
  EQUAL(mail.ssl, 1);
  EQUAL(mail.user, user);
  EQUAL(mail.password, password);
  EQUAL(mail.senderName, sender);
  EQUAL(mail.subjectPrefix, "[Box]");
  TEBOMailFree(&mail);

  const std::string before = Text(kSettings);
  // Written as it is, the line break would add a second eventsmtp line. The whole call is refused,
  // so the new server isn't stored either.
  char other[] = "other", lines[] = "a@b\neventsmtp=\"evil\"";
  wanted.server = other, wanted.mail1 = lines;
  EQUAL(TEBOMailSet(&wanted), -1);
  EQUAL(Text(kSettings), before);

  // A password that can't be read matters where one is wanted.
  Shell("sed -i 's/^eventpasscrypted=.*/eventpasscrypted=\"?\"/' " + std::string(kSettings));
  EQUAL(TEBOMailGet(&mail), -1);
  Shell("sed -i 's/^eventauth=.*/eventauth=\"no\"/' " + std::string(kSettings));
  EQUAL(TEBOMailGet(&mail), 0);
  TEBOMailFree(&mail);
}

TEST("a server that wants OAuth gets a new access token, and the stored password stays") {
  char password[] = "secret", token[] = "token";
  TEBOMAIL mail{};
  Shell("mkdir -p /usr/tebo/etc");
  mail.password = token;
  EQUAL(TEBOMailSet(&mail), 0);  // lends us the enciphered token
  const std::string text = Text(kSettings), key = "eventpasscrypted=";
  const std::string line = text.substr(text.find(key) + key.size());
  Put("/usr/tebo/bin/notification_refresh_token",
      "#!/bin/sh\necho 'smtp_access_token=" + line.substr(0, line.find('\n')) + "' > /tmp/tebosmtpoauth.conf\n");
  mail.password = password;
  EQUAL(TEBOMailSet(&mail), 0);
  mail.auth = 2, mail.password = token;
  EQUAL(TEBOMailSet(&mail), 0);
  EQUAL(TEBOMailGet(&mail), 0);
  EQUAL(mail.auth, 2);
  EQUAL(mail.password, token);
  TEBOMailFree(&mail);

  Shell("chown nobody /tmp/tebosmtpoauth.conf");  // put there by somebody else
  // The program now writes nothing, so the file of the wrong owner stays and must be ignored.
  Put("/usr/tebo/bin/notification_refresh_token", "#!/bin/sh\n");
  EQUAL(TEBOMailGet(&mail), 0);
  EQUAL(mail.password, "");
  TEBOMailFree(&mail);
  // Back to an ordinary login: the password stored before the switch to OAuth is still there, not
  // the token given along with auth 2.
  Shell("sed -i s/google_oauth/YES/ " + std::string(kSettings));
  EQUAL(TEBOMailGet(&mail), 0);
  EQUAL(mail.auth, 1);
  EQUAL(mail.password, password);
  TEBOMailFree(&mail);
}
