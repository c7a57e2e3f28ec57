/*
 * Drives the calls that insert, update and look up users through two cache databases, and checks
 * what then stands in the four account files. PutAccounts lays down a known state, and a change is
 * made in the caches first and carried into the files by a dump. The later tests kill or refuse
 * single writes, let another program write in between, and let eight processes compete, to show
 * that the files agree with each other afterwards.
 */
#include <crypt.h>
#include <tebosdk/user.h>

#include "base/replace.h"
#include "tests/faults.h"

namespace {

// Opens both databases together and closes them at the end of the scope, so a block around a
// Caches decides how long a caller keeps them. The members are initialised before the
// constructor's body, which can therefore check both pointers.
struct Caches {
  USER_DB *users = TEBOUserDbOpen();
  USER_SECRET_DB *secrets = TEBOUserSecretDbOpen();
  Caches() { CHECK(users && secrets); }
  ~Caches() {
    TEBOUserDbClose(users);
    TEBOUserSecretDbClose(secrets);
  }
};

// ann (1026) with the password "old", and what other programs leave in the account files.
void PutAccounts() {
  // The line without colons is no valid account and has to survive changes as it is. The shadow
  // limits 3:60:5:2 and the row of A in smbpasswd are markers by which the tests recognise kept
  // values.
  Put("/etc/passwd", "root:x:0:0:root:/root:/bin/sh\nann:x:1026:100:Ann:/home/ann:/bin/sh\nno colons\n");
  Put("/etc/shadow", "root:*:19000:0:99999:7:::\nann:$1$salt$hashhashhashhashhashhh:19000:3:60:5:2::\n");
  Put("/etc/tebouser.conf", "#$_@UID__INDEX@_$1029$\nann:0:note\n");
  Put("/usr/tebo/etc/private/smbpasswd",
      "# kept\nann:1026:" + std::string(32, 'X') + ":" + std::string(32, 'A') + ":[U          ]:LCT-00000001:\n");
  Shell("chmod 0600 /etc/shadow /usr/tebo/etc/private/smbpasswd");
}

// The caller owns the result and releases it with TEBOUserFree. The -1 is the expiry, which leaves
// that shadow field empty.
TEBOUSER *NewUser(const char *name, const char *password, uint32_t uid, const char *realName = "") {
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserAlloc(&user, name, password, uid, 100, realName, "/home/x", "/bin/sh", -1, 0, ""), 0);
  return user;
}

// The dump runs just after a successful insert, so a refused user reaches none of the files. The
// code of the first step that failed is returned.
int Insert(const char *name, const char *password, uint32_t uid, const char *realName = "") {
  const Caches caches;
  TEBOUSER *user = NewUser(name, password, uid, realName);
  int result = TEBOUserDbInsert(caches.users, caches.secrets, user);
  if (result == 0) result = TEBOUserDbDump(caches.users, caches.secrets);
  TEBOUserFree(user);
  return result;
}

// Comment lines of smbpasswd that hold nothing but spaces after the # are left out; "# kept" stays
// in.
std::string AllFiles() {
  return Shell("cat /etc/passwd /etc/shadow /etc/tebouser.conf; grep -v '^#  *$' /usr/tebo/etc/private/smbpasswd");
}

}  // namespace

TEST("a new user can log in, and every other line of the account files stays as it was") {
  PutAccounts();
  const std::string before = AllFiles();
  EQUAL(Insert("Bob Öl", "secret", 1031, "Bob: the second"), 0);
  // Ö takes two bytes in UTF-8, so the 20 bytes end with the B of the real name. The rest isn't
  // compared, because the colon in "Bob: the second" would begin a new field in passwd.
  EQUAL(Shell("getent passwd 'Bob Öl'").substr(0, 20), "Bob Öl:x:1031:100:B");
  EQUAL(Shell("grep -c '^Bob Öl:[$]6[$]' /etc/shadow"), "1\n");
  // The files come in the same order as in AllFiles, so removing bob's lines must give back the
  // earlier text byte for byte.
  EQUAL(Shell("cd /etc; grep -v ^Bob passwd; grep -v ^Bob shadow; grep -v ^Bob tebouser.conf; "
              "grep -v ^Bob /usr/tebo/etc/private/smbpasswd"),
        before);
  // Looks for temporary database files that group or others have some right to and that contain a
  // password hash. The "|| true" is there because grep fails when it finds nothing.
  EQUAL(Shell("grep -l '[$]6[$]' $(find /tmp -name '.db.user.*' -perm /077) || true"), "");

  const Caches caches;
  TEBOUSER *user = nullptr;
  EQUAL(TEBOUserDbGet(caches.users, "BOB ÖL", &user, 1), 0);
  EQUAL(user->szRealName, "Bob: the second");
  // With a stored hash as its salt, crypt reproduces that hash exactly when the password is the
  // right one.
  EQUAL(std::string(crypt("secret", user->szPasswd)), user->szPasswd);
  TEBOUserFree(user);
}

