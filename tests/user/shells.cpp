/*
 * Checks which login shell, home and password an account has after its shells are refreshed or its
 * record is stored. Each test that changes accounts first writes account files, then goes through
 * TLIBUserRefreshShells or TEBOUserSetOne, and reads the files again with shell commands. The two
 * ways have to agree on the shells, and neither may touch a password it wasn't asked to change.
 */
#include <tebosdk/home.h>

#include "tests/user/accounts.h"

namespace {

// ann has become an administrator, and bob is none any more.
void PutChangedAdministrators() {
  // The account is Ann here but ann in the group file below, so the two are matched without regard
  // to case.
  Put("/etc/passwd",
      "root:x:0:0::/root:/bin/sh\nadmin:x:1024:100::/:/bin/sh\nAnn:x:1026:100::/:/bin/zsh\nbob:x:1027:100::/:/bin/sh\n"
      "carl:x:1028:100::/:/bin/zsh\n");
  Put("/etc/shadow",
      "root:*:1::::::\nadmin:$6$admin:1:0:99999:7:::\nAnn:$y$j9T$VwhHpcrlTy0acb907V3k6.$G44xU4cbip001d."
      "2ucyMIUdgTEYaNz6rUC7MSoTjmP8:1:0:99999:7:::\nbob:$6$bob:1:0:99999:7:::\n"
      "carl:$6$carl:1:0:99999:7:::\n");
  Put("/etc/tebouser.conf", "");
  Put("/etc/group", "root:x:0:\nusers:x:100:\nadministrators:x:101:admin,ann\n");
  Put("/etc/group_desc", "");
  std::string smb;
  // The uid, padded to 32 digits, stands where the second hash does, so each line differs: Ann's
  // has 1026 after 28 zeros. Mixed-up lines would show in the comparison.
  for (const auto &[name, uid] : {std::pair("admin", 1024), {"Ann", 1026}, {"bob", 1027}, {"carl", 1028}})
    smb += Format("%s:%d:%s:%032d:[U          ]:LCT-60000000:\n", name, uid, std::string(32, 'X').c_str(), uid);
  Put("/usr/tebo/etc/private/smbpasswd", smb);
  Shell("chmod 0600 /etc/shadow /usr/tebo/etc/private/smbpasswd");
}

// Stores an account as a caller does who gives it neither a home nor a shell.
void SetWithoutShell(const char *oldName, const char *name) {
  // A null old name adds an account, any other changes the one of that name.
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserAlloc(&user, name, "secret", UINT32_MAX, UINT32_MAX, "", nullptr, nullptr, -1, 0, nullptr), 0);
  // TEBOUserAlloc turns a null string into an empty one, so the pointer has to be cleared
  // afterwards for the shell to count as not given.
  user->szShell = nullptr;
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  EQUAL(TEBOUserSetOne(oldName, user, &results), 0);
  TLIBCMResultFree(results);
  TEBOUserFree(user);
}

// Gives the returned count and then the names. The list starts with an entry of its own, which
// must be gone afterwards: the call replaces what the list held.
std::string AdminNames(uint32_t types) {
  PTLIBSZLIST admins = TLIBCSzListAlloc(0);
  TLIBCSzListPush(&admins, "somebody before");
  std::string names = std::to_string(TLIBUserAdminListGet(types, &admins));
  for (int i = 0; i < admins->count; i++) names += std::string(" ") + admins->items[i];
  TLIBCSzListFree(admins);
  return names;
}

}  // namespace

