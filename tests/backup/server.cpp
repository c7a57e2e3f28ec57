/*
 * Accounts of the rsync server are added, renamed and removed, and the result is checked twice: by
 * the text of the configuration and the secrets file, and by logging in to a running daemon. An
 * account needs both its name in a list of "auth users" and a line in the secrets file, so the two
 * files have to change together. The last case interrupts the writes between and within them.
 */
#include <tebosdk/backup.h>

#include "tests/faults.h"
#include "tests/service/services.h"

namespace {

std::string Files() { return Text("/etc/rsyncd.conf") + Text("/etc/rsyncd.secrets"); }

// Whether an account gets into the module "data", and out again with a file.
bool GetsIn(const std::string &user, const std::string &password) {
  // rsync refuses a password file that others may read, hence the chmod. The final "true" lets the
  // command end well also when the login fails, so that a refusal shows as a missing "yes".
  return Shell("printf '%s' '" + password + "' > /tmp/p; chmod 600 /tmp/p; rsync --password-file=/tmp/p rsync://" +
               user + "@127.0.0.1/data/file /tmp/got > /dev/null 2>&1 && echo yes; true") == "yes\n";
}

}  // namespace

TEST("an account of the backup server gets in with its password, and nobody else does") {
  Put("/etc/rsyncd.conf",
      "pid file = /run/rsyncd.pid\nlog file = /run/rsyncd.log\n[data]\n\tpath = /tmp/data\n\tuse chroot = no\n");
  Put("/tmp/data/file", "x");
  // The daemon needs a moment to start: it is asked up to 50 times, 0.1 s apart, before the
  // command gives up with 1.
  Shell(
      "rsync --daemon --config=/etc/rsyncd.conf; for i in $(seq 50); do rsync rsync://127.0.0.1/ && exit; sleep 0.1; "
      "done; exit 1");
  // The name admin is stored as root. The two new settings go in front of the first module, where
  // they hold for all modules.
  EQUAL(TEBONetBackupSetServerPasswd(nullptr, "admin", "old|secret", NETBACKUP_ADD), 0);
  EQUAL(
      Files(),
      "pid file = /run/rsyncd.pid\nlog file = /run/rsyncd.log\nauth users = root\nsecrets file = /etc/rsyncd.secrets\n"
      "[data]\n\tpath = /tmp/data\n\tuse chroot = no\nroot:old|secret\n");
  CHECK(GetsIn("root", "old|secret"));
  EQUAL(TEBONetBackupSetServerPasswd(nullptr, "admin", "secret", NETBACKUP_ADD), 0);
  CHECK(GetsIn("root", "secret") && !GetsIn("root", "old|secret"));
  // "admin" finds the account root, which is renamed, so root can't get in any more.
  EQUAL(TEBONetBackupSetServerPasswd("admin", "rsync", "new", NETBACKUP_CHANGE), 0);
  CHECK(GetsIn("rsync", "new") && !GetsIn("root", "secret"));
  EQUAL(TEBONetBackupSetServerPasswd("rsync", "rsync", "newer", NETBACKUP_CHANGE), 0);
  CHECK(GetsIn("rsync", "newer") && !GetsIn("rsync", "new"));
  char password[8];
  EQUAL(TEBONetBackupGetServerPasswd("rsync", password, sizeof password), 0);
  EQUAL(password, "newer");
  EQUAL(TEBONetBackupGetServerPasswd("admin", password, sizeof password), -1);
  // The server reads so much of a line, and takes the rest for the next one.
  const std::string longest(1022 - strlen("rsync:"), 'x');
  // The second one would bring a line of its own for root. The third is 6 + 1016 = 1022 characters
  // long before its "root:y", which the server would then read as a separate line.
  for (const std::string &bad : {std::string(), std::string("x\nroot:y"), longest + "root:y"})
    EQUAL(TEBONetBackupSetServerPasswd("rsync", "rsync", bad.c_str(), NETBACKUP_CHANGE), -1);
  CHECK(GetsIn("rsync", "newer"));
  EQUAL(TEBONetBackupSetServerPasswd("rsync", "rsync", longest.c_str(), NETBACKUP_CHANGE), 0);
  EQUAL(TEBONetBackupSetServerPasswd("rsync", nullptr, nullptr, NETBACKUP_REMOVE), 0);
  // A module without "auth users" is open to anybody in rsync. Removing the last account must
  // therefore not leave it without a list, which the login with an empty name tries.
  CHECK(!GetsIn("rsync", "newer") && !GetsIn("", ""));
  EQUAL(TEBONetBackupSetServerPasswd(nullptr, "root", "again", NETBACKUP_ADD), 0);
  CHECK(GetsIn("root", "again"));
  // Neither two names in one nor a pattern lets others in.
  EQUAL(NetBackupSetRsyncdSecrets(nullptr, "ann", "2"), 0);
  // At this point ann has a password but is in no list. Each of these names would change what the
  // list means: a space parts two names, "*" is a pattern, "@" names a group and a backslash
  // continues the line.
  for (const char *bad : {"ann b", "*", "@users", "a\\"})
    EQUAL(TEBONetBackupSetServerPasswd(nullptr, bad, "1", NETBACKUP_ADD), -1);
  CHECK(GetsIn("root", "again") && !GetsIn("ann", "2"));
  Shell("sed -i s/^root/#root/ /etc/rsyncd.secrets");  // his account has ended
  CHECK(!GetsIn("root", "again") && !GetsIn("#root", "again"));
  EQUAL(TEBONetBackupGetServerPasswd("root", password, sizeof password), -1);
  Shell("kill $(cat /run/rsyncd.pid)");
}

