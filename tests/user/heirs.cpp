/*
 * Checks that homes, preferences, application rights and share lists follow a user through renames
 * and new numbers, and that a successor to his name or number inherits none of them. PutBob sets
 * up the state, Set and Delete change it, and Belongings tells what a name has afterwards. What
 * can't be done at once is noted in /etc/.tebouser.chores and completed later, so many tests make
 * a harmless change of eve before they look. The changes are also killed at various writes, and
 * the checks then accept the old or the new state but no mixture.
 */
#include <tebosdk/apppriv.h>
#include <tebosdk/group.h>

#include "base/deadline.h"
#include "common/accounts/homes.h"
#include "tests/emulated.h"
#include "tests/faults.h"
#include "tests/user/accounts.h"

namespace {

bool Exists(const char *name) {
  TEBOUSER *user = nullptr;
  const bool found = TEBOUserGetLocal(name, &user) == 0;
  TEBOUserFree(user);
  return found;
}

// Bob has a letter, preferences, and may use FTP.
void PutBob() {
  // PutBob runs again between rounds, so traces of the last one, such as noted chores and caches,
  // have to go before the accounts are written.
  Shell(
      "rm -rf /volume1/homes /usr/tebo/etc/preference /usr/tebo/etc/teboshare.db /etc/teboappprivilege.db "
      "/etc/.tebouser* /tmp/.db*");
  // In this order ann gets 1026, bob 1027 and eve 1028, numbers the tests below rely on.
  PutMachine({"ann", "bob", "eve"});
  PutHomes();
  Put("/volume1/homes/bob/letter", "dear diary\n");
  Put("/usr/tebo/etc/preference/bob/mail", "token\n");
  EQUAL(TLIBAppPrivUserAddOne("bob", "TEBO.FTP"), 0);
}

// What a user of a name has of that.
std::string Belongings(const std::string &name) {
  // The result is a list in fixed order, such as "letter preferences FTP", and "" for who has
  // nothing. Without the right it ends in a space.
  const auto has = [](const std::string &path) { return access(path.c_str(), F_OK) == 0; };
  return std::string(has("/volume1/homes/" + name + "/letter") ? "letter " : "") +
         (has("/usr/tebo/etc/preference/" + name + "/mail") ? "preferences " : "") +
         (TLIBUserPrivilegeHas(name.c_str(), "TEBO.FTP") ? "FTP" : "");
}

}  // namespace

// Their disk is being checked, or their share is locked.
TEST("while the homes are away, nobody is renamed, and who is deleted leaves no files to the next one of his name") {
  // The second round also switches the homes off and points their link nowhere, yet the files left
  // on the volume must be treated alike.
  for (const bool areOn : {true, false}) {
    PutBob();
    if (!areOn) Shell("echo 'userHomeEnable=\"no\"' > /etc/teboinfo.conf; ln -sfn /none /var/services/homes");
    Shell("mv /volume1/homes /volume1/away");
    EQUAL(Set({{"bob", "rob"}}), "-1 8300");
    EQUAL(Delete({"bob"}), "0 0000");
    // The name stays blocked as long as the old letter can't be reached, or the new bob would find
    // it when the homes return.
    EQUAL(Set({{nullptr, "bob"}}), "-1 1C00");
    Shell("mv /volume1/away /volume1/homes");
    EQUAL(Set({{nullptr, "bob"}}), "0 0000");
    EQUAL(Belongings("bob"), "");
    const auto isLeft = [] { return Shell("find /volume1 -name letter | wc -l") != "0\n"; };
    // The old files may be removed after the call has returned, so the test polls until no letter
    // is left on the volume.
    for (Deadline end(60); isLeft();) CHECK(end.Sleep());
  }
}

