/*
 * Moves the folder of a share between small disk images and checks by names, contents and rights
 * that nothing of it is lost. A test mounts its volumes, fills kOld with shell commands, and calls
 * ShareMove in one go or as SHARE_MOVE_COPY followed by SHARE_MOVE_PLACE. Changes are made between
 * those steps, from a progress callback, or by processes that run beside the move. Other tests
 * kill the move at a chosen moment and repeat it, and the repetition has to finish the work.
 * MakeShare and the list kFiles describe the same tree and must change together.
 */
#include <glob.h>
#include <tebosdk/copy.h>

#include "tests/copy/copy_test.h"
#include "tests/faults.h"
#include "tests/share/shares.h"

namespace {

// 40 MB are small enough for a test to fill: 30 MB of a share find no room beside 20 MB that are
// there already.
void MountVolumes() {
  MountNew("ext4", "/volumeUSB1/usbshare", "40M");
  MountNew("ext4", "/volumeUSB2/usbshare", "40M");
}

// A share with what copies leave out, and something else in its new place.
void MakeShare() {
  // The patterns also take away what an earlier move has left, such as web.* and @tmp, so this can
  // be called again on the same volumes. The icon lies beside the share and not in it, and has to
  // move nevertheless.
  Shell(
      "rm -rf /volumeUSB?/usbshare/web* /volumeUSB?/usbshare/@*; cd /volumeUSB1/usbshare && mkdir -p web/sub/@tmp "
      "@eaDir && "
      "echo page > web/index && echo mac > web/._index && echo more > web/sub/page && echo t > web/sub/@tmp/t && ln -s "
      "index web/link && echo icon > @eaDir/web@TeboResource && mkdir /volumeUSB2/usbshare/web && echo stale > "
      "/volumeUSB2/usbshare/web/stale");
}

// Sorted as Files prints them, with a space behind each name, so that lists can be joined and
// compared as one string.
constexpr char kFiles[] = "./._index ./index ./link ./sub/@tmp/t ./sub/page ", kStale[] = "./stale ";

// Links and pipes are listed as well, empty folders are not. A folder that is missing gives an
// empty string, the same as one without files.
std::string Files(const std::string &folder) {
  return Shell("cd " + folder + " 2> /dev/null && find . ! -type d | sort | tr '\\n' ' '; true");
}

}  // namespace

TEST("a share moves with all that it holds, in each way") {
  MountVolumes();
  // 0 stands for the move in two calls, first the copy and then the change of place.
  for (const int steps : {int{SHARE_MOVE_BOTH}, int{SHARE_MOVE_STRAIGHT}, 0}) {
    MakeShare();
    // This way fills up a folder that exists, so the stale file would stay and the list below
    // would not match.
    if (steps == SHARE_MOVE_STRAIGHT) Shell(std::string("rm -r ") + kNew);
    if (steps) {
      EQUAL(ShareMove(kOld, (std::string(kNew) + "/").c_str(), steps, nullptr), 0);
    } else {
      EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
      // After the copy alone the new place still shows what stood there, and the old one is
      // complete: the copy waits elsewhere on the new disk.
      EQUAL(Files(kNew) + Files(kOld), std::string(kStale) + kFiles);
      EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), 0);
    }
    EQUAL(Files(kNew) + "|" + Files(kOld), std::string(kFiles) + "|");
    // The icon has come along, and neither disk has anything left in its @tmp.
    EQUAL(Shell("cat /volumeUSB2/usbshare/@eaDir/web@TeboResource; find /volumeUSB?/usbshare/@tmp -mindepth 1"),
          "icon\n");
  }
  MakeShare();  // also where it fills up another folder
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_STRAIGHT, nullptr), 0);
  EQUAL(Files(kNew) + "|" + Files(kOld), "./._index ./index ./link ./stale ./sub/@tmp/t ./sub/page |");
  // What a link leads to stays as it is.
  Shell(Format("mkdir -m 750 /volumeUSB1/usbshare/real && ln -s real %s", kOld));
  // The old place is now a link to "real"; closing the old folder to users must not reach through
  // it and change the mode 750.
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_STRAIGHT, nullptr), 0);
  EQUAL(Shell("stat -c %a /volumeUSB1/usbshare/real"), "750\n");
}

TEST("a share that has moved stays in its new place, when the power fails or the old one was deleted half-way") {
  MountVolumes();
  MakeShare();
  // Files marked immutable can't be deleted, not even by root, so the removal of the old folder
  // stops half-way, after the new place is complete.
  Shell(std::string("chattr +i ") + kOld + "/index " + kOld + "/sub/page");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  // What could not be deleted lies under web.* and can be read by an ordinary user, so its owner
  // still gets at it.
  EQUAL(Shell("cd /volumeUSB1/usbshare/web.* && setpriv --reuid 1234 cat index sub/page"), "page\nmore\n");
  // The old name is gone, so there is nothing to move; this must not touch the new place either.
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), -1);
  EQUAL(Files(kNew), kFiles);
  // The image is copied while it is still mounted, which gives the state after a power cut.
  // Unmounting first would write out what the move had failed to sync, and hide the mistake.
  Shell("cp /volumeUSB2/usbshare.img /tmp/disk && mkdir /tmp/after && mount -o loop /tmp/disk /tmp/after");
  EQUAL(Files("/tmp/after/web"), kFiles);
  Shell("umount /tmp/after");
}

TEST("users get into the new place of a share also when the power fails right after the move") {
  const auto copy = [] { return TEBOCopyDirToExternal(kOld, kNew, 1, &kKeepAll); };
  const auto move = [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); };
  for (const char *type : {"ext4", "btrfs"}) {
    // The plain copy leaves the new folder open with 777, while the move gives it the 750 of the
    // old one. The owner has to be right in both cases.
    for (const auto &[work, rights] : {std::pair<int (*)(), const char *>(copy, "777"), {move, "750"}}) {
      MountNew("ext4", "/volumeUSB1/usbshare", "40M");
      MountNew(type, "/volumeUSB2/usbshare", "200M");
      Shell(Format("mkdir -m 750 %s && chown 1026:100 %s && echo page > %s/index", kOld, kOld, kOld));
      EQUAL(work(), 0);
      // Both images are taken before the unmounting, for the same reason as in the test above;
      // then the disks are removed, as the next round makes new ones.
      Shell(
          "cp /volumeUSB1/usbshare.img /tmp/old; cp /volumeUSB2/usbshare.img /tmp/disk; umount /volumeUSB?/usbshare; "
          "rm "
          "/volumeUSB?/usbshare.img");
      EQUAL(Shell("mkdir -p /tmp/after && mount -o loop /tmp/disk /tmp/after && stat -c '%a %u:%g' /tmp/after/web && "
                  "umount /tmp/after"),
            rights + std::string(" 1026:100\n"));
      // The old disk must not come back with a folder still under its name for leaving. grep finds
      // nothing here, hence the semicolon before umount.
      EQUAL(Shell("mount -o loop /tmp/old /tmp/after && ls -A /tmp/after | grep leaving; umount /tmp/after"), "");
    }
  }
}

