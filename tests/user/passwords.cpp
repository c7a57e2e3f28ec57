/*
 * Guards the stored passwords of the system and of Samba while accounts are made, renamed and
 * changed. A hash handed to Set means that the password stays, and any other text is a new
 * password. Several tests let a second process write to the same files at the same moment, as
 * chpasswd or Samba's programs would, and check that neither change is lost. Others damage the
 * caches of accounts or give them another owner and look users up again.
 */
#include <crypt.h>
#include <fcntl.h>
#include <sys/wait.h>
#include <tebosdk/encoding.h>

#include "tests/user/accounts.h"

namespace {

// The text ends with the newline of cut, so callers either add one to what they compare or take it
// off.
std::string StoredHash(const char *name) { return Shell(Format("grep '^%s:' /etc/shadow | cut -d: -f2", name)); }

constexpr char kSmbPasswords[] = "/usr/tebo/etc/private/smbpasswd";

// The fourth field of smbpasswd is the NT hash. Its newline is removed, unlike in StoredHash.
std::string SmbHash(const char *name) {
  return Shell(Format("grep '^%s:' %s | cut -d: -f4 | tr -d '\\n'", name, kSmbPasswords));
}

// Has the file locked, as Samba's programs do, until the caller waits for it; changes it and lets go.
template <class Work>
pid_t ChangeAsSamba(const Work &work) {
  // The pipe tells the caller that the lock is held: nothing is written, and the end of input is
  // the signal.
  int locked[2];
  CHECK(pipe(locked) == 0);
  const pid_t caller = getpid(), samba = fork();
  if (samba == 0) {
    const int file = open(kSmbPasswords, O_RDWR);
    // All other fields are zero, and a length of zero means up to the end of the file, however far
    // it grows.
    struct flock whole {};
    whole.l_type = F_WRLCK;
    CHECK(fcntl(file, F_SETLKW, &whole) == 0);
    close(locked[1]);
    while (Shell(Format("ls -l /proc/%d/fd | grep -c %s || true", caller, kSmbPasswords)) == "0\n") usleep(10000);
    // The loop above has seen the file among the caller's open descriptors, so the change falls
    // between the caller's opening of the file and its getting the lock.
    work(file);
    // Leaving with _exit gives up the lock and keeps the child from running the rest of the test.
    _exit(0);
  }
  // The caller's own writing end has to be closed first, or the read below would never see the end
  // of input.
  close(locked[1]);
  char none;
  CHECK(read(locked[0], &none, 1) == 0);
  close(locked[0]);
  return samba;
}

}  // namespace

TEST("a new user has his own password only, whatever an older one of the name has left") {
  PutMachine({"ann"});
  const std::string smb = "/usr/tebo/etc/private/smbpasswd", blank = ":[U          ]:LCT-00000001:\n";
  const std::string old = ":1050:" + std::string(32, 'X') + ":" + std::string(32, 'B') + blank;
  // Old lines stand before and after the valid ones, in both spellings, so removing just the first
  // match would leave one behind.
  Put(smb, "BOB" + old + Text(smb) + "bob" + old);
  Put("/etc/shadow", "bob:$6$left$behind:19000:0:99999:7:::\n" + Text("/etc/shadow"));
  Put("/etc/tebouser.conf", "bob:0:left\n" + Text("/etc/tebouser.conf"));
  Shell("chmod 0600 /etc/shadow " + smb);
  EQUAL(Set({{nullptr, "bob"}, {"ann", "anna"}}), "0 0000 0000");
  EQUAL(Shell("grep -i -c ^bob: /etc/shadow /etc/tebouser.conf " + smb),
        "/etc/shadow:1\n/etc/tebouser.conf:1\n" + smb + ":1\n");
  // grep reports failure when it finds nothing, which is the wanted outcome here.
  EQUAL(Shell("grep -c -e left -e BBBB /etc/shadow /etc/tebouser.conf " + smb + " || true"),
        "/etc/shadow:0\n/etc/tebouser.conf:0\n" + smb + ":0\n");
  EQUAL(Shell("grep -c ^anna: " + smb), "1\n");
}

