/*
 * Sends short messages to a web server that plays the provider, and reads in /tmp/requests what
 * was asked of it. A message starts as a tag, whose text is looked up in a mails file, gets its
 * values filled in, and goes into the provider's URL template once for each phone. StartProvider
 * must come before the first message. The last two tests call the pause check and the text lookup
 * directly, without a server.
 */
#include <tebosdk/sms.h>

#include "tests/servers.h"

namespace {

constexpr char kEnglish[] = "/usr/tebo/teboman/webman/texts/enu/mails";

struct Settings : TEBOSMS {
  // The pointers lead into one static array that outlives each object. All else stays zero,
  // intervalOn among it, so a test can send several messages without a pause. User and password
  // hold &, # and a placeholder, to show that what was filled in is neither part of the URL's
  // syntax nor filled in again.
  Settings() : TEBOSMS{} {
    static char texts[][96] = {"Any",        "https://sms.test/?u=@@USER@@&p=@@PASS@@&to=@@PHONE@@&text=@@TEXT@@",
                               "%20",        "joe&co",
                               "@@TEXT@@#1", "491711234567"};
    provider = texts[0], urlTemplate = texts[1], sepChar = texts[2], user = texts[3], password = texts[4],
    phone1 = texts[5];
  }
};

void StartProvider(const char *answers) {
  MakeCertificate();
  TrustCertificate();
  Shell("mkdir -p /usr/tebo/bin && ln -s /usr/bin/wget /usr/tebo/bin/wget");
  StartWebServer(answers);
}

// The first line, without "GET " and the protocol.
std::string Request(int number) {
  const std::string text = Text(Format("/tmp/requests/%d", number));
  return text.substr(4, text.find(" HTTP") - 4);
}

}  // namespace

TEST("a message goes once to each phone, and nothing in it changes the request") {
  StartProvider("drop\n");  // it has got the message, but says nothing
  Put(kEnglish, "[Disk]\nSubject: Disk %N% of %HOSTNAME%\n\nDear user,\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Festplatte\n");
  Put("/etc/teboinfo.conf", "maillang=\"ger\"\n");
  Shell("hostname store1.home.test");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%N%", "1&to=0#\nü");
  Settings settings;
  char phone[] = " 1 ", none[] = " ";
  settings.phone2 = phone;
  TEBOSmsSendMessage("Disk", &values, &settings, SMS_SOURCE_MANAGEMENT, SMS_PHONE_BY_SETTINGS);
  const std::string account = "/?u=joe%26co&p=@@TEXT@@%231&to=";
  // The value's line break is gone, & and # are escaped, spaces become sepChar, and the host name
  // ends at its first dot. The English subject is sent although maillang is ger.
  const std::string text = "&text=Disk%201%26to=0%23%C3%BC%20of%20store1";
  EQUAL(Request(1), account + "%2B491711234567" + text);
  // This is already the second phone, so the server's silence didn't make the first message go
  // twice. The blanks around 1 are cut.
  EQUAL(Request(2), account + "%2B1" + text);
  settings.phone2 = none;
  TEBOSmsSendMessageWithoutBlock("Disk", &values, &settings, SMS_SOURCE_MANAGEMENT, SMS_PHONE_AS_STORED);
  // The values go while the message may still be on its way, so the sending must not need them
  // after the call.
  TLIBCSzHashFree(values);
  CHECK(Appears("/tmp/requests/3"));
  EQUAL(Request(3), account + "491711234567" + text);
  Shell("echo > /etc/ssl/certs/ca-certificates.crt");  // now anybody may have its name
  TEBOSmsSendMessage("Disk", nullptr, &settings, SMS_SOURCE_MANAGEMENT, SMS_PHONE_AS_STORED);
  // Had the blank second phone counted as a number, there would be a fourth request, too.
  EQUAL(access("/tmp/requests/4", F_OK), -1);
}

TEST("one provider gets every language's letters") {
  StartProvider("200 OK\n");
  Put("/usr/tebo/teboman/webman/texts/ger/mails", "[Disk]\nSubject: Hi ü\xF0\x9F\x92\xBE\xFF\n");
  Put("/etc/teboinfo.conf", "maillang=\"ger\"\n");
  Settings settings;
  char provider[] = "clickatell";
  settings.provider = provider;
  TEBOSmsSendMessage("Disk", nullptr, &settings, SMS_SOURCE_MANAGEMENT, SMS_PHONE_AS_STORED);
  // Each letter is UTF-16 in hex: ü is 00FC, the character beyond 16 bits is the pair D83D DCBE,
  // and the stray byte 0xFF becomes 003F, a question mark. Here the German text is used.
  CHECK(Request(1).ends_with("&text=00480069002000FCD83DDCBE003F&unicode=1"));
}