TEST("what did not arrive stays where it was") {
  MountVolumes();
  MakeShare();
  // Static, because the callbacks are plain function pointers and their lambdas can't capture. The
  // first two questions are answered with 0 and the third with 1, so the copy is stopped after it
  // has begun; each way starts again from 0.
  static int cancelled;
  const TEBOCopyArgs cancel = {.cancelled = [] { return ++cancelled > 2 ? 1 : 0; }};
  for (const int step : {SHARE_MOVE_BOTH, SHARE_MOVE_STRAIGHT}) {
    cancelled = 0;
    EQUAL(ShareMove(kOld, kNew, step, &cancel), -1);
    EQUAL(Files(kOld), kFiles);
    // Into itself, or to where it is.
    EQUAL(ShareMove(kOld, (std::string(kOld) + "/sub/web").c_str(), step, nullptr), -1);
    // A folder can't replace the one that it lies in, as that would delete its own source.
    EQUAL(ShareMove((std::string(kOld) + "/sub").c_str(), kOld, step, nullptr), -1);
    // In one go, a move to the same place is nothing to do and succeeds. Filling a folder up from
    // itself is refused, since deleting the source would delete the result.
    EQUAL(ShareMove(kOld, kOld, step, nullptr), step == SHARE_MOVE_BOTH ? 0 : -1);
    // The link leads back to the old place under another name, so comparing the paths as text
    // isn't enough. In the second round -n replaces the link instead of making one inside the
    // share.
    Shell(Format("ln -sfn %s /volumeUSB2/usbshare/back", kOld));
    EQUAL(ShareMove(kOld, "/volumeUSB2/usbshare/back", step, nullptr), -1);
    EQUAL(Files(kOld), kFiles);
  }
  // The cancelled moves may have left some files here, so the later state is compared with this
  // one and not with a fixed list.
  const std::string before = Files(kNew);
  // Another file system inside the share can't go along by renaming, and its film must neither be
  // copied nor deleted; each way has to refuse before it writes anything.
  Shell(Format("mkdir %s/disk && mount -t tmpfs disk %s/disk && echo film > %s/disk/film", kOld, kOld, kOld));
  for (const int how : {int{SHARE_MOVE_BOTH}, int{SHARE_MOVE_STRAIGHT}, 0})
    EQUAL(how ? ShareMove(kOld, kNew, how, nullptr) : TEBOCopyDirToExternal(kOld, kNew, 0, nullptr), -1);
  EQUAL(Files(kNew) + Shell(Format("umount %s/disk && rmdir %s/disk", kOld, kOld)), before);
  Shell("mkdir -m 770 /volumeUSB1/usbshare/empty");
  // Moving to itself closes nothing for good: the rights are still 770 afterwards.
  EQUAL(ShareMove("/volumeUSB1/usbshare/empty", "/volumeUSB1/usbshare/empty", SHARE_MOVE_BOTH, nullptr), 0);
  EQUAL(Shell("stat -c %a /volumeUSB1/usbshare/empty"), "770\n");
  MakeShare();
  Shell(std::string("head -c 30M /dev/zero > ") + kOld + "/large; head -c 20M /dev/zero > /volumeUSB2/usbshare/full");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrCopy);
  // The stale file is still in its place, and the part of the copy that was written has been
  // cleared from @tmp, or it would go on filling the disk.
  EQUAL(Files(kNew) + "|" + Shell("ls /volumeUSB2/usbshare/@tmp"), std::string(kStale) + "|");
  // Also when there was room for the copy, but not for what came to it.
  Shell(std::string("mv ") + kOld + "/large /volumeUSB1/usbshare");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
  Shell(std::string("mv /volumeUSB1/usbshare/large ") + kOld);
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), -1);
  // The late file of 30 MB didn't fit, so the places have not been exchanged and the old one still
  // has everything, the late file included.
  EQUAL(Files(kNew) + "|" + Files(kOld),
        std::string(kStale) + "|./._index ./index ./large ./link ./sub/@tmp/t ./sub/page ");
  // What was there already is kept when asked for, and then the old one is the only copy.
  Shell(std::string("rm ") + kOld + "/large; echo other > " + kNew + "/index");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_STRAIGHT, nullptr), -1);
  EQUAL(Text(std::string(kOld) + "/index"), "page\n");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), -1);
  EQUAL(Text(std::string(kNew) + "/index"), "other\n");
  // None of these numbers is a way to move, and they are refused before anything happens.
  for (const int step : {0, 5, 7, 9}) EQUAL(ShareMove(kOld, kNew, step, nullptr), -1);
}

TEST("what belongs to the files of a share moves with it, or the share stays") {
  MountNew("btrfs", "/volumeUSB1/usbshare", "200M");
  // 20 MB have no room for the fork of 18 MB below, as the file system needs a part for itself.
  MountNew("ext4", "/volumeUSB2/usbshare", "20M");
  // "make" fills the old folder and "find" reads what belongs to the file, in the place where it
  // has to be after the given result.
  const struct {
    const char *make, *find;
    int result;
    const char *there = "touch kept";  // before the move, where that fills a folder up
  } cases[] = {
      // What other programs keep of a photo, such as its thumbnails.
      {"mkdir -p @eaDir/box sub/@eaDir/two; touch sub/two; echo small | tee @eaDir/box/TEBO_t > sub/@eaDir/two/TEBO_t",
       "cat @eaDir/box/TEBO_t sub/@eaDir/two/TEBO_t", 0, "cp -p /volumeUSB1/usbshare/web/box ."},
      // An older Mac's font is nothing but its fork, and finds no room.
      {"mkdir @eaDir; head -c 18M /dev/urandom > @eaDir/box@TeboResource", "ls @eaDir/box@TeboResource", -1},
      // More than ext4 gives to the attributes of one file.
      {"setfattr -n user.stream -v $(printf 'x%.0s' $(seq 6000)) box", "getfattr -n user.stream box", -1}};
  for (const auto &each : cases) {
    // The negative value is the straight move into a folder that exists already; 0 is the plain
    // copy, which takes the old folder away as well.
    for (const int how : {int{SHARE_MOVE_BOTH}, int{SHARE_MOVE_STRAIGHT}, -SHARE_MOVE_STRAIGHT, 0}) {
      Shell(Format("rm -rf /volumeUSB?/usbshare/*; mkdir %s && cd %s && touch box && %s", kOld, kOld, each.make));
      // In the first case the same file is there before the move, with the same date. It need not
      // be copied again, but its thumbnails still have to come.
      if (how < 0) Shell(Format("mkdir %s && cd %s && %s", kNew, kNew, each.there));
      const int result =
          how ? ShareMove(kOld, kNew, abs(how), nullptr) : TEBOCopyDirToExternal(kOld, kNew, 0, &kKeepAll);
      EQUAL(result, each.result);
      // After a failure the old place is searched, so a move that gives up must not have dropped
      // there what it could not carry.
      Shell(Format("cd %s && %s", result == 0 ? kNew : kOld, each.find));
    }
  }
}

