/*
 * Checks who the SDK takes for an administrator, by name, uid and group, and what it writes into
 * smb.conf for a domain. Most tests first write a fixed set of users, groups and Samba settings
 * with PutAdministrators, then change one file and ask again. Answers about domain users are kept
 * in /tmp/current.admins, so an earlier question can settle a later one. A wbinfo script plays the
 * domain server where the names of its groups are looked up.
 */
#include <sys/wait.h>
#include <tebosdk/group.h>
#include <time.h>

#include "tests/test.h"

namespace {

// Ann and late are in the local group; LAB\zoe, LAB\john smith and LAB\tim come from a domain, ldap@corp from a directory.
void PutAdministrators(int gid = 101) {
  std::string passwd = "root:x:0:0::/root:/bin/sh\n", shadow = "root:*:1::::::\n";
  // The uids follow the order of the list, and tests below rely on it: Ann is 1026, late 1027, bob
  // 1028.
  int uid = 1026;
  for (const char *name :
       {"Ann", "late", "bob", "TebomarkKRL", "LAB\\zoe", "LAB\\john smith", "LAB\\tim", "lea@corp"}) {
    passwd += Format("%s:x:%d:100::/:/bin/sh\n", name, uid++);
    shadow += Format("%s:*:1:::::%s:\n", name, strcmp(name, "late") == 0 ? "20" : "");
  }
  Put("/etc/passwd", passwd + "ghost:x:1999:100::/:/bin/sh\n");  // who has no shadow line
  Put("/etc/shadow", shadow);
  Put("/etc/tebouser.conf", "");
  Put("/etc/group", Format("users:x:100:\nadministrators:x:%d:ghost,Ann,late,TebomarkKRL\nstaff:x:65540:bob\nLAB\\big "
                           "team:x:30000:LAB\\tim\n"
                           "administrators@corp:x:30001:lea@corp\n",
                           gid));
  Put("/etc/group_desc", "");
  // Users and groups are mixed, with the quotes around the whole name or after the @. LAB\gone and
  // LAB\x don't exist and must not spoil the rest of the list.
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tadmin users=@LAB\\gone,@\"LAB\\big team\",\"LAB\\john smith\",LAB\\x\n");
  Put("/usr/tebo/etc/nslcd.conf", "login_suffix corp\n");
}

}  // namespace

TEST("administrators are the members of the groups that the machine, the domain and the directory name") {
  PutAdministrators();
  // ADMIN is in none of the files and still an administrator. 0 is for a user known to be none,
  // such as bob; zoe and nobody@corp get -1 instead.
  const struct {
    const char *user;
    int answer;
  } cases[] = {{"ADMIN", 1},           {"ann", 1},      {"bob", 0},      {"LAB\\zoe", -1},
               {"LAB\\john smith", 1}, {"LAB\\tim", 1}, {"lea@corp", 1}, {"nobody@corp", -1}};
  for (const auto &each : cases)
    EQUAL(std::string(each.user) + std::to_string(TLIBGroupIsAdminGroupMem(each.user, 1)),
          std::string(each.user) + std::to_string(each.answer));
  EQUAL(TLIBGroupIsAdminGroupMemByUid(1026, 0), 1);
  // Ann alone counts of the four members: late expired on day 20 after the start of 1970, ghost
  // has no shadow line, and TebomarkKRL is left out as well.
  EQUAL(TEBOGroupTotalValidLocalAdmin(), 1);
  EQUAL(TEBOGroupIsAdminGroup("ADMINISTRATORS"), 1);
  EQUAL(TEBOGroupIsAdminGroup("lab\\Big Team"), 1);
  EQUAL(TEBOGroupIsAdminGroup("Administrators@corp"), 1);
  EQUAL(TEBOGroupIsAdminGroupByGid(65540), 0);
  EQUAL(TEBOGroupIsAdminGroupByGid(4000), 0);

  PutAdministrators(65600);  // somebody else's group of that name
  EQUAL(TLIBGroupIsAdminGroupMem("Ann", 0), 0);
  EQUAL(TEBOGroupTotalValidLocalAdmin(), 0);
  EQUAL(TLIBCErrGet(), kErrReservedGroup);
}

