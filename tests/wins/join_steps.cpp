#include <tebosdk/domainjoin.h>

#include "tests/wins/domain.h"

namespace {

// Realm and workgroup are filled in here because the steps are called alone; JoinLab in the tests
// of whole joins leaves them empty.
WIN_JOIN_INFO Request(const char *controllers) {
  WIN_JOIN_INFO info{};
  info.join = 1;
  info.domain = "LAB";
  info.user = "ann";
  info.password = "secret";
  CopyText(info.controllers, sizeof info.controllers, controllers);
  CopyText(info.realm, sizeof info.realm, "LAB.TEST");
  CopyText(info.workgroup, sizeof info.workgroup, "LAB");
  return info;
}

}  // namespace

TEST("a ticket is asked of the given controllers, and of those that the DNS knows") {
  // The script reads the password from its input and notes it with the principal, the number of
  // "kdc =" lines and their contents. "kdc = true" is the end of the dns_lookup_kdc line, which
  // the pattern catches, too.
  Put("/usr/tebo/sbin/kinit",
      "#!/bin/sh\nread password\necho \"$1 $password $(grep -c kdc.= /etc/krb5.conf) $(grep -o 'kdc = .*' "
      "/etc/krb5.conf | "
      "tr '\\n' ' ')\" >> /tmp/asked\n"
      "echo 'kinit: Cannot contact any KDC' >&2\nexit 1\n");
  WIN_JOIN_INFO info = Request("10.0.0.5:389,*");
  EQUAL(WINIDoKrb5Login(&info, 1), -1);
  EQUAL(Text("/tmp/asked"),
        "ann@LAB.TEST secret 2 kdc = true kdc = 10.0.0.5 \nann@LAB.TEST secret 2 kdc = false kdc = 10.0.0.5 \n");
  Shell("rm /tmp/asked");
  EQUAL(WINIDoKrb5Login(&info, 0), -1);
  EQUAL(Text("/tmp/asked"), "ann@LAB.TEST secret 1 kdc = true \n");
  // kinit would take this name for an option. The unchanged /tmp/asked shows that it wasn't
  // started at all.
  info.user = "-h";
  EQUAL(WINIDoKrb5Login(&info, 0), -1);
  EQUAL(Text("/tmp/asked"), "ann@LAB.TEST secret 1 kdc = true \n");
  // A line break in the realm would start a section of its own in krb5.conf, so nothing may be
  // written from it.
  CopyText(info.realm, sizeof info.realm, "LAB\n[plugins]");
  EQUAL(TEBOWinICreateKrb5Conf(&info, 0, 1), -1);
}

TEST("controllers are asked for membership one after the other, and signed questions also by ticket") {
  // The password is noted from the environment and doesn't appear among the arguments. The script
  // copies smb.ads, because that file is gone when the call returns.
  Put("/usr/bin/net",
      "#!/bin/sh\necho \"$* $PASSWD\" >> /tmp/asked\ncat /usr/tebo/etc/smb.ads > /tmp/conf\necho \"$*\"; exit 1\n");
  Put(kSamba, "[global]\n\tsecurity=user\n\tclustering=yes\n\tnetbios name=NAS\n\tprivate dir=/p\n");
  Put(kPrivate + "last_join_info", "");
  const WIN_JOIN_INFO info = Request("10.0.0.5:389,*,dc1");
  const std::string conf = "-s /usr/tebo/etc/smb.ads";
  EQUAL(WINICheckAndJoinDomain(&info, 1, 0), -1);
  EQUAL(Text("/tmp/asked"), "ads join " + conf + " -U ann secret\nads join " + conf +
                                " -S 10.0.0.5 -U ann secret\nads join " + conf + " -S dc1 -U ann secret\n");
  // Clustering, name and private folder come from smb.conf, so that net works for the same machine
  // and with the same store.
  EQUAL(Text("/tmp/conf"),
        "[global]\nsecurity=ads\nworkgroup=LAB\nrealm=LAB.TEST\npassword server=10.0.0.5,dc1,*\nclustering=yes\n"
        "netbios name=NAS\nprivate dir=/p\n");
  CHECK(Text(kPrivate + "last_join_info").find("secret") == std::string::npos);
  CHECK(access("/usr/tebo/etc/smb.ads", F_OK) != 0);
  Shell("rm /tmp/asked");
  // Without controllers one try is left; the last argument 1 adds a second with -k, which uses the
  // ticket.
  const WIN_JOIN_INFO unknown = Request("");
  EQUAL(WINICheckAndJoinDomain(&unknown, 1, 1), -1);
  EQUAL(Text("/tmp/asked"), "ads join " + conf + " -U ann secret\nads join " + conf + " -k -U ann secret\n");

  // An older domain is asked again in the way of its time, unless nobody was there.
  const std::string older = "rpc join " + conf + " -U ann secret\n";
  // A refused logon leads to a second, equal call. The message that starts with "f" says that no
  // controller was found, and then one call is enough.
  for (const char *why : {"The attempted logon is invalid", "failed to find DC for domain LAB"}) {
    Put("/usr/bin/net", Format("#!/bin/sh\necho \"$* $PASSWD\" >> /tmp/asked\necho '%s'\nexit 255\n", why));
    Shell("rm /tmp/asked");
    EQUAL(WINICheckAndJoinDomain(&unknown, 0, 0), -1);
    EQUAL(Text("/tmp/asked"), *why == 'f' ? older : older + older);
  }
}