TEST("who is deleted while the homes move leaves nothing where they go") {
  PutBob();
  const pid_t mover = fork();
  if (mover == 0) {
    // The child holds the lock until /run/moved appears, and reports through /run/moving that it
    // has it. The parent must wait for that, or its changes could come before the lock.
    const HomesLock lock(5);
    Put("/run/moving", "");
    while (access("/run/moved", F_OK) != 0) usleep(10000);
    _exit(0);
  }
  while (access("/run/moving", F_OK) != 0) usleep(10000);
  EQUAL(Set({{"bob", "rob"}}), "-1 8300");
  EQUAL(Delete({"bob"}), "0 0000");
  EQUAL(Text("/volume1/homes/bob/letter"), "dear diary\n");
  // Has to run in the background, since the next call blocks until the child lets go of the lock.
  Shell("(sleep 0.2; touch /run/moved) > /dev/null 2>&1 &");
  EQUAL(Set({{nullptr, "bob"}}), "0 0000");  // waits for that
  waitpid(mover, nullptr, 0);
  EQUAL(Belongings("bob"), "");
  CHECK(access("/etc/.tebouser.chores", F_OK) != 0);

  // The mover was killed: nobody knows where they are until that is put in order.
  PutBob();
  Put(kHomesMove, "homes\n/volume2");
  EQUAL(Delete({"bob"}), "0 0000");
  EQUAL(Text("/volume1/homes/bob/letter"), "dear diary\n");
  EQUAL(Set({{nullptr, "bob"}}), "0 0000");
  EQUAL(Belongings("bob"), "");
}

TEST("a home that can't be moved now follows its user through all names, and is nobody else's") {
  PutBob();
  // A folder mounted onto itself is a mount point, which the kernel refuses to rename, so the home
  // has to stay where it is.
  Shell("mount --bind /volume1/homes/bob /volume1/homes/bob");
  // Both users are changed, as their codes 0000 say; the -1 reports that the home hasn't followed
  // yet.
  EQUAL(Set({{"bob", "rob"}, {nullptr, "bob"}}), "-1 0000 0000");
  EQUAL(Set({{"rob", "bert"}}), "-1 0000");
  // The name rob was free again after the second rename, but is refused until the waiting home has
  // been dealt with.
  EQUAL(Set({{nullptr, "rob"}}), "-1 1C00");
  EQUAL(Set({{nullptr, "kim"}}), "-1 0000");
  EQUAL(Shell("stat -c %U /volume1/homes/bob /volume1/homes/kim"), "root\nkim\n");  // others needn't wait
  Shell("umount /volume1/homes/bob");
  EQUAL(Set({{nullptr, "rob"}}), "0 0000");
  // The three results are joined, so the expected text leaves room for a single set of belongings.
  EQUAL(Belongings("bert") + Belongings("bob") + Belongings("rob"), "letter preferences FTP");
  EQUAL(Shell("stat -c %U /volume1/homes/bob"), "bob\n");
}

// The next change by anybody completes what was interrupted.
TEST("a renamed user has what was his, and a new one a home, whatever interrupts") {
  PutBob();
  SpoilEachWrite(
      kKilled,
      [] {
        return Set({{"bob", "rob"}, {nullptr, "new"}}) == "0 0000 0000";
      },
      [](bool, bool) {
        // This change of eve alters nothing of hers, but it is the next call, which must complete
        // the interrupted one. Afterwards the existence of rob tells which of the two outcomes to
        // expect.
        EQUAL(Set({{"eve", "eve"}}), "0 0000");
        EQUAL(Belongings(Exists("rob") ? "rob" : "bob"), "letter preferences FTP");
        EQUAL(access("/volume1/homes/new", F_OK) == 0, Exists("new"));
        PutBob();
      },
      23);
}

