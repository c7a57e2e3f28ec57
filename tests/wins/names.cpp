/*
 * Checks the helpers around names: which domain an account belongs to, what a domain's short name
 * is, and how stored findings, lists and cached files are read or changed. Most cases write a
 * small configuration or stored file and compare what a call makes of it. Later lines in a test
 * often depend on what earlier calls have stored.
 */
#include <tebosdk/wins.h>

#include "tests/wins/domain.h"

TEST("names tell whose account they are, and two spellings of one domain are the same") {
  // "domain" is the older kind of membership, so the question about a directory gives 0 while
  // accounts are still told apart.
  Put(kSamba, "[global]\n\tsecurity=domain\n\tworkgroup=CORP\n\trealm=CORP.INTRA\n");
  EQUAL(TEBOWinADSJoined(), 0);
  EQUAL(IsDomainUG("CORP\\ann"), 2);
  EQUAL(IsDomainUG("ann@corp"), 1);  // no directory is bound
  // The domain is compared without regard to case, the account with it. CORP and CORP.INTRA are
  // equal as workgroup and realm of the same configuration; a name without a domain equals only
  // another without one.
  const struct {
    const char *one, *other;
    int same;
  } kNames[] = {{"CORP\\ann", "corp\\ann", 1},
                {"CORP\\ann", "CORP\\Ann", 0},
                {"CORP\\ann", "corp.intra\\ann", 1},
                {"CORP.INTRA\\ann", "CORP\\ann", 1},
                {"CORP\\ann", "ann", 0},
                {"CORP\\ann", "OTHER.LAN\\ann", 0},
                {"ann", "ann", 1}};
  for (const auto &[one, other, same] : kNames) EQUAL(WinsDomUserNameComp(one, other), same);
  // The realm is a star here, so the long name has to come from wbinfo, whose Alt_Name line gives
  // corp.intra.
  Put(kSamba, "[global]\n\tsecurity = ADS\n\tworkgroup = CORP\n\trealm = *\n");  // as testparm writes it
  Put("/usr/bin/wbinfo", "#!/bin/sh\necho 'Alt_Name          : corp.intra'\n");
  EQUAL(TEBOWinADSJoined(), 1);
  char realm[16];
  int joined;
  EQUAL(WINIQuery1(realm, sizeof realm, &joined, nullptr), 0);
  EQUAL(realm, "*");
  EQUAL(IsDomainUG("CORP\\ann"), 2);
  EQUAL(WinsDomUserNameComp("CORP\\ann", "CORP.INTRA\\ann"), 1);
  // The workgroup is still CORP, but with security=user the machine is no member, so the name no
  // longer counts as a domain's.
  Put(kSamba, "[global]\n\tsecurity=user\n\tworkgroup=CORP\n");
  EQUAL(IsDomainUG("CORP\\ann"), 1);
}

TEST("a domain's short name comes from the first controller that answers") {
  Put("/usr/bin/net", "#!/bin/sh\n[ \"$*\" = 'ads workgroup -S 10.0.0.2' ] && echo 'Workgroup: LAB'\n");
  // The first line also has the type <1c> of a domain's group, but isn't a domain. The second one
  // holds the name to find.
  Put("/usr/bin/nmblookup",
      "#!/bin/sh\n[ $2 = 10.0.0.3 ] && printf '\\tINet~Services   <1c> - <GROUP> B <ACTIVE>\\n"
      "\\tOLD             <1c> - <GROUP> B <ACTIVE>\\n'\n");
  char name[32], function[64], error[64];
  Put(kPrivate + "x", "");
  EQUAL(WINIWorkgroup(name, sizeof name, "*,10.0.0.1,10.0.0.2:389,10.0.0.3"), 0);
  EQUAL(name, "LAB");
  EQUAL(WINIWorkgroup(name, sizeof name, "10.0.0.3"), 0);
  EQUAL(name, "OLD");
  EQUAL(WINIWorkgroup(name, sizeof name, "10.0.0.1"), -1);
  // The name was stored by the last success; the failure in between hasn't erased it.
  EQUAL(WINIReadADSWorkgroup(name, sizeof name), 0);
  EQUAL(name, "OLD");

  EQUAL(ErrWINIState1Set("Join", "Error System."), 0);
  EQUAL(ErrWINIState1Get(function, sizeof function, error, sizeof error), 0);  // the first error stays
  EQUAL(function, "WINIWorkgroup");
  EQUAL(error, "Can't get domain workgroup.");
}

