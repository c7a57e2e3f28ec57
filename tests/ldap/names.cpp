/*
 * Checks how distinguished names and account names are taken apart and put together. The first two
 * tests work on text alone; the last one also reads the client's file, since an account's suffix
 * comes from there.
 */
#include <tebosdk/ldap.h>

#include "tests/ldap/directory.h"

TEST("a directory's domain comes from its distinguished name") {
  char text[64];
  // The dc parts are joined in small letters, even with another part between them. Only without
  // any dc do ou and o count. A blank after the comma hides the next part, so "dc=corp, dc=test"
  // gives just corp.
  const struct {
    const char *dn, *domain;
  } names[] = {{"cn=Ann,DC=Corp,dc=Test", "corp.test"},
               {"dc=corp,ou=Sales,dc=test", "corp.test"},
               {"ou=Sales,O=Corp", "sales.corp"},
               {"dc=corp, dc=test", "corp"}};
  for (const auto &[dn, domain] : names) {
    EQUAL(TEBOLDAPDNDomainName(dn, text, sizeof text), 0);
    EQUAL(text, domain);
  }
  for (const char *dn : {"cn=Ann", "", "dc=corp,test"}) {
    EQUAL(TEBOLDAPDNDomainName(dn, text, sizeof text), -1);
    EQUAL(TLIBCErrGet(), kErrMalformed);
  }
  // corp.test has nine letters and needs ten bytes.
  EQUAL(TEBOLDAPDNDomainName("dc=corp,dc=test", text, 9), -1);  // no room for its end
  EQUAL(TLIBCErrGet(), kErrBufferTooSmall);
  EQUAL(TEBOLDAPDNDomainName("dc=corp,dc=test", text, 10), 0);
  EQUAL(TEBOLDAPDNFirstDomainComponent("ou=x,DC=Corp,dc=test", text, sizeof text), 0);
  EQUAL(text, "corp");
}

TEST("a distinguished name is taken apart") {
  char type[8], value[16];
  // Only the first equals sign divides, so a value may contain others.
  EQUAL(TEBOLDAPRDNPairExtract("cn=a=b", type, sizeof type, value, sizeof value), 0);
  EQUAL(Format("%s|%s", type, value), "cn|a=b");
  EQUAL(TEBOLDAPRDNPairExtract("cn", type, sizeof type, nullptr, 0), -1);
  EQUAL(TEBOLDAPRDNExtract("cn=a,ou=b,dc=c", 2, value, sizeof value), 0);
  EQUAL(value, "ou=b");
  // Parts are counted from 1. This name has three, so 0 and 4 are both out of range.
  for (const unsigned int index : {0, 4}) {
    EQUAL(TEBOLDAPRDNExtract("cn=a,ou=b,dc=c", index, value, sizeof value), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
  PTLIBSZLIST pieces = TLIBCSzListAlloc(4);
  // The empty part between the commas is left out and not counted. The list is passed by its
  // address, as adding to it may move it.
  EQUAL(TEBOLDAPRDNListExtract("cn=a,,dc=c", &pieces), 2);
  EQUAL(TLIBCSzListGet(pieces, 1), "dc=c");
  TLIBCSzListFree(pieces);
}

TEST("an account's name is a user's and the directory's suffix") {
  char suffix[32] = "old", name[32];
  // The name ends at the first @, and the rest is the suffix. Without an @ the result is 0 and the
  // suffix keeps what it held, here corp@test from the call before.
  EQUAL(TEBOLDAPSplitName("ann@corp@test", suffix, sizeof suffix, name, sizeof name), 1);
  EQUAL(Format("%s|%s", name, suffix), "ann|corp@test");
  EQUAL(TEBOLDAPSplitName("bob", suffix, sizeof suffix, name, sizeof name), 0);
  EQUAL(Format("%s|%s", name, suffix), "bob|corp@test");
  EQUAL(TEBOLDAPSplitName("bob", suffix, 0, name, sizeof name), -1);
  EQUAL(TEBOLDAPSplitName("bob", nullptr, 8, name, sizeof name), -1);

  EQUAL(TEBOLDAPCatName(name, sizeof name, nullptr, "ann"), -1);  // no directory
  // login_suffix wins over the base and keeps its capitals, while a suffix made from the base is
  // in small letters. Even an empty login_suffix wins, and the name then ends with a bare @.
  const struct {
    const char *conf, *name;
  } directories[] = {{"base DC=Corp,DC=Test\n", "ann@corp.test"},
                     {"base dc=corp\nlogin_suffix\tStaff\n", "ann@Staff"},
                     {"base dc=corp\nlogin_suffix\n", "ann@"}};
  for (const auto &[conf, expected] : directories) {
    Put(kClientConf, conf);
    EQUAL(TEBOLDAPCatName(name, sizeof name, nullptr, "ann"), 0);
    EQUAL(name, expected);
    EQUAL(TEBOLDAPCheckName(expected), 1);
    EQUAL(TEBOLDAPCheckName("ann@elsewhere"), 0);
  }
  EQUAL(TEBOLDAPCheckNameGivenDomainName("ann@CORP.test", "corp.TEST"), 1);
  // An empty domain doesn't match a name that has no suffix at all.
  EQUAL(TEBOLDAPCheckNameGivenDomainName("ann", ""), 0);
}
