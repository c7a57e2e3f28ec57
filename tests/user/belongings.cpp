#include <tebosdk/quota.h>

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