TEST("a password that can't be read now is not changed to none") {
  PutMachine({"ann"});
  const std::string before = StoredHash("ann");
  // No such source for shadow exists, so the name service can't deliver any hash.
  Put("/etc/nsswitch.conf", "passwd: files\ngroup: files\nshadow: nobody_knows\n");
  // The hash differs from the stored one. It says only that the password is to stay, so the last
  // day changes and the old hash remains.
  EQUAL(
      Set({{"ann", "ann",
            "$6$salt$01234567890123456789012345678901234567890123456789012345678901234567890123456789012345", 30000}}),
      "0 0000");
  EQUAL(StoredHash("ann"), before);
  // Nor where something stands in the place of the cache of hashes.
  Shell("rm -f /tmp/.db.user.hash.9366 /tmp/.db.user.smb.9366; mkdir /tmp/.db.user.hash.9366");
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGet("ann", &user), 0);
  EQUAL(user->szPasswd + std::string("\n"), before);
  TEBOUserFree(user);
}

TEST("a password that is set while the account is changed stays") {
  PutMachine({"ann"});
  const pid_t other = fork();
  if (other == 0) {
    // Each round sets another last day, so there is something to write every time, always along
    // with an outdated hash.
    for (int i = 0; i < 40; i++)
      Set({{"ann", "ann",
            "$6$salt$01234567890123456789012345678901234567890123456789012345678901234567890123456789012345",
            30000 + i}});
    _exit(0);
  }
  int lost = 0;
  for (int i = 0; i < 8; i++) {
    const std::string password = "secret" + std::to_string(i);
    Shell("echo 'ann:" + password + "' | chpasswd");
    // The pause gives the other process time to write over the new password, if it can.
    usleep(20000);
    std::string hash = StoredHash("ann");
    hash.pop_back();
    // With a stored hash as its setting, crypt gives that very hash for the right password. Any
    // other result means that the password was lost.
    lost += std::string(crypt(password.c_str(), hash.c_str())) != hash;
  }
  waitpid(other, nullptr, 0);
  EQUAL(lost, 0);
}

TEST(
    "a password that Samba sets while the account is changed stays, and one is set in the file that Samba has made "
    "anew") {
  PutMachine({"ann", "bob"});
  const char *const kept =
      "$6$salt$01234567890123456789012345678901234567890123456789012345678901234567890123456789012345";
  EQUAL(Set({{"ann", "ann", kept, 30000}}), "0 0000");
  // Finds the line of ann first and then the first AAAA behind it, the beginning of her NT hash.
  const size_t hash = Text(kSmbPasswords).find("AAAA", Text(kSmbPasswords).find("\nann:"));
  pid_t samba = ChangeAsSamba([&](int file) { CHECK(pwrite(file, "BBBB", 4, static_cast<off_t>(hash)) == 4); });
  // ann is renamed while Samba holds the lock, so the file must be read after the lock is gained;
  // otherwise BBBB would be overwritten.
  EQUAL(Set({{"ann", "anna", kept, 30001}, {"bob", "bob", kept, 30001}}), "0 0000 0000");
  waitpid(samba, nullptr, 0);
  EQUAL(SmbHash("anna"), "BBBB" + std::string(28, 'A'));
  char lm[MAX_SMBPASSWD_LEN], nt[MAX_SMBPASSWD_LEN];
  EQUAL(TLIBUserSmbPasswdGet("anna", lm, sizeof lm, nt, sizeof nt), 0);
  EQUAL(nt, SmbHash("anna"));

  // mv puts another file under the name. A lock on the old one then protects nothing, so the file
  // has to be opened again, or the new password would go to a file that has no name any more.
  samba = ChangeAsSamba([](int) { Shell("cd /usr/tebo/etc/private; sed 1d smbpasswd > new; mv new smbpasswd"); });
  EQUAL(Set({{"bob", "bob", "new"}}), "0 0000");
  waitpid(samba, nullptr, 0);
  EQUAL(TLIBSmbNtEncrypt("new", nt, sizeof nt), 0);
  EQUAL(SmbHash("bob"), nt);
}

TEST("accounts that somebody else has put in the place of the caches count for nobody") {
  PutMachine({"ann"});
  // The lookup runs in a child because a process that gives up root for good can't return. Its
  // exit status is 1 when ann was found.
  const auto isFound = [] {
    const pid_t process = fork();
    if (process == 0) {
      TEBOUSER *user = nullptr;
      _exit(setresuid(65534, 65534, 65534) == 0 && TEBOUserGet("ann", &user) == 0);
    }
    int status = 0;
    waitpid(process, &status, 0);
    return WEXITSTATUS(status);
  };
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserGet("ann", &user), 0);
  TEBOUserFree(user);
  EQUAL(isFound(), 1);
  // The contents stay the same and only the owner changes, so a failed lookup shows that the owner
  // is checked.
  Shell("chown 65533 /tmp/.db.user.*");
  EQUAL(isFound(), 0);
}

