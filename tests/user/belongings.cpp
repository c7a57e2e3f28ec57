#include <tebosdk/quota.h>

#include "base/change.h"
#include "tests/machine/disks.h"
#include "tests/user/accounts.h"

namespace {

std::string Shares(const char *user, bool writableOnly = false) {
  PTLIBSZLIST shares = TEBOUserGetValidShare(user, 1, writableOnly, 0);
  CHECK(shares);
  std::string names;
  for (int i = 0; i < shares->count; i++) names.append(i ? " " : "").append(shares->items[i]);
  TLIBCSzListFree(shares);
  return names;
}

std::string BackupAccounts() { return Shell("cut -d: -f1 /etc/rsyncd.secrets"); }

}  // namespace

TEST("a user has the shares that he may use and that are there, and a home of his own") {
  PutMachine({"ann", "bob", "eve"});
  Shell(
      "sed -i 's/^eve:x:1028:100/eve:x:1028:65537/' /etc/passwd");  // her primary group is staff, whose line doesn't name her
  PutHomes();
  TEBOSHARE_DB *db = TEBOShareDBOpen();
  for (const char *name : {"docs", "gone", "plans", "secret"}) {
    const std::string path = std::string("/volume1/") + name;
    TEBOSHARE share{};
    share.szName = name;
    share.szPath = path.c_str();
    share.szReadOnly = strcmp(name, "plans") == 0 ? "eve" : "@staff,bob";
    share.szDeny = strcmp(name, "plans") == 0 ? "@staff" : "";
    share.status = strcmp(name, "secret") == 0 ? SHARE_ENCRYPTED | SHARE_LOCKED : 0;
    EQUAL(TEBOShareDBSet(db, nullptr, &share), 0);
  }
  TEBOShareDBClose(db);
  Shell("mkdir /volume1/photos /volume1/docs /volume1/plans /volume1/secret");
  EQUAL(Shares("ann"), "docs home photos");
  EQUAL(Shares("ann", true), "home photos");
  EQUAL(Shares("bob"), "docs home");  // who is denied photos by name
  EQUAL(Shares("eve"), "docs home photos");
  EQUAL(Shell("stat -c '%U %a' /volume1/homes/ann"), "ann 700\n");
  Put("/etc/teboinfo.conf", "userHomeEnable=\"no\"\n");
  EQUAL(Shares("bob"), "docs");
  EQUAL(TEBOUserGetValidShare("nobody-here", 0, 0, 0), nullptr);
  EQUAL(TLIBCErrGet(), kErrNoSuchUser);
}

TEST("the backup server's accounts follow the users of their names") {
  PutMachine({"ann"});
  Put("/etc.defaults/teboinfo.conf", "netbkp=\"yes\"\n");
  Put("/etc/rsyncd.conf", "");
  EQUAL(Set({{nullptr, "rsync"}, {nullptr, "bob"}}), "0 0000 0000");
  EQUAL(BackupAccounts(), "rsync\n");
  const std::string secrets = Text("/etc/rsyncd.secrets");
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGet("rsync", &user), 0);
  EQUAL(Set({{"rsync", "rsync", user->szPasswd}}), "0 0000");
  EQUAL(Text("/etc/rsyncd.secrets"), secrets);
  EQUAL(Set({{"rsync", "rsync", "another"}}), "0 0000");
  CHECK(Text("/etc/rsyncd.secrets") != secrets);
  // While the account has ended, the server passes over its line.
  const std::string open = Text("/etc/rsyncd.secrets");
  EQUAL(TEBOUserGet("rsync", &user), 0);
  for (const int lastDay : {20, 21, -1, 0x7FFF}) {
    EQUAL(Set({{"rsync", "rsync", user->szPasswd, lastDay}}), "0 0000");
    EQUAL(Text("/etc/rsyncd.secrets"), (lastDay == 20 || lastDay == 21 ? "#" : "") + open);
  }
  TEBOUserFree(std::exchange(user, nullptr));
  Shell("chage -E 20 rsync");  // as when his last day passes
  EQUAL(Set({{"ann", "ann"}}), "0 0000");
  EQUAL(Text("/etc/rsyncd.secrets"), "#" + open);
  Shell("chage -E -1 rsync; usermod -L rsync");
  EQUAL(Set({{"ann", "ann"}}), "0 0000");
  EQUAL(Text("/etc/rsyncd.secrets"), "#" + open);
  Shell("usermod -U rsync");
  EQUAL(TEBOUserGet("rsync", &user), 0);
  EQUAL(Set({{"rsync", "rsync", user->szPasswd}}), "0 0000");
  EQUAL(Text("/etc/rsyncd.secrets"), open);
  std::string locked = "!" + std::string(user->szPasswd), none(32, 'X');
  char *hashes[] = {locked.data()}, *smb[] = {none.data()};
  EQUAL(TLIBUserImportPasswd(&user, hashes, smb, smb, 1), 0);
  EQUAL(Text("/etc/rsyncd.secrets"), "#" + open);
  TEBOUserFree(std::exchange(user, nullptr));
  EQUAL(Set({{"rsync", "ralph", "another"}}), "0 0000");
  EQUAL(BackupAccounts(), "");
  EQUAL(Set({{"ralph", "rsync", "another"}}), "0 0000");
  EQUAL(Delete({"rsync"}), "0 0000");
  EQUAL(BackupAccounts(), "");
}