TEST("a change keeps the password when its hash comes back, and what other programs set") {
  PutAccounts();
  TEBOUSER *user = nullptr;
  // Without a password it sends the user as the last step left it, hash included. With one it
  // replaces the captured pointer by a new user, so the caller has to free the old one before and
  // the new one after.
  const auto change = [&](const char *password) {
    const Caches caches;
    if (password) user = NewUser("ann", password, 1026, "Ann B.");
    EQUAL(TEBOUserDbUpdate(caches.users, caches.secrets, "ANN", user), 0);
    EQUAL(TEBOUserDbDump(caches.users, caches.secrets), 0);
  };
  {
    const Caches caches;
    EQUAL(TEBOUserDbGet(caches.users, "ANN", &user, 1), 0);
    EQUAL(user->szMisc, "note");
  }
  user->expire = 30000;
  change(nullptr);
  TEBOUserFree(user);
  // The new expiry 30000 lands in the eighth field, while the day of the last change, 19000, stays
  // because the hash came back unchanged.
  EQUAL(Shell("grep ^ann /etc/shadow"), "ann:$1$salt$hashhashhashhashhashhh:19000:3:60:5:2:30000:\n");
  EQUAL(Shell("grep -c ':A*:.U  *.:LCT-00000001:' /usr/tebo/etc/private/smbpasswd"), "1\n");
  change("new");
  TEBOUserFree(user);
  EQUAL(Shell("grep -c '^ann:[$]6[$].*:3:60:5:2::$' /etc/shadow"), "1\n");
  // A new password must replace the row of A. grep -c prints 0 but also fails then, hence the "||
  // true".
  EQUAL(Shell("grep -c ':A*:' /usr/tebo/etc/private/smbpasswd || true"), "0\n");
  change("");  // nobody gets in without a password
  EQUAL(Shell("grep -o '.DU  *.' /usr/tebo/etc/private/smbpasswd"), "[DU         ]\n");
  user->fNoChangePasswd = 1;
  change(nullptr);
  // A minimum age of 100000 days above the maximum of 99999 is how shadow says that the user may
  // not change his password.
  EQUAL(Shell("grep ^ann /etc/shadow | cut -d: -f4-"), "100000:99999:5:2::\n");
  TEBOUserFree(user);
}

TEST("texts that would make another account are refused, and names that are taken") {
  PutAccounts();
  const std::string before = AllFiles();
  const struct {
    const char *name, *realName;
    // The newline in the first real name would start a second passwd line, toor with uid 0. ANN
    // collides with ann because names are compared without regard to case.
    int code;
  } cases[] = {{"bob", "x\ntoor::0:0::/root:/bin/sh", kErrBadParameter},
               {"ANN", "", kErrUserExists},
               {"a:b", "", kErrBadUserName},
               {"-a", "", kErrBadUserName},
               {"a  b", "", kErrBadUserName}};
  for (const auto &each : cases) {
    EQUAL(Insert(each.name, "pw", 1031, each.realName), -1);
    EQUAL(TLIBCErrGet(), each.code);
  }
  EQUAL(AllFiles(), before);
}