TEST("every file of a share is in the old place or the new one, whatever interrupts its move") {
  MountVolumes();
  for (const Fault fault : {kKilled, kRefused}) {
    MakeShare();
    SpoilEachWrite(
        fault, [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr) == 0; },
        [&](bool ended, bool worked) {
          const std::string old = Files(kOld), now = Files(kNew);
          // One of the two places has to hold the full list by itself; files spread over both
          // would not pass.
          CHECK(old == kFiles || now == kFiles);
          // Success is tied to the new place: a move that reports it while the files are still in
          // the old one is wrong.
          if (ended && worked) EQUAL(now, kFiles);
          // The spoiled run has changed both disks, so the next one needs a fresh share.
          MakeShare();
        });
  }
}

TEST("a move that was cut off is done by the next try, with what was written last, and nothing else is in its way") {
  MountVolumes();
  // Prepares a copy that is out of date in three ways: "box" has changed, "gone" was deleted and
  // "late" was added. The old and the new text of "box" are both 4 bytes long and its date is set
  // back, so neither size nor date gives the change away.
  const auto prepare = [] {
    MakeShare();
    Shell(std::string("cd ") + kOld + " && echo old > box && touch -d yesterday box time && echo 1 > gone");
    EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
    Shell(std::string("cd ") + kOld + " && echo new > box && touch -r time box && rm gone time");
    Put(std::string(kOld) + "/late", "the only copy");
  };
  prepare();
  SpoilEachWrite(
      kKilled, [] { return ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr) == 0; },
      [&](bool ended, bool) {
        // If the kill came after the last step that counts, the old place is gone and the new one
        // complete. A second move then finds no source and may fail.
        const bool isDone = access(kOld, F_OK) != 0 && Files(kNew).find("late") != std::string::npos;
        // The move stands on the left of the ||, so it is tried in either case.
        if (!ended) EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr) == 0 || isDone, true);
        // "late" has no line end, so the two texts run together: "the only copy" and then "new".
        EQUAL(Text(std::string(kNew) + "/late") + Text(std::string(kNew) + "/box"), "the only copynew\n");
        CHECK(Files(kNew).find("gone") == std::string::npos);
        // The new folder has its normal rights again, and the old disk keeps nothing with the
        // share's name, under whatever prefix.
        EQUAL(Shell("stat -c %a /volumeUSB2/usbshare/web; ls -d /volumeUSB1/usbshare/*web* 2> /dev/null || :"),
              "755\n");
        // What somebody else had there has another name, and no copy of ours is left.
        EQUAL(Shell("cd /volumeUSB2/usbshare && find web.* -type f | sed 's/[0-9]*//g'"), "web./stale\n");
        prepare();
      },
      2);
}

TEST("whoever works in a share that moves finds all that he has stored in its new place, and hears that it is gone") {
  MountVolumes();
  // Root works in the share's top folder, user 1234 in his own. The label is a metadata file that
  // he rewrites each time; for root that goes to /dev/null.
  const struct {
    int user;
    const char *folder, *label;
  } workers[] = {{0, ".", "/dev/null"}, {1234, "eve", "@eaDir/photo@TeboResource"}};
  for (const int how : {int{SHARE_MOVE_BOTH}, int{SHARE_MOVE_STRAIGHT}, 0}) {
    // 2000 files and a second tree of hard links to them keep the move busy while the workers
    // below go on writing.
    Shell(
        Format("rm -rf /volumeUSB?/usbshare/* /tmp/made* /tmp/end*; mkdir -p %s/eve/@eaDir %s/old && cd %s && touch "
               "eve/photo && chown -R 1234 eve && cd old && seq 2000 | xargs touch && cp -al . ../older",
               kOld, kOld, kOld));
    // A shell that only stands there holds nothing up.
    Shell(Format("(cd %s/old && exec sleep 100) > /dev/null 2>&1 &", kOld));
    for (const auto &[user, folder, label] : workers)
      Shell(
          Format("made=/tmp/made%d; touch $made && chmod 666 $made && export made && cd %s/%s && (setpriv --reuid %d "
                 "sh -c 'i=0; while [ $i -lt 5000 ] && echo $i > n$i && touch -d yesterday n$i && echo $i >> log && "
                 "echo $i > %s; do echo $i >> "
                 "$made; i=$((i+1)); sleep 0.002; done'; touch /tmp/end%d) > /dev/null 2>&1 & until [ -s $made ]; do "
                 "sleep 0.01; done",
                 user, kOld, folder, user, label, user));
    // Another one uses the new place as soon as he may.
    Shell(Format("setpriv --reuid 1234 sh -c 'until echo mine > %s/eve/log; do sleep 0.01; done' > /dev/null 2>&1 &",
                 kNew));
    EQUAL(how ? ShareMove(kOld, kNew, how, nullptr) : TEBOCopyDirToExternal(kOld, kNew, 0, &kKeepAll), 0);
    // The line of the other user must have survived in the log. It is taken out, because what
    // follows compares numbers.
    Shell(Format("grep -qx mine %s/eve/log && sed -i /mine/d %s/eve/log", kNew, kNew));
    for (const auto &[user, folder, label] : workers) {
      // The worker may still be in his last round when the move returns; his list is final once
      // this file exists.
      Shell(Format("until [ -e /tmp/end%d ]; do sleep 0.01; done", user));
      const std::string made = Text(Format("/tmp/made%d", user));
      EQUAL(Shell(Format("cd %s/%s && for i in $(cat /tmp/made%d); do cat n$i; done", kNew, folder, user)), made);
      // If both places had a log, the second one is called "log (1)", so the numbers are gathered
      // from both. The log is written before "made" and can be one number ahead, which head cuts
      // off.
      EQUAL(Shell(Format("cd %s/%s && cat log* | sort -nu | head -n $(wc -l < /tmp/made%d)", kNew, folder, user)),
            made);
      // The label too may be one ahead: with 41 noted last, 41 and 42 are both right, and 40 would
      // be a lost change.
      if (user) Shell(Format("cd %s/%s && [ $(cat %s) -ge $(tail -n 1 /tmp/made%d) ]", kNew, folder, label, user));
    }
    // The old place is gone after the plain copy as well, and no folder in the state of leaving is
    // left.
    EQUAL(Shell("ls -A /volumeUSB1/usbshare"), "@tmp\n");
  }
}