KERNEL_TEST("the limit of a deleted user doesn't wait for the next one of his number") {
  PrepareDisks();
  PutMachine({"ann", "bob"});
  Put("/etc.defaults/teboinfo.conf", "supportquota=\"yes\"\n");
  Put("/run/tebostorage/volumetab", "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  TLIBCSzListFree(MakePartitions("sda", 100));
  Shell("mkfs.ext4 -q -O quota /dev/sda1 && mkdir -p /volume1 && mount /dev/sda1 /volume1");
  constexpr float kLimit = 10;
  for (const char *name : {"ann", "bob"}) EQUAL(TEBOQuotaSet(name, "/dev/sda1", &kLimit, 1), 0);
  EQUAL(Delete({"ann"}), "0 0000");
  for (const auto &[uid, limit] : {std::pair(1026, 0), {1027, 10}}) {
    TEBO_QUOTA quota{};
    EQUAL(TEBOQuotaGetByUID(static_cast<uint32_t>(uid), "/dev/sda1", &quota), 0);
    EQUAL(static_cast<int>(quota.quota), limit);
  }
  Shell("umount /volume1");
}

KERNEL_TEST("who gets another number keeps his files, his preferences and his limit") {
  PrepareDisks();
  PutMachine({"ann", "bob"});
  PutHomes();
  Put("/etc.defaults/teboinfo.conf", "supportquota=\"yes\"\n");
  Put("/run/tebostorage/volumetab", "/dev/sda1 /volume1 normal not-building loc-internal cnr-internal\n");
  TLIBCSzListFree(MakePartitions("sda", 100));
  Shell("mkfs.ext4 -q -O quota /dev/sda1 && mkdir -p /volume1 && mount /dev/sda1 /volume1");
  constexpr float kLimit = 10;
  EQUAL(TEBOQuotaSet("bob", "/dev/sda1", &kLimit, 1), 0);
  Put("/volume1/homes/bob/a/b/letter", "dear diary\n");
  Put("/volume1/homes/bob/a/ann's", "");
  Put("/volume1/other", "");
  Shell(
      "cd /volume1 && chown 1027 other && ln -s /volume1/other homes/bob/link; "
      "mkdir homes/bob/disk && mount -t tmpfs none homes/bob/disk && echo > homes/bob/disk/file; "
      "chown -hR 1027:100 homes/bob; chown 1026 homes/bob/a/ann*; chmod 700 homes/bob");
  char preferences[256];
  EQUAL(TEBOUserPreferenceDirGet("bob", preferences, sizeof preferences), 0);

  EQUAL(Set({{"bob", "rob", "x", -1, 1050}}), "0 0000");
  EQUAL(
      Shell(
          "cd /volume1 && stat -c '%u %n' other homes/rob homes/rob/* homes/rob/a/* homes/rob/a/b/* homes/rob/disk/*"),
      "1027 other\n1050 homes/rob\n1050 homes/rob/a\n1027 homes/rob/disk\n1050 homes/rob/link\n"
      "1026 homes/rob/a/ann's\n1050 homes/rob/a/b\n1050 homes/rob/a/b/letter\n1027 homes/rob/disk/file\n");
  EQUAL(Shell("stat -c %u /usr/tebo/etc/preference/rob"), "1050\n");
  CHECK(access("/etc/.tebouser.chores", F_OK) != 0);
  for (const auto &[uid, limit] : {std::pair(1027, 0), {1050, 10}}) {
    TEBO_QUOTA quota{};
    EQUAL(TEBOQuotaGetByUID(static_cast<uint32_t>(uid), "/dev/sda1", &quota), 0);
    EQUAL(static_cast<int>(quota.quota), limit);
  }

  // What a process that is killed has left is done by the next one.
  Shell("chown 1050 /volume1/homes/rob/a/ann*");
  Put("/etc/.tebouser.chores", "new owner\t1050\t1060\t1050\n");
  Shell("sed -i 's/^rob:x:1050/rob:x:1060/' /etc/passwd");
  EQUAL(Set({{"ann", "ann", "x"}}), "0 0000");
  Shell("for i in $(seq 300); do [ $(stat -c %u /volume1/homes/rob) = 1050 ] || exit 0; sleep 0.1; done; exit 1");
  EQUAL(Shell("stat -c %u /volume1/homes/rob/a/*"), "1060\n1060\n");
  EQUAL(Set({{"ann", "ann", "x"}}), "0 0000");
  CHECK(access("/etc/.tebouser.chores", F_OK) != 0);

  // Also when he gets yet another number then: what was killed had come as far as one of his files.
  Shell("chown 1070 /volume1/homes/rob/a/b");
  Put("/etc/.tebouser.chores", "new owner\t1060\t1070\t1060\n");
  Shell("sed -i 's/^rob:x:1060/rob:x:1070/' /etc/passwd");
  const pid_t other = fork();  // at work for others meanwhile
  if (other == 0) {
    const ChangeLock turn("/run/given_homes", 0);
    sleep(3);
    _exit(turn.Code());
  }
  Shell("sleep 0.3");
  EQUAL(Set({{"rob", "rob", "x", -1, 1080}}), "0 0000");
  EQUAL(Shell("cd /volume1/homes/rob && stat -c %u . a a/* a/b/*"), "1080\n1080\n1080\n1080\n1080\n");
  CHECK(access("/etc/.tebouser.chores", F_OK) != 0);
  Shell("umount /volume1/homes/rob/disk /volume1");
}