TEST("whatever interrupts a change of several users, all files have all of it or nothing") {
  PutAccounts();
  const char *const paths[] = {"/etc/passwd", "/etc/shadow", "/etc/tebouser.conf", "/usr/tebo/etc/private/smbpasswd"};
  std::string before[4];
  for (int i = 0; i < 4; i++) before[i] = Text(paths[i]);
  const auto work = [] {
    const Caches caches;
    TEBOUSER *ann = NewUser("anna", "new", 1026), *bob = NewUser("bob", "secret", 1031);
    return TEBOUserDbUpdate(caches.users, caches.secrets, "ANN", ann) == 0 &&
           TEBOUserDbInsert(caches.users, caches.secrets, bob) == 0 &&
           TEBOUserDbDump(caches.users, caches.secrets) == 0;
  };
  { const Caches built; }
  for (const Fault fault : {kKilled, kRefused}) {
    // After an interruption either outcome is accepted, but the caches and the four files must
    // agree on it. If the work came to its end, the outcome must also match the result it
    // returned.
    SpoilEachWrite(fault, work, [&](bool ended, bool done) {
      const Caches caches;  // of the next caller
      const bool changed = TEBOUserDbCheckExist(caches.users, "BOB", nullptr, 0);
      EQUAL(TEBOUserDbCheckExist(caches.users, "ANNA", nullptr, 0), changed);
      EQUAL(TEBOUserDbCheckExist(caches.users, "ANN", nullptr, 0), !changed);
      if (ended) EQUAL(changed, done);
      for (int i = 0; i < 4; i++) {
        // The newline in front lets a search for "\nbob:" match on the first line too; substr(1)
        // takes it off again for the comparison.
        const std::string text = '\n' + Text(paths[i]);
        for (const char *name : {"\nbob:", "\nanna:"}) EQUAL(text.find(name) != std::string::npos, changed);
        EQUAL(text.find("\nann:") != std::string::npos, !changed);
        if (!changed && i < 3) EQUAL(text.substr(1), before[i]);
        EQUAL(ReplaceFile(paths[i], before[i]), 0);
      }
      // Builds the caches anew from the restored files, so that the next round starts from the old
      // accounts.
      const Caches rebuilt;
    });
  }
}

#ifdef __x86_64__
TEST("a change that was killed half-way since another one began is completed before that is written") {
  PutAccounts();
  const Caches caches;
  // These caches were opened before the killed change began, so their owner has to notice that
  // change and complete it before writing bob. Otherwise ann would be renamed in shadow alone.
  KillWhen([] { return Text("/etc/shadow").find("\nanna:") != std::string::npos; },  // not yet in the others
           [] {
             const Caches own;
             TEBOUserDbUpdate(own.users, own.secrets, "ANN", NewUser("anna", "new", 1026));
             TEBOUserDbDump(own.users, own.secrets);
           });
  Shell("sed -i s/AAAAAAAA/BBBBBBBB/ /usr/tebo/etc/private/smbpasswd");  // another program
  TEBOUSER *bob = NewUser("bob", "secret", 1031);
  EQUAL(TEBOUserDbInsert(caches.users, caches.secrets, bob), 0);
  TEBOUserFree(bob);
  EQUAL(TEBOUserDbDump(caches.users, caches.secrets), 0);
  // Three files with the two names each give "anna bob" three times; -h leaves out the file names
  // and tr joins the lines.
  EQUAL(Shell("cd /etc; grep -ho -e ^ann[^:]* -e ^bob passwd shadow tebouser.conf | tr '\\n' ' '"),
        "anna bob anna bob anna bob ");
  EQUAL(Shell("grep -c BBBBBBBB /usr/tebo/etc/private/smbpasswd"), "1\n");
}
#endif

TEST("users that several processes create at once are all there, each with a uid of its own") {
  PutAccounts();
  for (int process = 0; process < 8; process++) {
    if (fork() != 0) continue;
    int made = 0;
    for (int i = 0; i < 10; i++) {
      // The lock spans the search for a free uid and the dump. Without it two processes could find
      // the same uid before either has written it.
      if (TLIBCFileLock(LOCK_USER | TLIBC_LOCK_EXCLUSIVE, 300) != 0) break;
      {
        const Caches caches;
        uint32_t uid;
        if (TEBOUserDbGetFreeUid(caches.users, &uid) != 0) break;
        // The length 13 is the 12 characters of the key and its terminating zero.
        TLIBCBdbSet(caches.users->uid, "#CURRENT_UID", 13, &uid, sizeof uid);
        TEBOUSER *user = NewUser(Format("user%d-%d", process, i).c_str(), "pw", uid);
        made += TEBOUserDbInsert(caches.users, caches.secrets, user) == 0 &&
                TEBOUserDbDump(caches.users, caches.secrets) == 0;
      }
      TLIBCFileUnlock(LOCK_USER);
    }
    // The exit status carries the count, at most 10, to the parent, which adds up 8 times 10 to
    // 80. _exit keeps the child from running the parent's remaining tests and exit handlers.
    _exit(made);
  }
  int made = 0;
  for (int status; wait(&status) > 0;) made += WEXITSTATUS(status);
  EQUAL(made, 80);
  EQUAL(Shell("grep -c ^user /etc/passwd; grep ^user /etc/passwd | cut -d: -f3 | sort -u | wc -l"), "80\n80\n");
}