TEST("what a domain said counts for an hour, and nobody else can say it") {
  PutAdministrators();
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  const auto say = [](const char *user, int64_t age) {
    Put("/tmp/current.admins", Format("%s=\"1,%lld\"\n", user, static_cast<long long>(time(nullptr) - age)));
  };
  const auto ask = [](const char *user) { return TLIBGroupIsAdminGroupMem(user, 0); };
  // 3590 seconds are within the hour, so the stored 1 wins though smb.conf names nobody. The 1 as
  // second argument asks anew and stores 0, which then outlasts even an entry in smb.conf.
  say("LAB\\john smith", 3590);
  EQUAL(ask("LAB\\john smith"), 1);
  EQUAL(TLIBGroupIsAdminGroupMem("LAB\\john smith", 1), 0);
  EQUAL(ask("LAB\\john smith"), 0);
  Put("/usr/tebo/etc/smb.conf", "[global]\n\tadmin users=LAB\\john smith\n");
  EQUAL(ask("LAB\\john smith"), 0);  // the new answer was kept
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  for (const int64_t age : {3700, -60}) {
    say("LAB\\zoe", age);
    EQUAL(ask("LAB\\zoe"), 0);
  }
  // Each command makes a file that somebody other than root could have written or put there, so
  // its 1 is passed over and a new regular file of root's takes its place.
  for (const char *command : {"chown 1027 /tmp/current.admins", "chmod 666 /tmp/current.admins",
                              "mv /tmp/current.admins /tmp/x; ln -s /tmp/x /tmp/current.admins"}) {
    say("LAB\\zoe", 10);
    Shell(command);
    EQUAL(ask("LAB\\zoe"), 0);
    EQUAL(Shell("stat -c '%F %U %a' /tmp/current.admins"), "regular file root 644\n");
    Shell("rm /tmp/current.admins");
  }
}

TEST("a central management adds administrators by number") {
  PutAdministrators();
  // Both lists end with 0. Number 4000 belongs to nobody: it is stored all the same, but gives no
  // name further down, where bob and LAB\big team are the only two.
  const uint32_t users[] = {1028, 4000, 0}, groups[] = {30000, 0};
  EQUAL(TLIBGroupExtraAdminSet("KRL", users, nullptr, nullptr, groups), 0);
  EQUAL(Text("/usr/tebo/etc/extra-admin-KRL"),
        "{\"local_uid\":[1028,4000],\"local_gid\":[],\"directory_uid\":[],\"directory_gid\":[30000]}");
  EQUAL(TLIBGroupIsAdminGroupMem("bob", 0), 0);  // not joined
  Put("/etc/teboinfo.conf", "join_pxm_krl=\"yes\"\n");
  EQUAL(TLIBGroupIsAdminGroupMem("bob", 0), 1);
  EQUAL(TEBOGroupIsAdminGroup("staff"), 0);
  Put("/usr/tebo/etc/smb.conf", "[global]\n");
  EQUAL(TLIBGroupIsAdminGroupMem("LAB\\tim", 1), 1);
  PTLIBSZLIST names = TLIBCSzListAlloc(0);
  EQUAL(TLIBGroupKrlAdminGetNames(1, &names, nullptr, 0), 1);
  EQUAL(TLIBGroupKrlAdminGetNames(0, nullptr, &names, 1), 1);
  EQUAL(names->count, 2);
  EQUAL(names->items[0], "bob");
  EQUAL(names->items[1], "LAB\\big team");
  TLIBCSzListFree(names);

  // 4294967296 + 1026 is not Ann.
  Put("/usr/tebo/etc/extra-admin-x", "{\"local_uid\": [4294968322, -1, 0, 7]}");
  uint32_t *ids = nullptr;
  // Of the four numbers 7 alone is taken. The result is the count, the list ends with 0, and the
  // caller frees it.
  EQUAL(TLIBGroupExtraAdminGet("x", &ids, nullptr, nullptr, nullptr), 1);
  EQUAL(ids[0], 7);
  EQUAL(ids[1], 0);
  free(ids);
  Put("/usr/tebo/etc/extra-admin-x", "{");
  EQUAL(TLIBGroupExtraAdminGet("x", nullptr, nullptr, nullptr, nullptr), 0);
  EQUAL(TLIBCErrGet(), kErrMalformed);
}