TEST("what a job has stored last in a share that moves is under its name, also where files have coarse times") {
  MountNew("ext4", "/volumeUSB1/usbshare", "40M");
  // Inodes of 128 bytes have room for whole seconds only, so many changes in one second carry the
  // same time there.
  for (const char *type : {"ext4", "ext4 -I 128"}) {
    MountNew(type, "/volumeUSB2/usbshare", "40M");
    for (int round = 0; round < 2; round++) {
      Shell(
          Format("rm -rf /volumeUSB?/usbshare/*; mkdir -p %s/old && cd %s && mkdir -m 777 desk && cd old && seq 1000 "
                 "| xargs touch",
                 kOld, kOld));
      int ends[2], stored = 0;
      CHECK(pipe(ends) == 0);
      const pid_t job = fork();
      if (job == 0) {
        // The job enters the folder first and then uses relative names, so it goes on working when
        // the share is renamed and fails just when the folder is closed to user 1234.
        CHECK(chdir((std::string(kOld) + "/desk").c_str()) == 0 && setresuid(1234, 1234, 1234) == 0);
        for (int i = 0;; i++, usleep(200)) {
          const Fd file = Open(Format("state%d", i % 20).c_str(), O_WRONLY | O_CREAT | O_TRUNC);
          // The number sent is the first one that could not be stored; those below it were all
          // written completely.
          if (!file || !WriteAll(file.Get(), std::to_string(i))) _exit(write(ends[1], &i, sizeof i) != sizeof i);
        }
      }
      while (access(Format("%s/desk/state19", kOld).c_str(), F_OK) != 0) usleep(1000);
      EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
      CHECK(read(ends[0], &stored, sizeof stored) == sizeof stored);
      waitpid(job, nullptr, 0);
      // With 137 reported, 117 to 136 have to be there. The refused number 137 was meant for
      // state17, which must still hold 117 and not have been emptied.
      for (int i = stored - 20; i < stored; i++)
        EQUAL(Text(Format("%s/desk/state%d", kNew, i % 20)), std::to_string(i));
    }
    Shell("umount /volumeUSB2/usbshare");
  }
}

TEST("what somebody makes again in a share that moves takes no place of what was there") {
  MountVolumes();
  // "log (1)" exists from the start, so the first name that a second log would get is taken. The
  // 9000 files give the loop below time to act during the move.
  Shell(
      Format("mkdir -p %s/old %s/sub && cd %s && seq 9000 | (cd old && xargs touch) && echo whole > sub/log && "
             "echo mine > 'sub/log (1)'",
             kOld, kOld, kOld));
  // As soon as the log disappears from the old path, a new one is written there under the same
  // name.
  Shell(Format("(cd %s && while [ -e sub/log ]; do :; done; mkdir -p sub && echo more >> sub/log) > /dev/null 2>&1 &",
               kOld));
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  // The late log finds "log" and "log (1)" taken and becomes "log (1) (1)"; none of the three
  // texts is overwritten or joined to another.
  EQUAL(Shell(Format("cd %s/sub && cat log 'log (1)' 'log (1) (1)'", kNew)), "whole\nmine\nmore\n");
}

#ifdef __x86_64__
TEST(
    "what came late to a share whose move was killed comes along, and nothing that clients have changed since is "
    "lost") {
  MountNew("btrfs", "/volumeUSB1/usbshare", "200M");
  MountNew("ext4", "/volumeUSB2/usbshare", "40M");
  // Fills the disk up: 999 MB are more than either image holds. head fails at that point, which is
  // expected.
  const std::string fill = "; head -c 999M /dev/zero > ../full 2> /dev/null || :";
  const struct {
    std::string old, now;     // what happens in the old folder and in the new one
    const char *left, *kept;  // there, and where the old one was
    const char *make = "mkdir";
  } cases[] = {
      {"echo late > late; echo more | tee -a log >> plan; mkdir empty; mv ../album .; echo 2 > album/2; mkdir "
       "$PWD.late; ln -s gone $PWD.late/link; ln -s gone link",
       "echo mine > log; rm -r gone sub",
       "./album/1: ./album/2:2 ./album/sub/3: ./empty: ./late:late ./link: ./link (1): ./log:mine ./log (1):old more "
       "./plan:old "
       "./plan (1):old more ",
       ""},
      // Nothing can be renamed from it.
      {"echo late > late; mkdir new; ln -s ../log new/link", ":",
       "./gone/1: ./late:late ./log:old ./new/link:old ./plan:old ./sub/1:old ", "", "btrfs -q subvolume create"},
      // What finds no room there is beside the old place.
      {"echo late > late; head -c 20M /dev/zero > film", "rm -r gone sub" + fill, "./log:old ./plan:old ",
       "film late "},
      {"echo late > late" + fill, "rm -r gone sub", "./late:late ./log:old ./plan:old ", ""},
      // So is what somebody goes on writing to.
      {"(exec sleep 99 >> plan 2>&1) &", ":", "./gone/1: ./log:old ./plan:old ./sub/1:old ", "plan "},
      {"(exec sleep 99 >> plan 2>&1) &", ":", "./gone/1: ./log:old ./plan:old ./sub/1:old ", "plan ",
       "btrfs -q subvolume create"}};
  for (const auto &each : cases) {
    // "log", "plan" and "sub/1" all begin with "old", so a later text shows which side has changed
    // a file. The album lies outside the share, for the first case to move it in.
    Shell(Format(
        "rm -rf /volumeUSB?/usbshare/*; cd /volumeUSB1/usbshare && %s web && mkdir -p album/sub web/gone web/sub "
        "&& touch album/1 album/sub/3 web/gone/1 && cd web && echo old | tee log plan > sub/1",
        each.make));
    // The new folder has no rights for its owner until the share is in place. Any such right
    // therefore means that clients can already use it.
    const auto isOpen = [] {
      struct stat status;
      return stat(kNew, &status) == 0 && status.st_mode & S_IRWXU;
    };
    KillWhen(isOpen, [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); });
    // By now the old folder has its name for leaving. Somebody who still had it open could make
    // these changes there, after the copy was finished.
    Shell("cd /volumeUSB1/usbshare/@leaving_web.* && " + each.old);
    Shell(std::string("cd ") + kNew + " && " + each.now);
    // The old path no longer exists; the move has to find the folder that was leaving and carry
    // over the rest.
    EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
    // Prints each file and empty folder with its content. In the first case both sides have
    // changed "log": the new place keeps "mine", and the late text comes as "log (1)" with "old
    // more". "plan" differs just by the late line, and is kept twice as well.
    EQUAL(Shell(std::string("cd ") + kNew +
                " && find . ! -type d -o -empty | sort | while read -r i; do echo \"$i:$(cat \"$i\" 2> "
                "/dev/null)\"; done | tr '\\n' ' '"),
          each.left);
    // What stays behind must be readable for an ordinary user under web.*, and nothing may still
    // be called leaving.
    EQUAL(Shell("cd /volumeUSB1/usbshare && setpriv --reuid 1234 ls web.* 2> /dev/null | tr '\\n' ' '; ls -A . @tmp | "
                "grep @leaving || :"),
          each.kept);
  }
  // What older versions have left is deleted: one that was killed in it, or before it.
  Shell(
      "rm -rf /volumeUSB?/usbshare/*; cd /volumeUSB2/usbshare && mkdir web && cd ../../volumeUSB1/usbshare && mkdir -p "
      "@tmp/@leaving_web.9/sub @leaving_web.$(stat -c %i /volumeUSB2/usbshare/web).755.carried/sub");
  // One of the two names carries the inode of the new folder, which ties it to this move. There is
  // no share in the old place, and clearing the leftovers counts as success.
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  EQUAL(Shell("find /volumeUSB?/usbshare -name '*web*' -o -name sub"), std::string(kNew) + "\n");
}

