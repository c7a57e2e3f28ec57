#include "tests/domainlist/domain.h"
#include "tests/faults.h"
#include "tests/user/accounts.h"

namespace {

constexpr char kUsers[] = "/usr/tebo/etc/private/domain_user.LAB";

int Refresh(int type, std::initializer_list<const char *> domains) {
  PTLIBSZLIST list = TLIBCSzListAlloc(0);
  for (const char *domain : domains) TLIBCSzListPush(&list, domain);
  const int result = TEBOWinGetDomainUGByDomain(type, &list);
  TLIBCSzListFree(list);
  return result;
}

std::string Joined(PTLIBSZLIST list, int result) {
  std::string text = std::to_string(result);
  for (int i = 0; i < list->count; i++) text.append(" ").append(list->items[i]);
  TLIBCSzListFree(list);
  return text;
}

std::string Page(int type, int start, int limit, const char *pattern = nullptr, const char *domain = nullptr,
                 int prefix = 0, int order = 1) {
  PTLIBSZLIST list = TLIBCSzListAlloc(0);
  const int result = TEBOWinsDomainUGPagingEnum(&list, type, start, limit, pattern, domain, prefix, order);
  return Joined(list, result);
}

}  // namespace

TEST("the lists of a domain are fetched, and stay when its servers are down or answer half") {
  PutDomain();
  EQUAL(Page(0, 0, -1), "-1");
  EQUAL(TLIBCErrGet(), kErrVanished);
  EQUAL(Refresh(0, {"LAB"}), -1);  // the server is down: there are no accounts yet, rather than none
  EQUAL(Page(0, 0, -1), "-1");

  // No domain has the second one. In a list it would be a local account, or a line of its own.
  PutAnswer("LAB.user", {"ann", "x\\..\tadmin:", "Zo\xC3\xAB", "o'neil"});
  Put("/tmp/LAB.user", Text("/tmp/LAB.user") + "sAMAccountName: nowhere\n\n");
  PutSpy("dirsvs_db_refresh");
  EQUAL(Refresh(0, {"lab"}), 0);
  EQUAL(Told("--post", "DB_TYPE RESULT SERVER_TYPE"), "DB_TYPE=user RESULT=0 SERVER_TYPE=domain ");
  EQUAL(Page(0, 0, -1), "3 LAB\\ann LAB\\o'neil LAB\\Zo\xC3\xAB");
  CHECK(Text("/tmp/asked").find("-S 10.0.0.5 -U query pass word") != std::string::npos);
  CHECK(access("/tmp/domain_user.pid", F_OK) != 0);
  const std::string users = Text(kUsers);

  unlink("/tmp/LAB.user");
  unlink("/usr/tebo/etc/private/.db.domain_user");
  EQUAL(Refresh(0, {"LAB"}), -1);
  EQUAL(Text(kUsers), users);
  EQUAL(Page(0, 0, 0), "3");
  Put("/tmp/LAB.user", "Got 0 replies\n\n");
  EQUAL(Refresh(0, {"LAB"}), -1);
  EQUAL(Text(kUsers), users);
  EQUAL(Refresh(0, {"OTHER"}), -1);

  // Once fewer than before may be half an answer; twice the same is a smaller domain.
  const std::string net = Text("/usr/bin/net");
  Put("/usr/bin/net", net.substr(0, net.find("case")) +
                          "echo x >> /tmp/times; printf 'sAMAccountName: u%d\\ndistinguishedName: CN=u\\n\\n' "
                          "$(wc -l < /tmp/times)\n");
  EQUAL(Refresh(0, {"LAB"}), -1);
  EQUAL(Text(kUsers), users);
  PutAnswer("LAB.user", {"ann"});
  Put("/usr/bin/net", "#!/bin/bash\ncase \"$*\" in *' -U '*) exit 255 ;; esac\n" + net);  // the machine alone gets in
  EQUAL(Refresh(0, {"LAB"}), 0);
  EQUAL(Page(0, 0, -1), "1 LAB\\ann");

  Put("/usr/bin/net", net);
  Put("/usr/tebo/etc/smbinfo.conf", "[global]\n    enable nt4 enum=yes\n");
  Put("/tmp/LAB.group", "staff\n");
  EQUAL(Refresh(1, {"LAB"}), 0);
  Put("/tmp/LAB.group", "");
  EQUAL(Refresh(1, {"LAB"}), -1);
  EQUAL(Page(1, 0, -1), "1 LAB\\staff");
}