TEST("who takes the name and number of another in the same batch has nothing of his, whatever interrupts") {
  constexpr char kMap[] = "/usr/tebo/etc/share_right.map";
  constexpr char kLists[] = "[disk|1]\n\twrite list=nobody,%s,nobody\n\tread list=nobody,%s,nobody\n";
  // Bob and bob name different folders, while account lookups ignore case, so both spellings are
  // tried.
  for (const std::string heir : {"Bob", "bob"}) {
    const auto put = [&] {
      PutBob();
      EQUAL(TLIBAppPrivUserAddOne("ann", "TEBO.FTP"), 0);
      Put("/volume1/homes/ann/photo", "");
      Put("/usr/tebo/etc/preference/ann/theme", "");
      Put(kMap, Format(kLists, "bob", "ann"));
    };
    const auto work = [&] {
      // The order matters: bob first gives up his name and 1027 for rob and 1050, then ann takes
      // both over.
      return Set({{"bob", "rob", "x", -1, 1050}, {"ann", heir.c_str(), "x", -1, 1027}}) == "0 0000 0000";
    };
    const auto check = [&](bool, bool) {
      EQUAL(Set({{"eve", "eve"}}), "0 0000");
      const bool isRenamed = Exists("rob");
      const std::string bob = isRenamed ? "rob" : "bob", ann = isRenamed ? heir : "ann";
      // Ann had the FTP right herself, so it must remain, while the letter and the preferences may
      // appear with the former bob alone.
      EQUAL(Belongings(bob) + ", " + Belongings(ann), "letter preferences FTP, FTP");
      EQUAL(Text(kMap), Format(kLists, bob.c_str(), ann.c_str()));
      // Lists the files of both folders by name; ann's own photo and theme must be there, without
      // bob's letter and mail. The doubled percent sign comes out of Format as one.
      EQUAL(Shell(Format("cd /; find volume1/homes/%s usr/tebo/etc/preference/%s -type f -printf '%%f '", ann.c_str(),
                         ann.c_str())),
            "photo theme ");
      put();
    };
    put();
#ifdef __x86_64__
    // Kills the work once ann's preferences have arrived under the new name, when other chores may
    // still be open.
    KillWhen([&] { return access(("/usr/tebo/etc/preference/" + heir + "/theme").c_str(), F_OK) == 0; }, work);
    for (Deadline end(60); access("/etc/.tebouser.chores", F_OK) == 0;) CHECK(end.Sleep());  // without another caller
    CHECK(Exists("rob"));
    check(false, false);
#endif
    if (heir == "bob") SpoilEachWrite(kKilled, work, check, 61);
  }
}

TEST("users who change names with each other in one batch keep what is theirs") {
  PutBob();
  Put("/volume1/homes/eve/photo", "");
  // Ann and bob swap names by way of "other", so bob's things end up with ann. Kim is created and
  // renamed within the same batch, which leaves just a home for tim.
  EQUAL(Set({{"ann", "other"}, {"bob", "ann"}, {"other", "bob"}, {nullptr, "kim"}, {"kim", "tim"}}),
        "0 0000 0000 0000 0000 0000");
  EQUAL(Set({{nullptr, "new"}, {"eve", "ida"}, {"new", "eve"}}), "0 0000 0000 0000");
  EQUAL(Shell("cd /volume1/homes; stat -c %U *im eve; ls ida"), "tim\neve\nphoto\n");
  EQUAL(Belongings("ann") + Belongings("bob"), "letter preferences FTP");
  TEBOSHARE *photos = nullptr;
  EQUAL(TEBOShareGet("photos", &photos), 0);
  EQUAL(photos->szReadWrite, "bob,@staff,ann");
  EQUAL(photos->szDeny, "ann");
  TEBOShareFree(photos);
}

TEST("homes that follow their users have done so when the power fails") {
  if (IsEmulated()) TestSkipped("the emulator can't read the folders of every file system");
  // An ext4 image serves as the volume, so that its content can be copied later as a power cut
  // would leave it.
  Shell("mkdir /volume1; truncate -s 32M /tmp/disk; mkfs.ext4 -q /tmp/disk; mount -o loop /tmp/disk /volume1");
  PutBob();
  Put("/volume1/homes/eve/letter", "");
  // Puts the starting state on the disk first; otherwise its absence from the copy would prove
  // nothing.
  Shell("sync -f /volume1");
  // Two results are joined without a space: "0 0000" and "0 0000" give "0 00000 0000".
  EQUAL(Set({{"bob", "rob"}}) + Delete({"eve"}), "0 00000 0000");
  CHECK(access("/etc/.tebouser.chores", F_OK) != 0);
  // The copy is taken while the volume is still mounted, so whatever is still in memory alone is
  // lost to it.
  Shell("cp /tmp/disk /tmp/cut; mkdir /tmp/after; mount -o loop /tmp/cut /tmp/after");
  EQUAL(Shell("ls /tmp/after/homes"), "rob\n");
  Shell("umount /tmp/after /volume1");
}