TEST("a killed move that is repeated to another disk takes nothing for its copy that lies there") {
  constexpr char kOther[] = "/volumeUSB3/usbshare/web";
  // The first round kills the move once the old name is gone, the second one when the new place is
  // already open to clients.
  for (const bool isInUse : {false, true}) {
    for (const int disk : {1, 2, 3}) MountNew("ext4", Format("/volumeUSB%d/usbshare", disk), "40M");
    Shell(Format("mkdir %s && cd %s && echo old | tee letter > plan", kOld, kOld));
    // On new disks it has the same inode. Somebody has gone on with it.
    EQUAL(TEBOCopyDirToExternal(kOld, kOther, 1, &kKeepAll), 0);
    // Now the two folders differ in both files: "mine" belongs to whoever uses the third disk,
    // "new" to the share.
    Shell(Format("echo mine > %s/letter; echo new > %s/plan", kOther, kOld));
    const auto isTime = [&] {
      struct stat status;
      return access(kOld, F_OK) != 0 && (!isInUse || (stat(kNew, &status) == 0 && status.st_mode & S_IRWXU));
    };
    KillWhen(isTime, [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); });
    // Once clients use the new place, the share lives there and can't be sent elsewhere from the
    // old path. Before that, the repeated move may still choose another disk.
    EQUAL(ShareMove(kOld, kOther, SHARE_MOVE_BOTH, nullptr), isInUse ? -1 : 0);
    // The foreign folder is either still called web or was put aside under web.*, so both names
    // are searched.
    EQUAL(Shell("cat /volumeUSB3/usbshare/web*/letter | grep mine"), "mine\n");
    EQUAL(Text(std::string(isInUse ? kNew : kOther) + "/plan"), "new\n");
    Shell("umount /volumeUSB?/usbshare");
  }
}
#endif

TEST("two shares don't move to one place at once, nor one share to two") {
  MountVolumes();
  MakeShare();
  Shell("cp -a /volumeUSB1/usbshare/web /volumeUSB1/usbshare/other");
  static std::string answers;
  const TEBOCopyArgs copy = {.progress = [](uint64_t, uint64_t) {
    // Progress is reported many times, but the rivals are started just at the first report, while
    // the move is surely under way.
    if (!answers.empty()) return;
    // The first rival wants the same target with another source, the second the same source with
    // another target.
    for (const auto &[source, target] :
         {std::pair("/volumeUSB1/usbshare/other", kNew), {kOld, "/volumeUSB2/usbshare/b"}}) {
      const pid_t other = fork();
      // An exit status has 8 bits, so the error is shifted to fit. _exit keeps the child from
      // running on as a second copy of the test.
      if (other == 0) _exit(ShareMove(source, target, SHARE_MOVE_BOTH, nullptr) < 0 ? TLIBCErrGet() >> 8 : 0);
      int status;
      waitpid(other, &status, 0);
      answers += Format("%d ", WEXITSTATUS(status));
    }
  }};
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, &copy), 0);
  EQUAL(answers, "4 4 ");
  EQUAL(Files(kNew), kFiles);
}