TEST("a download runs in the background, in a group of its own") {
  PutDomain();
  PutAnswer("LAB.user", {"ann"});
  PutAnswer("LAB.group", {"staff"});
  const std::string net = Text("/usr/bin/net");
  Shell("mkfifo /tmp/go");
  Put("/usr/bin/net", "#!/bin/bash\n[ \"$1\" = getauthuser ] || read < /tmp/go\n" + net);
  int ends[2];
  CHECK(pipe2(ends, O_NONBLOCK) == 0);
  EQUAL(TLIBWinsRefreshUser(nullptr), 0);
  close(ends[1]);
  char end;
  EQUAL(read(ends[0], &end, 1), 0);  // it keeps nothing of the caller's open
  const pid_t pid = TLIBCReadPidFile("/tmp/domain_user.pid");
  CHECK(pid > 0 && getpgid(pid) == pid && getpgrp() != pid);
  EQUAL(Page(0, 0, -1), "-1");
  EQUAL(TLIBCErrGet(), kErrDomainBusy);
  EQUAL(TLIBWinsRefreshUser("LAB"), 0);  // it is going on already
  EQUAL(Refresh(0, {"LAB"}), -1);
  EQUAL(TLIBCReadPidFile("/tmp/domain_user.pid"), pid);

  kill(-pid, SIGTERM);  // as a join does
  while (TLIBCProcAlive(pid)) usleep(10000);
  Shell("setsid sleep 1000 > /dev/null 2>&1 & echo $! > /tmp/domain_user.pid");  // another process has its id now
  Put("/usr/bin/net", net);
  EQUAL(Page(0, 0, -1), "-1");
  EQUAL(TLIBCErrGet(), kErrVanished);
  EQUAL(TLIBWinsRefreshGroup("LAB"), 0);
  while (access("/usr/tebo/etc/private/.db.domain_group", F_OK) != 0) usleep(10000);
  EQUAL(Page(1, 0, -1), "1 LAB\\staff");
  Put("/usr/tebo/etc/private/.domain_user.LAB.AbCdEf", "half a list\n");
  EQUAL(Refresh(0, {"LAB"}), 0);
  EQUAL(Shell("ls -A /usr/tebo/etc/private"), ".db.domain_group\n.db.domain_user\ndomain_group.LAB\ndomain_user.LAB\n");
}