TEST("administrators have a login shell, nobody else does, and all keep their passwords") {
  PutChangedAdministrators();
  EQUAL(AdminNames(AUTH_LOCAL), "2 admin Ann");
  EQUAL(AdminNames(AUTH_ALL), "2 admin Ann");  // no domain, no directory
  // The names and hashes of both password files are compared as one text, so a hash that is lost,
  // changed or moved to another account is noticed.
  const std::string secrets = "cut -d: -f1,2 /etc/shadow; cut -d: -f1-4 /usr/tebo/etc/private/smbpasswd",
                    before = Shell(secrets);
  EQUAL(TLIBUserRefreshShells(), 0);
  // Ann's zsh becomes /bin/sh as she is an administrator now, and bob loses his /bin/sh. Carl's
  // zsh stays, though he is no administrator.
  EQUAL(Shell("cut -d: -f1,7 /etc/passwd | paste -sd' '"),
        "root:/bin/sh admin:/bin/sh Ann:/bin/sh bob:/sbin/nologin carl:/bin/zsh\n");
  EQUAL(Shell(secrets), before);
  // Replacing a file gives it another inode, so the same number after a second call shows that the
  // file wasn't replaced when all shells were right already.
  const std::string inode = Shell("stat -c %i /etc/passwd");
  EQUAL(TLIBUserRefreshShells(), 0);
  EQUAL(Shell("stat -c %i /etc/passwd"), inode);  // nothing was written
}

TEST("an empty shell, which means /bin/sh, is only a service's") {
  PutMachine({"ann", "bob", "svc", "zoe"});
  const auto shells = [] {
    return Shell("sed -nE 's/^(ann|bob|eve|svc|zoe):.*:(.*)$/\\1=\\2/p' /etc/passwd | paste -sd' '");
  };
  // Empties the shells of ann, bob and svc, makes svc a service by the uid 500, and gives zoe a
  // shell that has to be left alone.
  const auto putEmpty = [] {
    Shell(
        "sed -i -E 's/^(ann|bob|svc):(.*):.*/\\1:\\2:/; s/^svc:x:[0-9]*/svc:x:500/; "
        "s/^zoe:(.*):.*/zoe:\\1:\\/bin\\/zsh/' /etc/passwd");
  };
  putEmpty();
  EQUAL(TLIBUserRefreshShells(), 0);
  EQUAL(shells(), "ann=/bin/sh bob=/sbin/nologin svc= zoe=/bin/zsh\n");
  // The shells are emptied again so that storing the accounts starts from the same state as the
  // refresh did.
  putEmpty();
  for (const char *name : {"ann", "bob", "svc", "zoe"}) SetWithoutShell(name, name);
  SetWithoutShell(nullptr, "eve");
  EQUAL(shells(), "ann=/bin/sh bob=/sbin/nologin svc= zoe=/bin/zsh eve=/sbin/nologin\n");
}

TEST("who was stored without the path of a home has one") {
  PutMachine({"ann", "bob"});
  PutHomes();
  Shell("sed -i 's/^ann:.*/ann:x:1026:100:::/' /etc/passwd");  // as older versions did
  SetWithoutShell(nullptr, "eve");
  EQUAL(Shell("grep ^eve /etc/passwd | cut -d: -f6"), "/var/services/homes/eve\n");
  // Only eve was stored anew. Ann's entry still has an empty home, so her path has to be made from
  // her name.
  for (const char *name : {"ann", "eve"}) {
    char path[64];
    EQUAL(TEBOServiceHomePathGet(name, path, sizeof path), 0);
    EQUAL(path, std::string("/var/services/homes/") + name);
  }
}

TEST("who changes a user that was read before keeps the password that was set meanwhile") {
  PutChangedAdministrators();
  TEBOUSER *user = nullptr;
  // The record is read before chpasswd runs, so storing it must not bring the old hash back.
  EQUAL(TEBOUserGet("Ann", &user), 0);
  Shell("echo 'Ann:Secret.2' | chpasswd");
  const std::string hash = "grep ^Ann /etc/shadow | cut -d: -f2", now = Shell(hash);
  PTLIBCMRESULT results = TLIBCMResultAlloc();
  EQUAL(TEBOUserSetOne("Ann", user, &results), 0);
  EQUAL(Shell(hash), now);
  TLIBCMResultFree(results);
  TEBOUserFree(user);
}

TEST("system accounts are known by their uids") {
  // Both sides of each border are tried: 1025 is reserved and 1026 isn't, and 50000 is reserved
  // between ordinary numbers.
  for (const uint32_t uid : {0, 1024, 1025, 50000}) EQUAL(TEBOUserIsReservedLocalUid(uid), 1);
  for (const uint32_t uid : {1026, 20000, 50001}) EQUAL(TEBOUserIsReservedLocalUid(uid), 0);
}