TEST("a client may write while a share moves: nothing that it has written is lost") {
  MountVolumes();
  // With isInside the client is user 1234 and works through the folder that he has open; otherwise
  // root opens each file by its full path.
  for (const auto &[steps, isInside] :
       {std::pair(SHARE_MOVE_BOTH, false), {SHARE_MOVE_STRAIGHT, false}, {SHARE_MOVE_BOTH, true}}) {
    Shell(Format("rm -rf /volumeUSB?/usbshare/*; mkdir -m 777 %s; for i in $(seq 200); do echo $i > %s/old$i; done",
                 kOld, kOld));
    int ends[2];
    CHECK(pipe(ends) == 0);
    const pid_t client = fork();
    // A user's program that has the folder open goes on until that is closed to him, any other one until it is gone.
    const Fd folder = Open(kOld, O_PATH | O_DIRECTORY);
    if (client == 0 && isInside) CHECK(setresuid(1234, 1234, 1234) == 0);
    if (client == 0)
      for (int i = 0;; i++) {
        // Reports the number of the round that failed. The files of the rounds before it are
        // complete, so exactly those have to arrive.
        const auto end = [&] { _exit(write(ends[1], &i, sizeof i) != sizeof i); };
        const auto open = [&, isFolderOpen = isInside](const std::string &name, int flags) {
          return isFolderOpen ? Fd(openat(folder.Get(), name.c_str(), O_WRONLY | O_CREAT | flags, 0644))
                              : Open((std::string(kOld) + '/' + name).c_str(), O_WRONLY | O_CREAT | flags);
        };
        // O_EXCL makes a name that exists already count as a failure. The log is appended to in
        // each round, so it changes during the whole move.
        const Fd file = open(std::to_string(i), O_EXCL), log = open("log", O_APPEND);
        if (!file || !log || !WriteAll(file.Get(), "new") || !WriteAll(log.Get(), "x")) end();
        // Changes the rights of a file that may have been copied long ago. If round 100 is the one
        // that fails, round 99 has closed file 79, so 80 to 99 and perhaps 100 are still open: 21
        // at most.
        const Fd copied = open(std::to_string(std::max(i - 20, 0)), 0);
        if (!copied || fchmod(copied.Get(), 0600) != 0) end();
        usleep(300);
      }
    while (access(Format("%s/10", kOld).c_str(), F_OK) != 0) usleep(1000);
    EQUAL(ShareMove(kOld, kNew, steps, nullptr), 0);
    int made = 0;
    // With this end closed, the read below ends even if the client dies without a report.
    close(ends[1]);
    CHECK(read(ends[0], &made, sizeof made) == sizeof made && made > 0);
    waitpid(client, nullptr, 0);
    for (int i = 0; i < made; i++) EQUAL(Text(Format("%s/%d", kNew, i)), "new");
    // Only the last ones are still open to all.
    CHECK(atoi(Shell(Format("find %s -name '[0-9]*' ! -perm 600 | wc -l", kNew)).c_str()) <= 21);
    // One byte comes from each finished round, and the failed one may have added its own before it
    // stopped.
    CHECK(Text(std::string(kNew) + "/log").size() >= static_cast<size_t>(made));
  }
}

TEST("what clients take away or change while a share moves is so in its new place") {
  MountVolumes();
  static std::string changes;
  const TEBOCopyArgs copy = {
      .keepOwner = 1, .copyACL = 1, .progress = [](uint64_t, uint64_t) {
        // Waits until last/2 has reached the new disk, at its final place or in the copy under
        // @tmp. So the changes hit files on both sides of the point that the copy has reached.
        if (Shell("ls -d /volumeUSB2/usbshare/web/last/2 /volumeUSB2/usbshare/@tmp/web/last/2 2> /dev/null || :")
                .empty())
          return;
        // Runs the changes once; later reports get ":", which does nothing.
        Shell(std::exchange(changes, ":"));
      }};
  // The new text is as long as the old one and the date is set back, so the change shows in
  // neither size nor date. The rights change as well.
  const std::string rewrite =
      "echo new | tee box > folder/@eaDir/x/TEBO_t && touch -r time box && chmod 600 box folder/x && chmod 700 folder";
  // Deletes, renames and adds files and their metadata, puts "other" in the place of "name", and
  // removes the folder "secret". None of the former names may be left in the new place.
  const std::string all = rewrite +
                          " && rm last/5 last/gone && mv last/4 last/6 && echo new > tags/@eaDir/1@TeboResource && cd "
                          "last/@eaDir && rm 2@TeboResource gone@TeboResource && cd ../.. && mv name other && rmdir "
                          "secret && ln -s /etc/passwd link && echo new > @eaDir/box@TeboResource";
  const struct {
    int steps;
    const char *existing;
    const std::string &changes;
    const char *left;
  } cases[] = {
      {SHARE_MOVE_BOTH, ":", all, "700 . 600 box 700 folder 600 folder/x 777 link 755 other 644 time new new new "},
      {SHARE_MOVE_STRAIGHT, ":", all, "700 . 600 box 700 folder 600 folder/x 777 link 755 other 644 time new new new "},
      // What was there before isn't the move's.
      {SHARE_MOVE_STRAIGHT, "mkdir web && touch web/kept", rewrite,
       "755 . 600 box 700 folder 600 folder/x 644 kept 755 name 755 secret 644 time new old new "}};
  for (const auto &each : cases) {
    // The files of 1 MB in "last" make the copy report progress between them, which gives the
    // callback its moment.
    Shell(
        "rm -rf /volumeUSB?/usbshare/*; cd /volumeUSB1/usbshare && mkdir -m 700 web && cd web && mkdir -p "
        "folder/@eaDir/x name secret @eaDir tags/@eaDir last && echo old | tee box folder/x folder/@eaDir/x/TEBO_t > "
        "@eaDir/box@TeboResource && touch -d yesterday box time && chmod 666 box && chmod 777 folder && mkdir "
        "last/@eaDir && touch tags/1 && for i in gone 1 2 3 4 "
        "5; do head -c 1M /dev/urandom > last/$i; done; echo old | tee tags/@eaDir/1@TeboResource "
        "last/@eaDir/2@TeboResource > last/@eaDir/gone@TeboResource; cd /volumeUSB2/usbshare && " +
        std::string(each.existing));
    // The folder "last" is listed right after the changes, so the expected state is taken from the
    // old place itself.
    changes = std::string("cd ") + kOld + " && " + each.changes +
              " && (cd last && find . -type f | sort; cat ../tags/@eaDir/1@TeboResource) > /tmp/last";
    EQUAL(ShareMove(kOld, kNew, each.steps, &copy), 0);
    EQUAL(Shell(std::string("cd ") + kNew + "/last && find . -type f | sort; cat ../tags/@eaDir/1@TeboResource"),
          Text("/tmp/last"));
    // The top folder has an empty path, so sed gives it the name ".". The last three words are the
    // texts of the file, its fork and its thumbnail: in the third case the fork wasn't rewritten,
    // hence "new old new", and the folder that existed keeps its 755.
    EQUAL(Shell(std::string("cd ") + kNew +
                " && find . -name last -prune -o -name tags -prune -o -name @eaDir -prune -o -printf '%m %P\\n' | sort "
                "-k 2 | sed 's/ $/ ./' | cat - box @eaDir/box@TeboResource folder/@eaDir/x/TEBO_t | tr '\\n' ' '"),
          each.left);
  }
}