TEST("what a join has found is read back") {
  char text[64];
  EQUAL(TLIBWinIGetPDCIP(text), -1);
  // The address without its port has 15 characters, the most that IPv4 can have. The 16 characters
  // below must be refused, not shortened into a wrong address.
  Put(kPrivate + "pdc_ip", "192.168.100.200:389\n");
  EQUAL(TLIBWinIGetPDCIP(text), 1);
  EQUAL(text, "192.168.100.200");
  Put(kPrivate + "pdc_ip", "1192.168.100.200\n");
  EQUAL(TLIBWinIGetPDCIP(text), -1);
  EQUAL(TLIBCErrGet(), kErrHostDown);
  Put(kPrivate + "kdc_ip", "10.0.0.1:389\n10.0.0.2:389\n");
  EQUAL(TEBOWinIGetKDCIP(text, sizeof text), 1);
  EQUAL(text, "10.0.0.1:389,10.0.0.2:389");
  // Both entries need 25 characters. In 20 bytes the first fits whole, and the second is left out
  // instead of being cut.
  EQUAL(TEBOWinIGetKDCIP(text, 20), 1);
  EQUAL(text, "10.0.0.1:389");

  EQUAL(TEBOWinDomainInfoDCGet("ads:dc_name", "ads:mtime", text, sizeof text), 0);
  EQUAL(TEBOWinDomainInfoSet("ads:dc_name", "%s", "dc1"), 0);
  // A value is fresh at age 0 and stale after 40 seconds. One dated 40 seconds ahead is stale as
  // well, so a clock that was set back doesn't keep it valid. The text is filled in all three
  // cases.
  for (const int age : {0, 40, -40}) {
    EQUAL(TEBOWinDomainInfoSet("ads:mtime", "%lld", static_cast<long long>(time(nullptr)) - age), 0);
    EQUAL(TEBOWinDomainInfoDCGet("ads:dc_name", "ads:mtime", text, sizeof text), age == 0);
    EQUAL(text, "dc1");
  }
}

TEST("renamed accounts are renamed in lists") {
  const PTLIBSZHASH none = TLIBCSzHashAlloc(0);
  PTLIBSZHASH users = TLIBCSzHashAlloc(0), groups = TLIBCSzHashAlloc(0);
  TLIBCSzHashSetValue(&users, "a", "x");
  TLIBCSzHashSetValue(&groups, "@g", "@h");
  // The returned text belongs to the caller and is released with free.
  const auto replaced = [](const char *names, PTLIBSZHASH ofUsers, PTLIBSZHASH ofGroups) {
    const std::unique_ptr<char, decltype(&free)> text(TEBOWinIReplaceOldName(names, ofUsers, ofGroups), free);
    return std::string(text.get());
  };
  // "a" is found among the users and "@g" among the groups, while "b" is in neither and stays. The
  // order is kept.
  EQUAL(replaced("a,@g,b", users, groups), "x,@h,b");
  EQUAL(replaced("a,@g,b", none, none), "a,@g,b");
  EQUAL(replaced("", users, groups), "");
  for (PTLIBSZHASH hash : {none, users, groups}) TLIBCSzHashFree(hash);
}

TEST("the file manager forgets which shares are valid, and nothing else") {
  EQUAL(WebfmDomValidShareReloadClean(), -1);
  Put("/tmp/webfm/webfm.domain.validshare.ann", "");
  Put("/tmp/webfm/other", "");
  EQUAL(WebfmDomValidShareReloadClean(), 0);
  EQUAL(Shell("ls /tmp/webfm"), "other\n");
  Put("/tmp/elsewhere/webfm.domain.validshare", "");
  // The folder is now a link to another one, and files must not be deleted through it.
  Shell("rm -r /tmp/webfm; ln -s elsewhere /tmp/webfm");
  EQUAL(WebfmDomValidShareReloadClean(), -1);
  Text("/tmp/elsewhere/webfm.domain.validshare");
}