TEST("the domain's groups of administrators are written so that Samba knows them by their whole names") {
  const char *const conf = "/usr/tebo/etc/smb.conf";
  const auto write = [&](const char *security, const char *more = "") {
    Put(conf,
        Format("# kept\n[global]\n\tsecurity=%s\n\tworkgroup=LAB\n\trealm=LAB.TEST\n\tserver string=\"a b\"\n%s[x]\n"
               "\tpath=/x\n\tadmin users=bob\n",
               security, more));
    // The stored answers came from the old groups, so writing new ones must also remove this file.
    Put("/tmp/current.admins", "LAB\\zoe=\"1,1\"\n");
    EQUAL(TEBOGroupAddDomainAdminGroup(), 0);
    CHECK(access("/tmp/current.admins", F_OK) != 0);
    Shell("grep -q '^# kept$' /usr/tebo/etc/smb.conf; grep -q 'server string=\"a b\"' /usr/tebo/etc/smb.conf");
    EQUAL(Shell("testparm -s --section-name=x --parameter-name='admin users' /usr/tebo/etc/smb.conf 2>/dev/null"),
          "bob\n");
    return Shell("testparm -s --parameter-name='admin users' /usr/tebo/etc/smb.conf 2>/dev/null");
  };
  EQUAL(write("user"), "\n");
  EQUAL(write("ADS"), "\"@LAB\\Enterprise Admins\" \"@LAB\\Domain Admins\"\n");

  // A SID that ends in 512 or 519 means the administrators of the domain or the enterprise in any
  // language, so the names are asked for by number. wbinfo puts the type, here 2, after the name,
  // and just that has to be cut from "LAB\Big Admins 2".
  Put("/usr/bin/wbinfo",
      "#!/bin/sh\ncase \"$*\" in\n'-D LAB') echo 'SID : S-1-5-21-7' ;;\n"
      "'-s S-1-5-21-7-512') echo 'LAB\\Domänen-Admins 2' ;;\n'-s S-1-5-21-7-519') echo 'LAB\\Big Admins 2' ;;\n*) exit "
      "1 ;;\nesac\n");
  Put("/usr/tebo/etc/teboservice.d/winbindd.cfg",
      "{\"auto_start\": \"yes\", \"init_job_map\": {\"upstart\": [\"winbindd\"]}}");
  Put("/run/samba/winbindd.pid", "1\n");
  EQUAL(write("ADS"), "@LAB\\Domänen-Admins \"@LAB\\Big Admins\"\n");
  EQUAL(TEBOGroupIsAdminGroup("LAB\\big admins"), 1);

  // The server is slow; and by the time it answers, the machine has joined another domain.
  Put("/usr/bin/wbinfo",
      "#!/bin/sh\ncase \"$*\" in\n'-D LAB') touch /run/asked; sleep 3; sed -i s/workgroup=LAB/workgroup=NEW/ "
      "/usr/tebo/etc/smb.conf ;;\n'-D NEW') echo 'SID : S-1-5-21-8' ;;\n*-8-512) echo 'NEW\\Bosses 2' ;;\n*) exit 1 "
      ";;\nesac\n");
  // The reader waits until the script has been asked and must then get the share lock, which shows
  // that the lock isn't held during the slow question. The workgroup is NEW by the end of it, so
  // that domain has to be asked too.
  const pid_t reader = fork();
  if (reader == 0) {
    while (access("/run/asked", F_OK) != 0) usleep(10'000);
    _exit(TLIBCFileLock(LOCK_SHARE | TLIBC_LOCK_SHARED, 1) == 0 ? 0 : 1);
  }
  EQUAL(write("ADS"), "@NEW\\Bosses\n");
  int status;
  CHECK(waitpid(reader, &status, 0) == reader && status == 0);

  Put("/usr/tebo/etc/smbinfo.conf", "disable domain admins = yes\n");
  EQUAL(write("ads", "\tadmin users=@LAB\\x\n"), "\n");
  EQUAL(Shell("grep -c 'admin users' /usr/tebo/etc/smb.conf"), "1\n");
}

TEST("who is no longer an administrator has lost his rights also while /tmp is full") {
  PutAdministrators();
  Shell("mount -t tmpfs -o size=1m tmp /tmp; chmod 1777 /tmp");
  EQUAL(TLIBGroupIsAdminGroupMem("Ann", 0), 1);
  // First the group changes while there is no room to store that, then the stored data is gone and
  // can't be made anew. Both times the answer has to be the one that /etc/group gives.
  for (const char *command : {"cat /dev/zero > /tmp/full 2> /dev/null; sed -i s/Ann,// /etc/group",
                              "rm /tmp/.db.*; cat /dev/zero > /tmp/full 2> /dev/null; true"}) {
    Shell(command);
    EQUAL(TLIBGroupIsAdminGroupMem("Ann", 0), 0);
    EQUAL(TLIBGroupIsAdminGroupMem("late", 0), 1);
    const char *const names[] = {"staff"};
    EQUAL(TEBOGroupDelete(names, 1), -1);
  }
  CHECK(Text("/etc/group").find("staff:") != std::string::npos);
  EQUAL(Shell("ls -d /run/tebosdk.?????? 2> /dev/null || true"), "");
}