TEST("a deleted user leaves nothing to the next one of his name and number, whatever interrupts") {
  PutBob();
  SpoilEachWrite(
      kKilled, [] { return Delete({"bob"}) == "0 0000"; },
      [](bool, bool) {
        EQUAL(Set({{"eve", "eve"}}), "0 0000");
        // If the kill came before the deletion took effect, bob still exists and there is no
        // successor to check.
        if (!Exists("bob")) {
          EQUAL(Set({{nullptr, "bob", "other", -1, 1027}}), "0 0000");
          EQUAL(Belongings("bob"), "");
        }
        PutBob();
      },
      29);
}

TEST("who gets another number keeps his applications and his home, and leaves none to the next one of the old number") {
  // Tries to read the letter under the old number 1027 and the new 1050, and returns the numbers
  // that can.
  const auto readers = [] {
    std::string uids;
    for (const int uid : {1027, 1050})
      uids +=
          Shell(Format("setpriv --reuid %d --regid 100 --clear-groups cat /volume1/homes/bob/letter > /dev/null 2>&1 "
                       "&& echo %d || true",
                       uid, uid));
    return uids;
  };
  const auto put = [] {
    PutBob();
    // The letter is readable for its owner alone, and 711 on the parent lets others pass through,
    // so readers depends on the owner of bob's own folder and file.
    Shell(
        "rm -rf /volume2; mkdir /volume2; chmod 711 /volume1/homes; cd /volume1/homes/bob; chown 1027 . letter; "
        "chmod 700 .; chmod 600 letter");
  };
  const std::vector<Change> swap = {{"bob", "bob", "x", -1, 1050}, {nullptr, "new", "x", -1, 1027}};
  constexpr char kLink[] = "mv /volume1/homes/bob /volume2; ln -s /volume2/bob /volume1/homes/bob";  // root's
  // The home lies in its usual place in the first round and behind a link to /volume2 in the
  // second; the new number must reach the files in both.
  for (const char *place : {"", kLink}) {
    put();
    Shell(place);
    EQUAL(Set(swap), "0 0000 0000");
    EQUAL(Belongings("bob") + Belongings("new"), "letter preferences FTP");
    EQUAL(readers(), "1050\n");
  }
  // Nobody can give them to him while their disk is away.
  for (const std::string away : {"/volume1/homes", "/volume2"}) {
    put();
    if (away == "/volume2") Shell(kLink);
    Shell("mv " + away + " /away");
    // Bob gets 1050, but 1027 is refused to ann and to the new user, because the unreachable files
    // still belong to that number.
    EQUAL(Set({swap[0], {"ann", "ann", "x", -1, 1027}, swap[1]}), "-1 0000 1C00 1C00");
    EQUAL(Set({{"eve", "eve", "x", -1, 1027}}), "-1 1C00");
    Shell("mv /away " + away);
    // Repeats a harmless change in each turn, so that there is a caller to complete the chores now
    // that the disk is back.
    for (Deadline end(60); access("/etc/.tebouser.chores", F_OK) == 0; Set({{"eve", "eve"}})) CHECK(end.Sleep());
    EQUAL(readers(), "1050\n");
    EQUAL(Set({{nullptr, "new", "x", -1, 1027}}), "0 0000");
  }
}

TEST("who gets the number of an administrator by number is none, and who leaves it stays one") {
  PutBob();
  constexpr char kLists[] =
      R"({"local_uid":[%s],"local_gid":[%s],"directory_uid":[1027,1028],"directory_gid":[65537]})";
  const std::string files[] = {"/usr/tebo/etc/extra-admin-KRL", "/usr/tebo/etc/extra-admin-other"};
  for (const std::string &file : files) Put(file, Format(kLists, "1028,1026,1027", "65537,65550"));
  EQUAL(Set({{"bob", "bob", "x", -1, 1050}}), "0 0000");
  EQUAL(Delete({"eve"}), "0 0000");
  const char *const none[] = {nullptr}, *const staff[] = {"staff"};
  TEBOGROUP *group = nullptr;
  EQUAL(TEBOGroupAlloc(&group, "staff", 65560, none), 0);
  EQUAL(TEBOGroupSet("staff", group), 0);
  TEBOGroupFree(group);
  // Bob's 1027 became 1050 and eve's 1028 is gone, so 1028,1026,1027 turns into 1026,1050. Staff's
  // 65537 became 65560. The same numbers in the directory lists belong to other accounts and stay.
  for (const std::string &file : files) EQUAL(Text(file), Format(kLists, "1026,1050", "65560,65550"));
  EQUAL(TEBOGroupDelete(staff, 1), 0);
  for (const std::string &file : files) EQUAL(Text(file), Format(kLists, "1026,1050", "65550"));
}