TEST("the backup server is switched on and off, and a password never switches it on") {
  PutInit();
  PutService("rsyncd");
  Put("/etc/teboinfo.conf", "use_rsyncd_conf=\"yes\"\n");
  Put("/etc/rsyncd.conf", "");
  // Each state is asked for twice; the second time the service must not be touched.
  for (const auto &[on, done] :
       {std::pair(1, "+rsyncd "), std::pair(1, ""), std::pair(0, "-rsyncd "), std::pair(0, "")}) {
    EQUAL(TEBONetBkpEnable(on), 0);
    EQUAL(Done(), done);
    EQUAL(TEBONetBkpIsEnabled(), on);
  }
  EQUAL(TEBONetBackupSetServerPasswd(nullptr, "ann", "1", NETBACKUP_ADD), 0);
  EQUAL(Done(), "");
  // The three names add up to 3, one for each yes. That ann has just been given a password doesn't
  // make her one of them.
  EQUAL(TEBONetBkpIsAuthUser("Admin") + TEBONetBkpIsAuthUser("root") + TEBONetBkpIsAuthUser("rsync"), 3);
  EQUAL(TEBONetBkpIsAuthUser("ann"), 0);
}

TEST("accounts of the backup server are told apart, in every list of the configuration") {
  Put("/etc/rsyncd.conf",
      "[a]\nauth users = bob, bobby\n[b]\n  auth users = BOB\nsecrets file = /etc/rsyncd.secrets\n");
  Put("/etc/rsyncd.secrets", "bobby:1\nbob:2\n# note\nbob:3\n");
  // Whole names are compared, without regard to case: bobby stays, BOB goes. Both lines of bob
  // leave the secrets file and the note remains. A list that loses its last name becomes "*:deny"
  // and is not left empty.
  EQUAL(TEBONetBackupSetServerPasswd("bob", nullptr, nullptr, NETBACKUP_REMOVE), 0);
  EQUAL(Files(),
        "[a]\nauth users = bobby\n[b]\n  auth users = *:deny\nsecrets file = /etc/rsyncd.secrets\nbobby:1\n# note\n");
  EQUAL(TEBONetBackupSetServerPasswd(nullptr, "eve", "4", NETBACKUP_ADD), 0);
  EQUAL(Text("/etc/rsyncd.conf"),
        "[a]\nauth users = bobby,eve\n[b]\n  auth users = *:deny\nsecrets file = /etc/rsyncd.secrets\n");
  // Lists that somebody wrote by hand.
  Put("/etc/rsyncd.conf", "# \\\nAuth Users= bob:ro \\\n  @staff, \\ \n tom\n[a]\nauth users = , tom, ann b, bob\n");
  // The comment's backslash doesn't draw in the next line, while those of the list do. "bob:ro"
  // keeps its option under the new name. The leading comma stays, since it lets a name such as
  // "ann b" contain a space.
  EQUAL(TEBONetBackupSetServerPasswd("bob", "bobby", "5", NETBACKUP_CHANGE), 0);
  EQUAL(Text("/etc/rsyncd.conf"),
        "# \\\nAuth Users= bobby:ro,@staff,tom\nsecrets file = /etc/rsyncd.secrets\n[a]\nauth users = , tom,ann "
        "b,bobby\n");
  Shell("rm /etc/rsyncd.secrets");
  EQUAL(TEBONetBackupSetServerPasswd("bobby", nullptr, nullptr, NETBACKUP_REMOVE), -1);
  // With the secrets file gone, this makes a new one, which must have mode 600. A new name
  // replaces the old one's line.
  EQUAL(NetBackupSetRsyncdSecrets(nullptr, "ann", "1"), 0);
  EQUAL(NetBackupSetRsyncdSecrets("ann", "eve", "2"), 0);
  EQUAL(Text("/etc/rsyncd.secrets") + Shell("stat -c %a /etc/rsyncd.secrets"), "eve:2\n600\n");
  EQUAL(NetBackupSetRsyncdSecrets(nullptr, "admin", "3"), 0);
  EQUAL(Text("/etc/rsyncd.secrets"), "eve:2\nroot:3\n");
  EQUAL(NetBackupDelSecret("admin"), 0);
  EQUAL(Text("/etc/rsyncd.secrets"), "eve:2\n");
}

TEST("a change of a backup account is whole, whatever interrupts") {
  const auto start = [] {
    Put("/etc/rsyncd.conf", "auth users = ann\nsecrets file = /etc/rsyncd.secrets\n");
    Put("/etc/rsyncd.secrets", "ann:1\n");
  };
  start();
  const std::string old = Files(), changed = "auth users = eve\nsecrets file = /etc/rsyncd.secrets\neve:2\n";
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, [] { return TEBONetBackupSetServerPasswd("ann", "eve", "2", NETBACKUP_CHANGE) == 0; },
        [&](bool ended, bool worked) {
          // A killed process may have changed one file and not the other. The files are judged
          // after the next call has run, which here removes an account that doesn't exist and so
          // asks for no change itself.
          if (!ended) EQUAL(TEBONetBackupSetServerPasswd("x", nullptr, nullptr, NETBACKUP_REMOVE), 0);  // the next one
          const std::string now = Files();
          // The old state is accepted only if the call didn't claim success.
          CHECK(now == changed || (now == old && !worked));
          start();
        });
}
