#include <tebosdk/domainlist.h>

#include "tests/share/directory_shares.h"
#include "tests/wins/domain.h"

TEST("a real domain's accounts are listed and have their rights on shares, and stay when its controller is away") {
  Controller("lab");
  Put("/etc/krb5.conf", "[libdefaults]\ndefault_realm = LAB.TEST\ndns_lookup_realm = false\nrdns = false\n");
  PutServer(
      "\tsecurity=ads\n\tworkgroup=LAB\n\trealm=LAB.TEST\n\tnetbios name=NAS\n\tidmap config * : range=10000-20000\n"
      "\tpassword server=10.9.0.2\n");
  Put("/etc.defaults/teboinfo.conf", "supporttrustdomain=\"yes\"\n");
  Put(kSwitch, "passwd: files winbind\ngroup: files winbind\n");
  Shell(
      "PASSWD=Passw0rd.1 net ads join -U Administrator > /tmp/join 2>&1 || { cat /tmp/join; exit 1; }; "
      "winbindd -D -s /usr/tebo/etc/smb.conf < /dev/null > /dev/null 2>&1; "
      "until getent passwd 'LAB\\alice' > /dev/null; do sleep 0.1; done");
  PTLIBSZLIST domains = TLIBCSzListAlloc(0), users = TLIBCSzListAlloc(0), units = TLIBCSzListAlloc(0),
              dns = TLIBCSzListAlloc(0);
  TLIBCSzListPush(&domains, "LAB");
  for (const int type : {0, 1}) EQUAL(TEBOWinGetDomainUGByDomain(type, &domains), 0);
  EQUAL(TEBOWinsDNUGPagingEnum(&users, 0, 0, 2, nullptr, "DC=lab,DC=test", 0, 1), 4);
  EQUAL(std::string(users->items[0]) + ' ' + users->items[1], "LAB\\Administrator LAB\\alice");
  EQUAL(TEBOWinsDomainGroupEnumBySubstr(&users, "Team", "LAB"), 1);
  EQUAL(TEBOWinsEnumOU(&units, &dns), 0);
  EQUAL(std::string(units->items[0]) + ' ' + dns->items[0], "Domain Controllers OU=Domain Controllers,DC=lab,DC=test");
  char sid[128], name[64];
  EQUAL(TEBODomainSidGet("LAB\\alice", sid, sizeof sid), 0);
  EQUAL(TEBODomainNameGetBySid(sid, name, sizeof name), 0);
  EQUAL(name, "LAB\\alice");

  StartServer();
  const struct {
    const char *readWrite, *readOnly, *right;
  } rights[] = {{"LAB\\alice", "", "write"}, {"", "@LAB\\Team", "read"}, {"LAB\\Administrator", "", "none"}};
  for (const auto &[readWrite, readOnly, right] : rights) {
    PutShare(readWrite, readOnly);
    EQUAL(Right("LAB\\alice", "Passw0rd.2"), right);
  }
  EQUAL(Right("LAB\\alice", "Passw0rd.1"), "no login");

  Controller("away");
  Shell("ip route add prohibit 10.9.0.2");  // so that nobody waits for it
  EQUAL(TEBOWinGetDomainUGByDomain(0, &domains), -1);
  EQUAL(TEBOWinsDomainUserEnum(&users, "LAB"), 4);
  EQUAL(TEBOWinUpdateOU(), -1);
  EQUAL(TEBOWinsEnumOU(&units, &dns), 0);
  EQUAL(units->count, 2);
  for (PTLIBSZLIST list : {domains, users, units, dns}) TLIBCSzListFree(list);
}
