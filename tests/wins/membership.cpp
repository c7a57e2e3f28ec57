#include <tebosdk/wins.h>

#include "tests/service/services.h"
#include "tests/wins/domain.h"

TEST("a controller says whose password is right, and knows the machine") {
  Controller("lab");
  Put(kSamba, "[global]\n\tsecurity=ads\n\trealm=LAB.TEST\n\tworkgroup=LAB\n");
  PutInit();
  PutService("winbindd");
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 0);  // no controller is known
  Put("/usr/tebo/etc/private/pdc_ip", "10.9.0.2\n");
  const struct {
    const char *user, *password;
    int right;
  } kLogins[] = {{"alice", "Passw0rd.2", 1}, {"LAB\\alice", "Passw0rd.2", 1}, {"alice", "Passw0rd.1", 0},
                 {"alice", "", 0},           {"nobody", "Passw0rd.2", 0},     {"--help", "x", 0},
                 {"LAB\\--help", "x", 0},    {"alice%Passw0rd.2", "x", 0},    {"", "Passw0rd.2", 0}};
  for (const auto &[user, password, right] : kLogins) EQUAL(BlTLIBUserPassDCAuth(user, password), right);

  EQUAL(TEBOWinTestJoin(1), -1);  // the service that maps accounts is off
  EQUAL(TLIBServicecfgRunKeySet("winbindd", 1), 0);
  EQUAL(TEBOWinTestJoin(1), -1);  // nobody may renew the membership
  TEBOWinSetWbinfoAuthUser("LAB", "Administrator", "Passw0rd.1");
  char domain[16], user[16], password[16];
  EQUAL(TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, sizeof user, password, sizeof password), 0);
  EQUAL(std::string(domain) + user + password, "LABAdministratorPassw0rd.1");
  EQUAL(TEBOWinGetWbinfoAuthUser(domain, sizeof domain, user, 13, password, sizeof password), -1);
  EQUAL(TEBOWinTestJoin(1), 0);
  EQUAL(Shell("net ads testjoin"), "Join is OK\n");

  Controller("away");
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 0);
  Controller("back");
  EQUAL(BlTLIBUserPassDCAuth("alice", "Passw0rd.2"), 1);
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
