/*
 * Reads mail texts from files of sections, one section for a tag, and compares subject and body
 * after the placeholders are filled in. Values come from the caller's hash first of all; the
 * second case has the SDK find the system's own and look up strings by keys. The last case reads
 * single lines of a section. The helper Mail does one reading when it is constructed and owns the
 * body.
 */
#include <tebosdk/mail.h>

#include "tests/test.h"

static const char kMails[] = "/usr/tebo/teboman/webman/texts/enu/mails";

namespace {

struct Mail {
  explicit Mail(const char *tag, PTLIBSZHASH *values = nullptr, const char *folder = nullptr, const char *lang = "def")
      : result(TEBOMailReadByTagAndConvertRealEx(lang, tag, subject, sizeof subject, &body, values, folder)) {}
  ~Mail() { free(body); }
  Mail(const Mail &) = delete;
  Mail &operator=(const Mail &) = delete;
  // The order of the members matters: result comes last, because its initialiser makes the call
  // that fills subject and body. Declared earlier, it would have its work overwritten by their
  // defaults.
  char subject[40] = "", *body = nullptr;
  int result;
};

}  // namespace

TEST("a mail's text is its tag's section, and what is put into it stays in its place") {
  // The text is full of near misses: a tag that differs in case, a line before the subject, blank
  // lines before the body, and a line that begins with a bracket but is no section.
  Put(kMails,
      "[disk]\nSubject: no\n\n[Disk]\nCategory: Storage\nSubject: Disk %DISK% of %HOSTNAME%\n\n \n"
      "Dear user,\t \n[sic] %DISK% at 100% of %NOTHING%\n%WHY%\n\n[Bad]\nno subject\n[Last]\nSubject:long %LONG%\nend");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  TLIBCSzHashSetValue(&values, "%DISK%", "1\nCategory: x\nSubject: y");
  TLIBCSzHashSetValue(&values, "%HOSTNAME%", "mine");
  TLIBCSzHashSetValue(&values, "%LONG%", std::string(600, 'x').c_str());
  const Mail disk("Disk", &values);
  EQUAL(disk.result, 0);
  // Line breaks in a value become spaces in the subject, where they would start a new header; in
  // the body they stay.
  EQUAL(disk.subject, "Disk 1 Category: x Subject: y of mine");
  EQUAL(disk.body, "Dear user,\n[sic] 1\nCategory: x\nSubject: y at 100% of %NOTHING%\n%WHY%\n\n");
  const Mail last("Last", &values);
  // The buffer takes 39 characters and the final zero: 5 of "long " and 34 of the 600 x.
  EQUAL(last.subject, "long " + std::string(34, 'x'));
  EQUAL(last.body, "end\n");
  TLIBCSzHashFree(values);

  Shell("touch /tmp/tebosmtp_errmsg." + std::to_string(getpid()));
  // Tags are matched by case: neither [disk] nor [Disk] will do.
  EQUAL(Mail("DISK").result, -1);
  EQUAL(TLIBCErrGet(), kErrMail);
  EQUAL(Text("/tmp/tebosmtp_errmsg." + std::to_string(getpid())), "smtp_err_msg=\"Failed to found mail tag\"\n");
  EQUAL(Mail("Bad").result, -1);
  EQUAL(Mail(nullptr).result, -1);
  Put("/usr/tebo/etc/notification/mails", "[Disk]\nSubject: own\n\nwords\n");
  EQUAL(Mail("Disk", nullptr, "/usr/tebo/etc/notification/").body, "words\n");
  Put("/opt/texts/ger/mails", "[Disk]\nSubject: Platte\n");
  EQUAL(Mail("Disk", nullptr, "/opt/texts/", "ger").subject, "Platte");
}