TEST("the domain's keys are written for a join and taken out when the machine leaves") {
  Put(kSamba, "[global]\n\tsecurity=user\n\tworkgroup=HOME\n");
  WIN_JOIN_INFO info = Request("10.0.0.5:389");
  EQUAL(ErrWINISmbConfModify1(&info, 1, 1), 0);
  EQUAL(Text(kSamba),
        "[global]\n\tsecurity=ads\n\tworkgroup=LAB\n\tpassword server=10.0.0.5\n\tclient ldap sasl wrapping=sign\n"
        "\trealm=LAB.TEST\n\tidmap config * : range=16777216-33554431\n");
  // Leaving removes the password server and the wrapping key, but sets realm to a star and keeps
  // the idmap range.
  info.join = 0;
  info.domain = "HOME";
  *info.workgroup = *info.controllers = '\0';
  EQUAL(ErrWINISmbConfModify1(&info, 0, 0), 0);
  const std::string left =
      "[global]\n\tsecurity=user\n\tworkgroup=HOME\n\trealm=*\n\tidmap config * : range=16777216-33554431\n";
  EQUAL(Text(kSamba), left);
  info.join = 1;
  // The short name was emptied above, and a join can't be written without it. The file must stay
  // as it was.
  EQUAL(ErrWINISmbConfModify1(&info, 1, 0), -1);  // nobody knows the domain's short name
  EQUAL(Text(kSamba), left);
}

TEST("the clock follows the domain's controllers") {
  Put(kSamba, "[global]\n\tpassword server=10.0.0.1:389,10.0.0.2,*\n");
  Put("/usr/sbin/ntpdate", "#!/bin/sh\necho \"$*\" >> /tmp/asked\n[ $2 = 10.0.0.2 ]\n");
  Put("/usr/bin/net", "#!/bin/sh\nexit 1\n");
  EQUAL(WinIAdjustTime(nullptr), 0);
  EQUAL(Text("/tmp/asked"), "-bu 10.0.0.1\n-bu 10.0.0.2\n");
  // An address that is given replaces the list. Here both ntpdate and net fail for it, which gives
  // -1.
  EQUAL(WinIAdjustTime("10.0.0.3"), -1);
}

KERNEL_TEST("without a time service the clock is what a controller says") {
  Put("/usr/sbin/ntpdate", "#!/bin/sh\nexit 1\n");
  // The answer is one hour ahead of the clock. LC_ALL=C keeps the names of day and month in
  // English.
  Put("/usr/bin/net", "#!/bin/sh\necho \"Server time: $(LC_ALL=C date -ud '1 hour' '+%a, %d %b %Y %T UTC')\"\n");
  const time_t before = time(nullptr);
  const int result = WinIAdjustTime("10.0.0.1");
  const time_t after = time(nullptr);
  // The clock of the machine has really been changed, so it is set back before the checks, which
  // could end the test.
  if (after - before > 1800) Shell("date -s '1 hour ago'");
  EQUAL(result, 0);
  // One hour, plus up to five minutes for the run itself.
  CHECK(after - before >= 3600 && after - before < 3900);
}
