#include <tebosdk/wins.h>

#include "tests/service/services.h"
#include "tests/wins/domain.h"

TEST("a membership that the controllers no longer know is renewed") {
  Put(kSamba, "[global]\n\tsecurity=ads\n\trealm=LAB.TEST\n\tworkgroup=LAB\n\tpassword server=10.0.0.1:389,*\n");
  PutInit();
  PutService("winbindd");
  Put("/usr/bin/net",
      "#!/bin/sh\necho \"$* $PASSWD\" >> /tmp/asked\ncase \"$*\" in\ngetauthuser) cat /tmp/account ;;\n"
      "'ads testjoin') [ -e /tmp/joined ] ;;\n*10.0.0.1*) touch /tmp/joined ;;\n*) exit 1 ;;\nesac\n");
  EQUAL(TEBOWinTestJoin(1), -1);  // the service that maps accounts is off
  EQUAL(TLIBServicecfgRunKeySet("winbindd", 1), 0);
  Put("/tmp/account", "No authorised user configured\n");
  EQUAL(TEBOWinTestJoin(1), -1);
  Put("/tmp/account", "LAB\\ann%se%cret\n");
  Shell("rm /tmp/asked");
  EQUAL(TEBOWinTestJoin(1), 0);
  const std::string join = "ads join -s /usr/tebo/etc/smb.conf ";
  EQUAL(Text("/tmp/asked"), "ads testjoin \ngetauthuser \n" + join + "-U ann se%cret\n" + join +
                                "-S 10.0.0.1 -U ann se%cret\nads testjoin \n");
}

TEST("a domain's accounts are looked up while the machine is a member, and those of a directory stay") {
  const auto lines = [](const char *services) {
    return Format("passwd: %s\nshadow: %s\ngroup: %s\nhosts: files dns\n", services, services, services);
  };
  Put(kSwitch, lines("files ldap"));
  EQUAL(TEBOWinWinbindd(1), 0);
  EQUAL(Text(kSwitch), lines("files winbind ldap"));
  Put(kSettings, "ldapbinded=\"yes\"\n");
  EQUAL(TEBOWinWinbindd(0), 0);
  EQUAL(Text(kSwitch), lines("files ldap"));
  Put(kSettings, "");
  EQUAL(TEBOWinWinbindd(0), 0);
  EQUAL(Text(kSwitch), lines("files"));

  PutInit();
  PutService("winbindd");
  EQUAL(TEBOSetDomainConfig(1), 0);
  EQUAL(Text(kSettings), "domainjoined=\"yes\"\n");
  EQUAL(Done(), "+winbindd ");
  EQUAL(TEBOSetDomainConfig(0), 0);
  EQUAL(Text(kSettings), "domainjoined=\"no\"\n");
  EQUAL(Done(), "-winbindd ");
  EQUAL(TLIBServicePauseByReason("winbindd", "test"), 0);
  EQUAL(TEBOSetDomainConfig(1), 0);  // it waits
  EQUAL(Done(), "");
  EQUAL(TLIBServiceResumeByReason("winbindd", "test"), 0);
  EQUAL(Done(), "+winbindd ");
}