TEST("the stored settings hold, and what is no message counts for no pause") {
  StartProvider("200 OK\n");
  const std::string settings =
      "[tebosms]\nsms_enable=yes\nserver=Any\nuser=u\npasswd=\nphone1code=49\nphone1num=1\nphone2code=\nphone2num=\n"
      "interval=1\n[Any]\nport=443\nurl=x\nsepchar=+\nneedssl=yes\ntemplate=https://sms.test/?";
  Put(kEnglish, "[Disk]\nSubject: a b\nSubject: c\n[Silent]\nDear user,\n");
  Put("/usr/tebo/etc/tebosms.conf", settings + "to=@@PHONE@@\n");
  const auto send = [](const char *tag) {
    TEBOSmsSendMessage(tag, nullptr, nullptr, SMS_SOURCE_MANAGEMENT, SMS_PHONE_INTERNATIONAL);
  };
  send("Disk");  // the template has no place for the text
  Put("/usr/tebo/etc/tebosms.conf", settings + "to=@@PHONE@@&text=@@TEXT@@\n");
  // A text without a subject and an unknown tag send nothing. If they started the pause of one
  // minute, the next message would be held back.
  send("Silent");
  send("Unknown");
  EQUAL(access("/tmp/requests/1", F_OK), -1);
  send("Disk");
  // The two subject lines are joined with nothing between them; sepchar replaces only the space
  // within the first.
  EQUAL(Request(1), "/?to=%2B491&text=a+bc");
  send("Disk");  // a moment later
  EQUAL(access("/tmp/requests/2", F_OK), -1);
}

TEST("messages keep their distance, whatever stands in /tmp and whatever the clock did") {
  constexpr char kLast[] = "/tmp/LastSmsTime.Management";
  const long long now = time(nullptr);
  const auto check = [&](long long last, int minutes) {
    Put(kLast, std::to_string(last));
    // 0 lets a message go, -1 holds it back.
    return TEBOSmsIntervalCheck(1, minutes, SMS_SOURCE_MANAGEMENT);
  };
  EQUAL(TEBOSmsIntervalCheck(0, 5, SMS_SOURCE_MANAGEMENT), 0);
  EQUAL(access(kLast, F_OK), -1);
  Put("/etc/victim", "0");
  Shell("ln -s /etc/victim " + std::string(kLast));
  EQUAL(TEBOSmsIntervalCheck(1, 5, SMS_SOURCE_MANAGEMENT), 0);
  // The time must not be written through a link that somebody put there. The next check returns
  // -1, so it was kept all the same.
  EQUAL(Text("/etc/victim"), "0");
  EQUAL(TEBOSmsIntervalCheck(1, 5, SMS_SOURCE_MANAGEMENT), -1);
  EQUAL(TEBOSmsIntervalCheck(1, 5, SMS_SOURCE_SURVEILLANCE), 0);
  EQUAL(TEBOSmsIntervalCheck(1, 5, 2), -1);
  EQUAL(check(now - 50, 5), -1);
  // A refused message leaves the time as it is, or frequent ones would prolong the pause for ever.
  EQUAL(Text(kLast), std::to_string(now - 50));
  EQUAL(check(now - 301, 5), 0);
  CHECK(std::stoll(Text(kLast)) >= now);
  // A last time in the future comes from a clock that was set back, and must not hold messages
  // until it is reached.
  EQUAL(check(now + 5000, 5), 0);
  Shell(Format("rm %s && mkdir %s", kLast, kLast));  // by anybody
  EQUAL(TEBOSmsIntervalCheck(1, 5, SMS_SOURCE_MANAGEMENT), 0);
}

TEST("a message's text comes from the folder that was chosen, in English") {
  Put("/usr/tebo/etc/notification/mails", "[Disk]\nSubject: own\n");
  Put("/opt/texts/enu/mails", "[Disk]\nSubject: %OSNAME% on %STORBRICK%, %HOST_SN%, %COMPANY_NAME%ä\n");
  Put("/etc/teboinfo.conf", "product=\"Box\"\nmailfrom=\"Us\"\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%OSNAME%", "Mine");
  TLIBCSzHashSetValue(&values, "%COMPANY_NAME%", "Them");
  char text[40];
  // This folder has its mails file directly in it, /opt/texts/ has it under enu. Asking for ger
  // changes nothing.
  EQUAL(TEBOSmsReadByTagAndConvert("ger", "Disk", "_", text, sizeof text, nullptr, "/usr/tebo/etc/notification/"), 0);
  EQUAL(text, "own");
  EQUAL(TEBOSmsReadByTagAndConvert("ger", "Disk", "_", text, sizeof text, &values, "/opt/texts/"), 0);
  // The caller's value wins for %OSNAME%, but mailfrom wins over the caller's %COMPANY_NAME%.
  EQUAL(text, "Mine_on_Box,_Unknown_SN,_Usä");
  // The text has 29 bytes, two of them for ä, and the buffer holds 28 and the end. So ä is dropped
  // whole and 27 bytes stay.
  EQUAL(TEBOSmsReadByTagAndConvert("ger", "Disk", "_", text, 29, &values, "/opt/texts/"), 0);
  EQUAL(text, "Mine_on_Box,_Unknown_SN,_Us");  // no half letter
  TLIBCSzHashFree(values);
  EQUAL(TEBOSmsReadByTagAndConvert("ger", "Disk", "_", text, sizeof text, nullptr, nullptr), -1);
}