TEST("domains that the own one trusts are listed, and keep their accounts while they don't answer") {
  PutDomain("yes");
  PutAnswer("LAB.user", {"ann", "zoe"});
  PutAnswer("SUB.user", {"Ben"});
  Put("/usr/tebo/etc/private/domain_user.LEFT", "LEFT\\old\tCN=old\n");
  Put("/usr/tebo/etc/private/domain_group_member", "kept\n");
  Put("/tmp/SUB.group", "x\n"), Put("/tmp/LAB.group", "x\n");  // any answer is one
  const auto fetchAll = [] {
    EQUAL(TLIBWinsRefreshUser(nullptr), 0);
    while (access("/tmp/domain_user.pid", F_OK) == 0) usleep(10000);
  };
  EQUAL(Refresh(0, {"LAB"}), 0);  // before anybody has asked which others there are
  EQUAL(Page(0, 0, -1), "2 LAB\\ann LAB\\zoe");
  fetchAll();
  EQUAL(Text("/usr/tebo/etc/private/domain_list"), "LAB\nSUB\n");
  char name[64];
  EQUAL(TEBOWinsGetDomainFQDN("sub", name, sizeof name), 0);
  EQUAL(name, "SUB.TEST");
  EQUAL(TEBOWINSUserNameFqdn2Netbios("sub.test\\ben", name, sizeof name), 1);
  EQUAL(name, "SUB\\ben");
  EQUAL(TEBOWINSUserNameFqdn2Netbios("none.test\\ben", name, sizeof name), -1);
  EQUAL(TLIBCErrGet(), kErrWrongDomain);
  EQUAL(Refresh(0, {"LAB"}), 0);
  EQUAL(Page(0, 0, -1), "3 LAB\\ann LAB\\zoe SUB\\Ben");
  EQUAL(Page(0, 1, 1), "3 LAB\\zoe");
  EQUAL(Page(0, 1, 2, nullptr, nullptr, 0, 2), "3 LAB\\zoe LAB\\ann");
  EQUAL(Page(0, 0, -1, nullptr, "sub"), "1 SUB\\Ben");
  CHECK(access("/usr/tebo/etc/private/domain_user.LEFT", F_OK) != 0);
  EQUAL(Text("/usr/tebo/etc/private/domain_group_member"), "kept\n");

  const auto expect = [](int result, const char *list) {
    EQUAL(TEBOWinUpdateAllDomains(), result);
    EQUAL(Text("/usr/tebo/etc/private/domain_list"), list);
  };
  unlink("/tmp/SUB.group");
  expect(0, "LAB\nSUB\n");
  Put("/tmp/info", "");
  expect(0, "LAB\n");  // it answers, but not this machine
  Put("/tmp/SUB.group", "x\n");
  expect(0, "LAB\nSUB\n");
  unlink("/tmp/trusts");
  expect(-1, "LAB\nSUB\n");
  Put("/tmp/trusts", "Got 0 replies\n\n");
  expect(0, "LAB\n");
  EQUAL(TEBOWinSetTrustDomain(0), 0);
  PTLIBSZLIST domains = TLIBCSzListAlloc(0);
  EQUAL(TEBOWinsEnumAllDomains(&domains), 0);
  EQUAL(Joined(domains, 0), "0 Lab");
}

TEST("names of a domain are found by what they hold, page by page") {
  PutDomain();
  PutAnswer("LAB.user", {"a_b", "a%b", "axb", "o'neil", "zed", "zoe"});
  EQUAL(Refresh(0, {"LAB"}), 0);
  const struct {
    int start, limit;
    const char *pattern;
    int prefix;
    const char *found;
  } pages[] = {{0, 2, nullptr, 0, "6 LAB\\a%b LAB\\a_b"},
               {4, -1, nullptr, 0, "6 LAB\\zed LAB\\zoe"},
               {9, 5, nullptr, 0, "6"},
               {0, -1, "A_", 0, "1 LAB\\a_b"},
               {0, 1, "lab\\z", 1, "2 LAB\\zed"},
               {0, -1, "z", 1, "0"},
               {0, -1, "' OR 1=1 --", 0, "0"}};
  for (const auto &[start, limit, pattern, prefix, found] : pages)
    EQUAL(Page(0, start, limit, pattern, nullptr, prefix), found);

  char name[64];
  for (const char *account : {"lab\\AXB", "Lab\\A%b", "LAB\\zoe"})
    EQUAL(TLIBUserRealNameGet(account, name, sizeof name), strcasecmp(name, account) == 0 ? 0 : 1);
  for (const char *account : {"LAB\\ax", "LAB\\zoe2", "SUB\\zoe"})
    EQUAL(TLIBUserRealNameGet(account, name, sizeof name), -1);

  PTLIBSZLIST some = TLIBCSzListAlloc(0), list = TLIBCSzListAlloc(0);
  EQUAL(TEBOWinsDNUGPagingEnumInclude(&list, some, 0, 0, -1, nullptr, nullptr, 0, 1), 0);
  for (const char *other : {"lab\\O'NEIL", "LAB\\zoe"}) TLIBCSzListPush(&some, other);
  EQUAL(Joined(list, TEBOWinsDNUGPagingEnumInclude(&list, some, 0, 0, -1, nullptr, "OU=Lab_1,DC=lab,DC=test", 0, 1)),
        "2 LAB\\o'neil LAB\\zoe");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDomainUGPagingEnumExclude(&list, some, 0, 0, 1, "o", "LAB", 0, 1)), "0");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDNUGPagingEnum(&list, 0, 0, -1, nullptr, "OU=Sales,DC=lab,DC=test", 0, 1)),
        "3 LAB\\a%b LAB\\a_b LAB\\axb");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDNUGPagingEnum(&list, 0, 0, -1, nullptr, "OU=S%,DC=lab,DC=test", 0, 1)), "0");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDNUGPagingEnum(&list, 0, 0, 0, nullptr, "LAB", 0, 1)), "6");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDomainUserEnumBySubstr(&list, "ze", "Lab")), "1 LAB\\zed");
  list = TLIBCSzListAlloc(0);
  EQUAL(Joined(list, TEBOWinsDomainUserEnum(&list, "OTHER")), "-1");
  TLIBCSzListFree(some);
}

