/*
 * Sends mails through the SDK to a server that the test starts, then looks at what arrived, at the
 * reason left for the caller and at the record meant for the SMTP library. The cases that send
 * need an order: certificate and server first, then the switch smtp_mail_enabled and a text under
 * the mail's tag, then the sending. Settings is a complete account, from which a case departs
 * field by field. The last case sends nothing and only fills records.
 */
#include <tebosdk/mail.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include "tests/servers.h"

namespace {

// The fields are plain pointers, so the texts are static and outlast the object. A case changes a
// setting by pointing its field elsewhere; what isn't set here is null or 0.
struct Settings : TEBOMAIL {
  Settings() : TEBOMAIL{} {
    static char texts[][24] = {"mail.test", "nas", "se:cret", "joe@home.test", "bad@home.test", "[Box] "};
    server = texts[0], user = texts[1], password = texts[2], mail1 = texts[3], mail2 = texts[4],
    subjectPrefix = texts[5];
    port = 465, auth = 1, ssl = 1;
  }
};

bool Has(const std::string &text, const char *part) { return text.find(part) != std::string::npos; }

}  // namespace

TEST("a mail reaches its recipients over TLS and with a login, though the server refuses one of them") {
  MakeCertificate();
  TrustCertificate();
  StartMailServer();
  Shell("hostname store1.home.test");
  Put("/etc/teboinfo.conf", "smtp_mail_enabled=\"yes\"\nmaillang=\"def\"\n");
  // A line with a lone dot ends a mail in SMTP, and a leading dot is doubled on the way. Both
  // kinds of line have to arrive as they are written here.
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: Disk %N% failed\n\nDear user,\n.\n..ü\r\n");
  Settings settings;
  Shell("mkdir -p /usr/tebo/etc");
  EQUAL(TEBOMailSet(&settings), 0);
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  // The line break would begin a header of its own, Bcc, if it reached the subject as it is. The
  // subject expected below has a space in its place.
  TLIBCSzHashSetValue(&values, "%N%", "1\nBcc: all@home.test");
  TEBOMailSendMessageWithoutBlock("Disk", &values, nullptr, nullptr);
  TLIBCSzHashFree(values);
  CHECK(Appears("/tmp/mails/1"));
  const std::string mail = Text("/tmp/mails/1");
  CHECK(mail.starts_with("<joe@home.test>\nDate: "));
  // printf adds no line end and -w0 keeps the output in one line, so it can be compared with the
  // header directly.
  const std::string subject = Shell("printf '[Box] Disk 1 Bcc: all@home.test failed' | base64 -w0");
  CHECK(Has(mail, ("\r\nSubject: =?UTF-8?B?" + subject + "?=\r\n").c_str()));
  const std::string sender = Shell("printf 'store1 - StorBrick' | base64 -w0");
  CHECK(Has(mail, ("\r\nFrom: =?UTF-8?B?" + sender + "?= <joe@home.test>\r\n").c_str()));
  CHECK(mail.ends_with("charset=utf-8\r\nContent-Transfer-Encoding: 8bit\r\n\r\nDear user,\r\n.\r\n..ü\r\n"));

  // No server takes a line of more than 998 bytes.
  std::string paragraph;
  // The character takes three bytes in UTF-8, so the paragraph is one line of 350 * 3 = 1050 bytes
  // and can't go out as 8bit like the first mail.
  for (int i = 0; i < 350; i++) paragraph += "\u78C1";
  Put("/usr/tebo/etc/notification/mails", "[Disk]\nSubject: own\n\n" + paragraph + "\n");
  settings.port = 25;
  EQUAL(TEBOMailSet(&settings), 0);
  TEBOMailSendMessage("Disk", nullptr, "ann@home.test", nullptr);
  CHECK(Text("/tmp/mails/2").starts_with("<ann@home.test>\n"));
  const std::string encoded = Text("/tmp/mails/2");
  // The split leaves the carriage return at the end of a line: 76 characters of base64 and this
  // one make 77.
  for (const std::string_view line : Split(std::string_view(encoded), "\n")) CHECK(line.size() <= 77);
  CHECK(Has(encoded, "\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Transfer-Encoding: base64\r\n\r\n"));
  // sed drops the headers up to the first empty line. The decoded text ends with \r\n although the
  // file had \n: line ends are converted before the encoding.
  EQUAL(Shell("sed '1,/^\r$/d' /tmp/mails/2 | tr -d '\r' | base64 -d"), paragraph + "\r\n");
  Put("/etc/teboinfo.conf", "smtp_mail_enabled=\"no\"\n");
  TEBOMailSendMessage("Disk", nullptr, nullptr, nullptr);
  EQUAL(access("/tmp/mails/3", F_OK), -1);
}