TEST("nobody gets the number of a deleted user while rights still go by it") {
  PutBob();
  // A folder with content in place of the database makes the removal of bob's rights fail.
  Shell("rm /etc/teboappprivilege.db; mkdir -p /etc/teboappprivilege.db/unreadable");
  EQUAL(Delete({"bob"}), "-1 0000");
  Shell("sed -i '1i #$_@UID__INDEX@_$1026$' /etc/tebouser.conf");  // it would be the next one
  EQUAL(Set({{"ann", "ann", "x", -1, 1027}, {nullptr, "new"}}), "-1 1C00 0000");
  // The search would begin at 1027, which is still blocked; 1028 is eve's, so 1029 is the first
  // one left.
  EQUAL(Shell("id -u new"), "1029\n");
}

TEST("what only a newer library knows how to do stays noted, and the caller hears of it") {
  PutBob();
  constexpr char kNewer[] = "cloud\teve\t\t1028\n";
  Put("/etc/.tebouser.chores", std::string(kNewer) + "rights\tbob\t\t1027\n");
  EQUAL(Set({{"ann", "eva"}}), "-1 0000");
  // The line with the unknown word remains byte for byte, and the -1 tells of it. The rights line
  // next to it was carried out, which is why bob lacks FTP below.
  EQUAL(Text("/etc/.tebouser.chores"), kNewer);
  EQUAL(Belongings("bob"), "letter preferences ");
}

TEST("a change that the end of the machine cut off doesn't undo what another program has written since") {
  PutMachine({"ann"});
  // The string is split before the 1, because a zero escape followed directly by that digit would
  // be read as one octal escape. The zero bytes separate the fields.
  constexpr char kJournal[] =
      "file\0/etc/passwd\0"
      "1.000000001/1\0/etc/.passwd.new\0/etc/.passwd.old";
  // This version has no ann, so her lookup below fails if it is put in place of the current
  // passwd.
  Put("/etc/.passwd.new", "root:x:0:0::/root:/bin/sh\n");
  Put("/etc/.tebouser.journal", {kJournal, sizeof kJournal});
  CHECK(Exists("ann"));
  EQUAL(Shell("ls /etc/.tebouser.journal* /etc/.passwd.* 2> /dev/null || true"), "");
}

// It has the files as soon as the killed one has lost them.
TEST("what another program changes after a killed change stays, and so does the change") {
  const auto put = [] {
    PutBob();
    Put("/etc/group", "users:x:100:\nadministrators:x:101:admin,bob\nstaff:x:65537:bob\n");
  };
  const auto change = [] { return Set({{"eve", "eve"}}) + Set({{"bob", "rob"}}) == "0 00000 0000"; };
  const auto check = [&](bool, bool) {
    // Changes shadow and group after the kill, so completing the rename must merge with these
    // lines instead of putting prepared files over them.
    Shell("echo ann:secret | chpasswd; gpasswd -a eve staff > /dev/null");
    const std::string ann = Shell("grep ^ann: /etc/shadow");
    EQUAL(Set({{"eve", "eve"}}), "0 0000");
    EQUAL(Shell("grep ^ann: /etc/shadow; id -Gn eve"), ann + "users staff\n");
    const bool isRenamed = Exists("rob");
    // Whichever name lost must be gone from both files, while bob's three groups stay with the
    // name that won.
    EQUAL(Shell(Format("id -Gn %s; grep -c -w %s /etc/group /etc/shadow || true", isRenamed ? "rob" : "bob",
                       isRenamed ? "bob" : "rob")),
          "users administrators staff\n/etc/group:0\n/etc/shadow:0\n");
    put();
  };
  put();
#ifdef __x86_64__
  KillWhen([] { return Text("/etc/shadow").find("\nrob:") != std::string::npos; }, change);  // not yet in the others
  check(false, false);
#endif
  SpoilEachWrite(kKilled, change, check, 47);
}