TEST("a cache knows how old its lists were, and names alone stay when winbind doesn't answer") {
  PTLIBCBDB db = TLIBCBdbOpen("/tmp/cache", TLIBC_BDB_CREATE, 0);
  EQUAL(TEBOWinsBdbIsNeedToRebuild(db), 1);
  Shell(
      "mkdir -p /usr/tebo/etc/private; cd /usr/tebo/etc/private; touch domain_user; touch -d '-200 seconds' "
      "domain_group");
  EQUAL(TEBOWinsBdbExpireTimeSet(db), 0);
  EQUAL(TEBOWinsBdbIsNeedToRebuild(db), 0);
  Shell("touch -d '-302 seconds' /usr/tebo/etc/private/domain_group");
  EQUAL(TEBOWinsBdbExpireTimeSet(db), 0);
  EQUAL(TEBOWinsBdbIsNeedToRebuild(db), 1);
  EQUAL(TEBOWinsBdbExpireTimeDelete(db), 0);
  EQUAL(TEBOWinsBdbExpireTimeDelete(db), 0);

  const auto *join = reinterpret_cast<const WIN_JOIN_INFO *>(db);  // whose domain winbind knows
  Put("/usr/bin/wbinfo", "#!/bin/sh\necho \"name$1\"\n");
  EQUAL(WINIGetNTData(join, 0, 1), 0);
  EQUAL(Text("/usr/tebo/etc/private/domain_group"), "name-g\n");
  for (const char *answer : {"#!/bin/sh\nexit 1\n", "#!/bin/sh\n"}) {  // the second one without a controller
    Put("/usr/bin/wbinfo", answer);
    EQUAL(WINIGetNTData(join, 0, 0), -1);
    EQUAL(TLIBCErrGet(), kErrHostDown);
  }
  EQUAL(Text("/usr/tebo/etc/private/domain_user"), "name-u\n");
  TLIBCBdbClose(db);
}

TEST("a database of names is replaced whole or not at all") {
  PutDomain();
  PutAnswer("LAB.user", {"ann"});
  EQUAL(Refresh(0, {"LAB"}), 0);
  const auto check = [](bool, bool succeeded) {
    const std::string found = Page(0, 0, -1);
    CHECK(found == "2 LAB\\ann LAB\\ben" || (!succeeded && found == "1 LAB\\ann"));
    char name[64];
    EQUAL(TLIBUserRealNameGet("lab\\ben", name, sizeof name), found.starts_with("2") ? 0 : -1);
    Put(kUsers, "LAB\\ann\tCN=ann\n");
    EQUAL(TEBOWinsBuildDomainDB(0), 0);
    Put(kUsers, "LAB\\ann\tCN=ann\nLAB\\ben\tCN=ben\nLAB\\one field\nLAB\\a\tb\tc\n");
  };
  check(true, false);  // the first one
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [] { return TEBOWinsBuildDomainDB(0) == 0; }, check, 2);
}

TEST("what is learnt of a domain that the machine has left meanwhile is dropped") {
  PutDomain("yes");
  PutAnswer("LAB.user", {"ann"});
  const std::string net = Text("/usr/bin/net");
  Put("/usr/bin/net", "#!/bin/bash\nsed -i s/workgroup=Lab/workgroup=Other/ /usr/tebo/etc/smb.conf\n" + net);
  EQUAL(TEBOWinUpdateAllDomains(), -1);
  EQUAL(access("/usr/tebo/etc/private/domain_list", F_OK), -1);
  Put("/usr/bin/net", net);
  EQUAL(TEBOWinUpdateAllDomains(), 0);
}