TEST("folders that get other names while their share moves keep what is theirs, also where their files look alike") {
  MountVolumes();
  const std::string from = std::string("cd ") + kOld, to = std::string("cd ") + kNew;
  // In the second round new files change the date of the renamed folders too, which must not alter
  // the result.
  for (const char *change : {":", "touch 2/late 3/late"}) {
    Shell("rm -rf /volumeUSB?/usbshare/*");
    // The two boxes have the same size and the same date, and differ in their text alone; the two
    // folders differ in their rights.
    Shell(std::string("mkdir ") + kOld + " && " + from +
          " && mkdir -p 1/sub 2/sub && chmod 700 1/sub && echo new > 1/sub/box && echo old > 2/sub/box && touch -d "
          "yesterday ?/sub/box && touch 2/sub/gone");
    EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
    // After this the path 2/sub/box names another file that looks like the one copied before. A
    // comparison by path, size and date would keep "old" there.
    Shell(from + " && mv 2 3 && mv 1 2 && " + change);
    EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), 0);
    // "gone" was in the former 2/sub, which is now 3/sub, so it must not be listed in 2.
    EQUAL(Shell(to + " && cat 2/sub/box 3/sub/box && stat -c %a 2/sub 3/sub && ls 2/sub"), "new\nold\n700\n755\nbox\n");
    // Whatever the copy has noted in attributes to recognise the folders has been taken off again.
    EQUAL(Shell(to + " && getfattr -Rdm - ."), "");
  }
}

TEST("what comes to a share that moves arrives as it is, and backups go on sharing their files with it") {
  MountVolumes();
  const std::string from = std::string("cd ") + kOld, to = std::string("cd ") + kNew;
  Shell(std::string("mkdir -p ") + kOld + "/1/sub && " + from +
        " && head -c 9M /dev/urandom > 1/sub/film && echo 1 > 1/one && echo 2 > 1/two && touch -d 2001-01-01 1/* 1 && "
        "cp -al 1 2 && cp -al 1 0");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
  // The link trees change after the copy: one goes, two are added, and the film that they share
  // grows through one of its names. The sum is kept outside the share.
  Shell(from + " && rm -r 2 && cp -al 1 3 && cp -al 0 4 && echo new >> 0/sub/film && md5sum 0/sub/film > ../sum");
  MakeTree(std::string(kOld) + "/new");
  Shell(from + " && cp -a new ../expected");
  sleep(2);  // what has changed in the last second is copied once more
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), 0);
  // A single inode for the film means that the four folders 0, 1, 3 and 4 still share it. Their
  // dates of 2001 have to survive the adding of files.
  EQUAL(Shell(to + " && md5sum -c --quiet ../../../volumeUSB1/usbshare/sum && stat -c %i */sub/film | uniq | wc -l && "
                   "cat */one */two | xargs && stat -c %y ? | cut -c-10 | xargs"),
        "1\n1 1 1 1 2 2 2 2\n2001-01-01 2001-01-01 2001-01-01 2001-01-01\n");
  CheckSameTree(std::string(kNew) + "/new", "/volumeUSB1/usbshare/expected");
}

TEST("a read-only snapshot of btrfs arrives with its share, and doesn't stay in the old place") {
  MountNew("btrfs", "/volumeUSB1/usbshare", "200M");
  MountNew("ext4", "/volumeUSB2/usbshare", "20M");
  // The snapshot is taken while the file says 1, and then the original is changed to 2. "b" is a
  // second name of the same file, so it shows the change as well.
  Shell(
      "cd /volumeUSB1/usbshare && btrfs -q subvolume create web && cd web && btrfs -q subvolume create inner && btrfs "
      "-q "
      "subvolume create inner/deep && mkdir inner/sub snaps && echo 1 > inner/sub/a && ln inner/sub/a inner/b && btrfs "
      "-q subvolume snapshot -r inner snaps/ro && echo 2 > inner/sub/a");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  // ext4 has no subvolumes, so they arrive as plain folders. The empty list at the end says that
  // the old disk has none left, the nested and the read-only one included.
  EQUAL(Shell(std::string("cd ") + kNew +
              " && cat snaps/ro/b inner/b && ls && btrfs subvolume list /volumeUSB1/usbshare"),
        "1\n2\ninner\nsnaps\n");
}

#ifdef __x86_64__
TEST(
    "a folder that came late to a share is as it was in its new place, also when a second move is killed half-way in "
    "it") {
  MountVolumes();
  Shell(Format("mkdir %s && cd /volumeUSB1/usbshare && mkdir -m 750 album && touch album/1 album/2 && chown 1234 album",
               kOld));
  const auto move = [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); };
  // Killed when the old folder has been marked as carried, so the next move treats what it finds
  // in it as late.
  KillWhen([] { return Shell("ls -d /volumeUSB1/usbshare/@leaving_web.*.carried.* 2> /dev/null || :") != ""; }, move);
  Shell("cd /volumeUSB1/usbshare && mv album @leaving_web.*");
  // The second kill comes when one of the album's two files has been carried, so the folder is
  // half there.
  KillWhen([] { return Shell("ls /volumeUSB1/usbshare/*.late/album 2> /dev/null | wc -l") == "1\n"; }, move);
  EQUAL(move(), 0);
  // The third move has to complete the folder and give it the mode and owner of the original, not
  // those of a folder that it made itself.
  EQUAL(Shell(Format("cd %s && stat -c '%%a %%u' album && ls album", kNew)), "750 1234\n1\n2\n");
}

TEST("a read-only snapshot that somebody makes in a share whose move was killed stays, beside the old place") {
  MountNew("btrfs", "/volumeUSB1/usbshare", "200M");
  MountNew("ext4", "/volumeUSB2/usbshare", "20M");
  Shell("cd /volumeUSB1/usbshare && mkdir web && btrfs -q subvolume create web/inner && echo 1 > web/inner/a");
  sleep(2);  // its files look older than the copy
  const auto isOpen = [] {
    struct stat status;
    return stat(kNew, &status) == 0 && status.st_mode & S_IRWXU;
  };
  KillWhen(isOpen, [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); });
  // The snapshot holds the same files as "inner", which have been copied already, but under a name
  // that the copy doesn't know.
  Shell("cd /volumeUSB1/usbshare/@leaving_web.* && btrfs -q subvolume snapshot -r inner late");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  // It can't be emptied like a folder, so it is set aside whole and stays readable, while the new
  // place has its own "inner".
  EQUAL(Shell("cat /volumeUSB1/usbshare/web.*/late/a /volumeUSB2/usbshare/web/inner/a"), "1\n1\n");
}
#endif