TEST("who waits for a mail learns why it has not gone out") {
  MakeCertificate();
  StartMailServer();
  Put("/etc/teboinfo.conf", "smtp_mail_enabled=\"yes\"\n");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: x\n");
  const std::string file = "/tmp/tebosmtp_errmsg." + std::to_string(getpid());
  // The file is emptied before a sending, so what is read afterwards belongs to this attempt. An
  // empty result means that no reason was left.
  const auto reason = [&file](const TEBOMAIL &settings, const char *recipient) {
    Put(file, "");
    TEBOMailSendMessage("Disk", nullptr, recipient, &settings);
    return Text(file);
  };
  Settings settings;
  // Has to come before TrustCertificate(), after which the next attempt goes through.
  CHECK(Has(reason(settings, nullptr), "certificate"));  // nobody has signed it
  TrustCertificate();
  EQUAL(reason(settings, "joe@home.test"), "");
  CHECK(Has(reason(settings, "bad@home.test"), "550"));
  // This recipient carries a line break and a second SMTP command. It has to be refused as a
  // whole.
  CHECK(Has(reason(settings, "a@b>\r\nRCPT TO:<c@d"), "Bad recipient"));
  char wrong[] = "wrong";
  settings.password = wrong;
  CHECK(Has(reason(settings, nullptr), "denied"));
  settings.port = 1;
  CHECK(Has(reason(settings, nullptr), "connect"));
  EQUAL(access("/tmp/mails/2", F_OK), -1);
}

TEST("a relay that greets late gets the mail, and one without encryption no password") {
  MakeCertificate();
  StartMailServer();
  Put("/etc/teboinfo.conf", "smtp_mail_enabled=\"yes\"\n");
  Put("/usr/tebo/teboman/webman/texts/enu/mails", "[Disk]\nSubject: x\n");
  Settings settings;
  settings.port = 24;
  // It has no full name, but an address.
  const std::string address = "10.9.9.1";
  // The host name has no domain, so the greeting has to fall back on an address. The veth pair
  // provides a known one without a real network.
  Shell("hostname store1; ip link add eth0 type veth peer name far; ip address add " + address +
        "/24 dev eth0; ip link set eth0 up");
  TEBOMailSendMessage("Disk", nullptr, nullptr, &settings);
  CHECK(Text("/tmp/heard").starts_with(("EHLO [" + address + "]\r\n").c_str()));
  // ssl and auth are still 1 from Settings: after the greeting neither the login nor the sender
  // may go over an open connection.
  CHECK(!Has(Text("/tmp/heard"), "AUTH") && !Has(Text("/tmp/heard"), "MAIL"));
}

TEST("a mail's record holds a login only where one is wanted, and the second recipient first") {
  Settings settings;
  settings.auth = 0;
  void *library = nullptr;
  const auto release =
      reinterpret_cast<decltype(&TEBOSMTPFreeTEBOSMTP)>(MyDlOpen(&library, "libtebosmtp.so", "TEBOSMTPFreeTEBOSMTP"));
  CHECK(release);
  TEBOSMTP smtp{};
  EQUAL(TEBOMailFillSMTPStruct(&smtp, &settings, "Box", nullptr), 0);
  EQUAL(smtp.user, nullptr);
  EQUAL(smtp.password, nullptr);
  EQUAL(smtp.recipients->address, "bad@home.test");
  EQUAL(smtp.recipients->next->address, "joe@home.test");
  release(&smtp);
  // With no address of its own to send from, the account uses the given recipient as sender too.
  // That recipient also takes the place of mail2, which is still set.
  settings.mail1 = settings.senderAddress = nullptr;
  EQUAL(TEBOMailFillSMTPStruct(&smtp, &settings, "Box", "ann@home.test"), 0);
  EQUAL(smtp.sender->name, "Box");
  EQUAL(smtp.sender->address, "ann@home.test");
  EQUAL(smtp.recipients->next, nullptr);
  release(&smtp);
  // As somebody has typed it.
  char typed[][24] = {" mail.test ", "joe@home.test ", "the box", "joe "};
  // Spaces around the values have to go. "the box" is no address, so mail1 becomes the sender
  // instead.
  settings.server = typed[0], settings.mail1 = typed[1], settings.senderAddress = typed[2], settings.user = typed[3];
  settings.auth = 1;
  EQUAL(TEBOMailFillSMTPStruct(&smtp, &settings, "Box", nullptr), 0);
  EQUAL(Format("%s|%s|%s|%s", smtp.server, smtp.user, smtp.sender->address, smtp.recipients->next->address),
        "mail.test|joe|joe@home.test|joe@home.test");
  // Some have typed two addresses into the field of one.
  char both[] = "joe@home.test; eve@home.test", second[] = "ann@home.test";
  // The sender must be a single address where there is one: neither "the box" nor the two in mail1
  // will do, so the given recipient is taken, else mail2. With neither, mail1 is used as it
  // stands.
  const struct {
    char *mail1, *mail2;
    const char *recipient, *sender;
  } cases[] = {{both, second, nullptr, second},
               {both, second, "eve@home.test", "eve@home.test"},
               {both, nullptr, nullptr, both}};
  for (const auto &each : cases) {
    // In the first round this frees the record of the typed values, later that of the round
    // before.
    release(&smtp);
    settings.mail1 = each.mail1, settings.mail2 = each.mail2;
    EQUAL(TEBOMailFillSMTPStruct(&smtp, &settings, "Box", each.recipient), 0);
    EQUAL(smtp.sender->address, each.sender);
  }
  settings.server = nullptr;
  EQUAL(TEBOMailFillSMTPStruct(&smtp, &settings, "Box", nullptr), -1);
  release(&smtp);
}