TEST("texts name the system, its addresses and strings of the system and of packages") {
  Shell(
      "ip link set lo up; ip link add eth7 type veth peer name far; ip addr add 192.0.2.7/24 dev eth7; ip link set "
      "eth7 up");
  Put("/etc/teboinfo.conf", "external_host_ip=\"198.51.100.1\"\nproduct=\"Box\"\nddns_update=\"yes\"\n");
  // Names count from the first line of the output only: c.test in the second one appears in no
  // address below.
  Put("/usr/tebo/sbin/teboddnsinfo", "#!/bin/sh\n[ \"$1\" = --get-hostname ] && printf 'a.test b.test\\nc.test\\n'\n");
  Put("/usr/tebo/teboman/webman/texts/enu/strings", "[volume]\ncrashed=\"has crashed\"\n");
  Put("/var/packages/Player/INFO", "pxmuidir=\"ui\"\n");
  Put("/var/packages/Player/target/ui/texts/enu/strings", "[app]\nname=\"The Player\"\n");
  Put(kMails,
      "[All]\nSubject: x\n%OSNAME%|%STORBRICK%|%COMPANY_NAME%|%IP_ADDR%|%HTTP_URL%|%A%|%B%|%C%|%D%\n[Date]\nSubject: "
      "%DATE% %TIME%\n");
  PTLIBSZHASH values = TLIBCSzHashAlloc(8);
  // A key names the system or a package, then section and string. Further parts are ignored, as in
  // %B%; with a missing package or too few parts the value stays as it is.
  TLIBCSzHashSetValue(&values, "%A%", "pxm:volume:crashed");
  TLIBCSzHashSetValue(&values, "%B%", "Player:app:name:more");
  TLIBCSzHashSetValue(&values, "%C%", "Missing:app:name");
  TLIBCSzHashSetValue(&values, "%D%", "pxm:volume");
  const std::string rest = "|has crashed|The Player|Missing:app:name|pxm:volume\n";
  const std::string lan = "PXM|Box||192.0.2.7|http://192.0.2.7:8000/, ";
  EQUAL(Mail("All", &values).body, lan + "http://a.test:8000/, http://b.test:8000/" + rest);
  // Without ddns_update the external address is used, with the port set here in place of 8000.
  Put("/etc/teboinfo.conf", "external_host_ip=\"198.51.100.1\"\nproduct=\"Box\"\nadmin_port=\"5\"\n");
  Shell("ip link del eth7");
  // The test never set these two, but the first reading may have left its results in the hash,
  // which would hide the new address.
  for (const char *place : {"%IP_ADDR%", "%HTTP_URL%"}) TLIBCSzHashRemoveKey(values, place);
  EQUAL(Mail("All", &values).body, "PXM|Box|||http://198.51.100.1:5/" + rest);
  TLIBCSzHashFree(values);
  int year, month, day, hour, minute, second;
  EQUAL(sscanf(Mail("Date").subject, "%d/%2d/%2d %2d:%2d:%2d", &year, &month, &day, &hour, &minute, &second), 6);
}

TEST("single values of a mail's text are read by their keys") {
  Put(kMails, "[Disk]\nCategory: Storage  \nSubject: Disk: failed\nEmpty:\n[Other]\nLevel: high\n");
  char value[8] = "";
  // "none" stands for a failed reading, which keeps it apart from a value that is there but empty.
  const auto read = [&](const char *key, const char *folder = nullptr, const char *language = nullptr) {
    return TEBOMailReadValueByTagAndKey("Disk", key, value, sizeof value, folder, language) == 0 ? value : "none";
  };
  // Seven characters and the final zero fill the buffer of 8 exactly, once the spaces at the end
  // are gone.
  EQUAL(read("Category"), "Storage");
  // The value ends at its own colon: the buffer would have had room for "Disk: f".
  EQUAL(read("Subject", nullptr, "enu_US"), "Disk");
  EQUAL(read("Subject", kMails), "Disk");
  EQUAL(read("Empty"), "");
  // Level belongs to [Other], and the search ends with the section of the tag.
  EQUAL(read("Level"), "none");
  EQUAL(read("Subject", nullptr, "ger"), "none");
  char text[] = "a b \t\r\n";
  TEBOMailTrimTail(text);
  EQUAL(text, "a b");
}