TEST("a copy that was begun before the machine's last start gets all that may have changed since") {
  MountVolumes();
  Shell(std::string("mkdir ") + kOld + " && cd " + kOld + " && echo old > box && touch -d yesterday box time");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
  // The note of when the copy was begun now names another start of the machine. Its time can't be
  // compared with times of this one, so it must not be used to skip files.
  Shell("setfattr -n trusted.tebo.copy-begun -v 'another start|9000000000000000000|0' /volumeUSB2/usbshare/@tmp/web");
  // Size and date are the same as before; with the note worthless, the file has to be read again.
  Shell(std::string("cd ") + kOld + " && echo new > box && touch -r time box");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), 0);
  EQUAL(Text(std::string(kNew) + "/box"), "new\n");
}

KERNEL_TEST("what clients change while a share moves is so in its new place, though the clock is set back meanwhile") {
  Shell("modprobe -a loop ext4");
  MountVolumes();
  const std::string from = std::string("cd ") + kOld, to = std::string("cd ") + kNew;
  Shell(std::string("mkdir -m 777 ") + kOld + " && " + from +
        " && mkdir -m 777 private && touch gone && echo old > box && touch -d yesterday box time");
  sleep(3);
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), 0);
  // The changes get times that lie two hours before the copy, so "later than the copy" would miss
  // all three of them.
  Shell("date -s '-2 hours'; " + from + " && chmod 700 private && rm gone && echo new > box && touch -r time box");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), 0);
  EQUAL(Shell(to + " && stat -c '%a %n' * && cat box"), "644 box\n700 private\n644 time\nnew\n");

  // In one step, and it is right again before that ends.
  static std::vector<std::string> changes;
  // Taken from the end: the clock goes back first, together with the change of rights, and forward
  // again at a later report.
  changes = {"date -s '+2 hours'", "date -s '-2 hours' && chmod 700 /volumeUSB1/usbshare/web/private"};
  static std::string seen;
  const TEBOCopyArgs copy = {.keepOwner = 1, .copyACL = 1, .progress = [](uint64_t, uint64_t) {
                               const std::string now =
                                   Shell("ls /volumeUSB2/usbshare/@tmp/web/private 2> /dev/null || :");
                               // Acts when the list of copied files in "private" has grown since
                               // the last report, so the two changes of the clock fall between
                               // different files. exchange notes the new list and gives back the
                               // former one.
                               if (now.empty() || now == std::exchange(seen, now) || changes.empty()) return;
                               Shell(changes.back());
                               changes.pop_back();
                             }};
  Shell("rm -r /volumeUSB?/usbshare/*; mkdir -m 777 -p /volumeUSB1/usbshare/web/private; " + from +
        " && for i in 1 2 3 4; do head -c 1M /dev/urandom | tee $i > private/$i; done; sleep 3");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, &copy), 0);
  CHECK(changes.empty());
  // The 700 set while the clock was back has arrived, although the clock was right again at the
  // end. Nothing is left in @tmp or in attributes.
  EQUAL(Shell(to + " && stat -c %a private && ls -A /volumeUSB2/usbshare/@tmp && getfattr -Rdm - ."), "700\n");
}

KERNEL_TEST("a share moves to a FAT disk, and stays where some of its names would be one there") {
  Shell("modprobe -a loop ext4 vfat");
  MountNew("ext4", "/volumeUSB1/usbshare", "40M");
  MountNew("vfat", "/volumeUSB2/usbshare", "40M");
  Put(std::string(kOld) + "/a: folder/why?.txt", "text");
  // FAT allows neither ":" nor "?" in a name, so both arrive as "-".
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  EQUAL(Text(std::string(kNew) + "/a- folder/why-.txt"), "text");
  // Each pair would become one name there: by case, by two signs that both turn into "-", by a "-"
  // that is there already, or by the dot at the end, which is dropped.
  for (const auto &[name, other] :
       {std::pair("README", "readme"), {"why?", "why*"}, {"why?", "why-"}, {"end.", "end"}, {"end", "end."}})
    for (const bool isLate : {false, true}) {  // it comes while the share moves
      Shell("rm -rf /volumeUSB?/usbshare/web*");
      Put(std::string(kOld) + "/sub/" + name, "one");
      if (!isLate) Put(std::string(kOld) + "/sub/" + other, "another");
      // With both names present the copy refuses. If the second comes later, the copy succeeds and
      // the last step has to notice it.
      EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_COPY, nullptr), isLate ? 0 : -1);
      if (isLate) {
        Put(std::string(kOld) + "/sub/" + other, "another");
        EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_PLACE, nullptr), -1);
      }
      EQUAL(Text(std::string(kOld) + "/sub/" + name) + Text(std::string(kOld) + "/sub/" + other), "oneanother");
    }
#ifdef __x86_64__
  // Folders there have other inodes after each start: what a killed move has left is beside the old place.
  Shell("rm -rf /volumeUSB?/usbshare/*web*");
  Put(std::string(kOld) + "/letter", "dear");
  const auto isInUse = [] {
    glob_t found;
    const bool isThere = glob("/volumeUSB1/usbshare/@leaving_web.*.carried.*", 0, nullptr, &found) == 0;
    globfree(&found);
    return isThere;
  };
  KillWhen(isInUse, [] { return ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr); });
  // Mounting again gives the folder another inode number, as after a restart, so the leftover
  // can't be matched to it any more.
  Shell("umount /volumeUSB2/usbshare; mount -o loop /volumeUSB2/usbshare.img /volumeUSB2/usbshare");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), -1);
  // Both disks still have the letter, the old one under a name that begins with web: when in
  // doubt, the move keeps two copies.
  EQUAL(Shell("cat /volumeUSB?/usbshare/web*/letter"), "deardear");
#endif
}

KERNEL_TEST("what belongs to the files of a share leaves a disk with it whose file system knows no metadata") {
  Shell("modprobe -a loop ext4 exfat");
  MountNew("exfat", "/volumeUSB1/usbshare", "40M");
  MountNew("ext4", "/volumeUSB2/usbshare", "40M");
  Put(std::string(kOld) + "/@eaDir/photo@TeboEAStream", "tags");
  // Stored on a whole second, it counts as changed while the share moves.
  timespec now{};
  // Waits for the first 4 ms of a second, so that the coarser times of this file system put the
  // photo on the full second.
  do clock_gettime(CLOCK_REALTIME_COARSE, &now);
  while (now.tv_nsec > 4'000'000);
  Put(std::string(kOld) + "/photo", "text");
  EQUAL(ShareMove(kOld, kNew, SHARE_MOVE_BOTH, nullptr), 0);
  // exFAT has no attributes to hold the tags, so they lie in @eaDir and have to be carried along
  // as a file.
  EQUAL(Text(std::string(kNew) + "/@eaDir/photo@TeboEAStream"), "tags");
}
