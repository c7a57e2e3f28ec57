/*
 * Checks the account rules that rest on settings files: expiry dates as day numbers, the number of
 * users the model still allows, the rules for passwords, and room on volumes for a user without a
 * quota. Most tests write the files that the library reads and then compare its answers, so the
 * expected values follow from the text given to Put.
 */
#include <tebosdk/user.h>

#include "tests/test.h"

TEST("an account ends on the day of the date, wherever the machine is") {
  // Days are counted from 1970/1/1: 2024/1/1 is day 19723, and 59 days later is 19782. A date
  // before that becomes day 1 and is shown as an empty string; a null shown marks a date that must
  // be refused.
  const struct {
    const char *date;
    int day;
    const char *shown;
  } cases[] = {{"2024/02/29", 19782, "2024/2/29"}, {"2040/1/1", 25567, "2040/1/1"}, {"1969/12/1", 1, ""},
               {"2024-02-29", 0, nullptr},         {"2023/02/29", 0, nullptr},      {"2024/2/291", 0, nullptr}};
  for (const char *zone : {"Pacific/Kiritimati", "Pacific/Pago_Pago", "Europe/Berlin"}) {
    setenv("TZ", zone, 1);
    for (const auto &each : cases) {
      // The 7 is a mark: a refused date has to leave the field as it was.
      TEBOUSER user = {.expire = 7};
      char date[16];
      EQUAL(TEBOUserExpiredDateFill(&user, each.date), each.shown ? 0 : -1);
      EQUAL(user.expire, each.shown ? each.day : 7);
      if (!each.shown) continue;
      EQUAL(TEBOUserExpiredDateGet(&user, date, sizeof date), 0);
      EQUAL(date, each.shown);
    }
  }
}

TEST("the model says how many more users there can be") {
  Put("/etc/passwd", "root:x:0:0::/root:/bin/sh\nann:x:1026:100::/:/bin/sh\nbob:x:1027:100::/:/bin/sh\n");
  Put("/etc/shadow", "root:*:1::::::\nann:*:1::::::\nbob:*:1::::::\n");
  Put("/etc/tebouser.conf", "");
  EQUAL(TEBOUserTotalNum(AUTH_LOCAL), 2);
  EQUAL(TEBOUserTotalNum(AUTH_DOMAIN_USED), -1);
  const struct {
    const char *limit;
    // Two users under a limit of 10 leave 8, and under a limit of 0 leave -2, so a negative result
    // is no error. A malformed limit gives 0, and just the error code tells it from a full
    // machine.
    int remained, code;
  } cases[] = {{"10", 8, 0}, {"0", -2, 0}, {"many", 0, kErrMalformed}, {"-5", 0, kErrMalformed}};
  for (const auto &each : cases) {
    Put("/etc.defaults/teboinfo.conf", Format("maxaccounts=\"%s\"\n", each.limit));
    EQUAL(TLIBUserNumRemained(), each.remained);
    if (each.code) EQUAL(TLIBCErrGet(), each.code);
  }
}

TEST("the rules for passwords are kept in their file, and whether they count in the settings") {
  Put("/usr/tebo/etc/strongpassword.conf", "min_length = \"5\"\nother = \"kept\"\n");
  EQUAL(TLIBUserPasswordRuleSet(1, 0, 1, 1, 0, 0, 12), 0);
  EQUAL(Shell("sort /usr/tebo/etc/strongpassword.conf"),
        "exclude_username = \"no\"\nincluded_numeric_char = \"yes\"\nincluded_special_char = \"no\"\n"
        "min_length = \"12\"\nmin_length_enable = \"yes\"\nmixed_case = \"no\"\nother = \"kept\"\n");
  EQUAL(Shell("grep strong /etc/teboinfo.conf"), "strong_password_enable=\"yes\"\n");
}

TEST("who has no quota has room on every volume, and nowhere else") {
  EQUAL(TEBOUserQuotaIsEnough(1026, "/volumeUSB1/usbshare1-1/x", 1), 1);
  EQUAL(TEBOUserQuotaIsEnough(1026, "/home/x", 1), 0);
  EQUAL(TLIBCErrGet(), kErrTooSmall);
}