KERNEL_TEST("a password that is set while the clock stands at the first day of all doesn't end at once") {
  PutMachine({"ann"});
  Shell("date -s '1970-01-01 23:00 UTC'");
  // At 23:00 on that day the count of days is still 0, and a 0 in this field of the shadow file
  // means that the password must be changed at the next login. So 1 is stored.
  EQUAL(Set({{"ann", "ann", "new"}, {nullptr, "bob", "new"}}), "0 0000 0000");
  EQUAL(Shell("grep -E 'ann|bob' /etc/shadow | cut -d: -f1,3"), "ann:1\nbob:1\n");
}

TEST("equal passwords have hashes of their own, and an ended account is shut out by Samba") {
  PutMachine({"ann", "bob"});
  // Day 20 after the start of 1970 is long past, which gives bob the D for disabled. Setting him
  // again without a last day takes it away.
  EQUAL(Set({{"ann", "ann", "same"}, {"bob", "bob", "same", 20}}), "0 0000 0000");
  CHECK(StoredHash("ann") != StoredHash("bob"));
  const std::string flags = Format("cut -d: -f1,5 %s | grep -e ann -e bob", kSmbPasswords);
  EQUAL(Shell(flags), "ann:[U          ]\nbob:[DU         ]\n");
  EQUAL(Set({{"bob", "bob", "same"}}), "0 0000");
  EQUAL(Shell(flags), "ann:[U          ]\nbob:[U          ]\n");
}

TEST("whom Samba's own programs have shut out stays out when something else changes, or his password") {
  constexpr char kStored[] = "$6$old$hash";
  // A new password removes N for no password and L for locked out, but keeps X for one that
  // doesn't expire, so NLUX becomes UX. D stays unless it came from an ended account, as in the
  // third case.
  const struct {
    const char *flags, *lastDay, *password, *wanted;
  } cases[] = {{"DU", "", kStored, "DU"},
               {"DU", "", "new", "DU"},
               {"DU", "20", kStored, "U"},  // he was shut out as his account had ended
               {"NLUX", "", kStored, "NLUX"},
               {"NLUX", "", "new", "UX"}};
  for (const auto &[flags, lastDay, password, wanted] : cases) {
    PutMachine({"ann"});
    // The flags are padded to the 11 characters that the field has between its brackets. The
    // second sed writes the last day into the shadow line.
    Shell(
        Format("sed -i 's/^\\(ann:.*\\):\\[.*\\]/\\1:[%-11s]/' %s; sed -i 's/^\\(ann:.*\\):::$/\\1::%s:/' /etc/shadow",
               flags, kSmbPasswords, lastDay));
    EQUAL(Set({{"ann", "ann", password}}), "0 0000");
    EQUAL(Shell(Format("grep ^ann: %s | cut -d: -f5", kSmbPasswords)), Format("[%-11s]\n", wanted));
  }
}

TEST("users are found also when a crash has cut the caches of accounts") {
  PutMachine({});
  std::string passwd = Text("/etc/passwd"), shadow = Text("/etc/shadow");
  // With 400 more users the caches outgrow the 12288 bytes to which they are cut below.
  for (int uid = 2000; uid < 2400; uid++) {
    passwd += Format("u%d:x:%d:100::/:/bin/sh\n", uid, uid);
    shadow += Format("u%d:*:19000:0:99999:7:::\n", uid);
  }
  Put("/etc/passwd", passwd);
  Put("/etc/shadow", shadow);
  TEBOUSER *user = nullptr;
  for (const char *name : {"u2399", "u2398"}) {
    EQUAL(TEBOUserGet(name, &user), 0);
    // Each round cuts the caches after a lookup, so the next lookup, for another name or after the
    // loop, meets damaged ones. The grep makes sure that a cache of names was among them.
    Shell("find /tmp -name '.db.user.*' -size +12k -exec truncate -s 12288 {} + -print | grep -q name");
  }
  EQUAL(TEBOUserGet("u2399", &user), 0);
  TEBOUserFree(user);
}
