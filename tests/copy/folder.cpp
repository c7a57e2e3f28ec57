/*
 * Runs TEBOFileCopyDirectory, and TEBOFileCopy for single files, on newly mounted ext4 and btrfs
 * volumes, and compares what arrives and what stays behind with cp -a, diff or a sorted listing.
 * The tests call CallAsItself before they mount or make anything. Options start from kKeepAll,
 * from a literal or from a null pointer, and a test that needs another mode changes its own local
 * copy. The return value tells whether a call failed and TLIBCErrGet tells why, so it is read
 * right after the call. Where a loop copies to the same path again, the tree is removed or rebuilt
 * between the rounds.
 */
#include <sys/ioctl.h>
#include <sys/resource.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"
#include "tests/emulated.h"

TEST("a folder's copy is what cp -a makes, within and between ext4 and btrfs") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  MountNew("btrfs", "/tmp/btrfs");
  for (const char *from : {"ext4", "btrfs"}) {
    const std::string source = Format("/tmp/%s/tree", from);
    MakeTree(source);
    // With the outer loop this gives four pairs: two within one volume and two across volumes.
    for (const char *to : {"ext4", "btrfs"}) {
      const std::string copy = Format("/tmp/%s/copy", to), expected = Format("/tmp/%s/expected", to);
      EQUAL(TEBOFileCopyDirectory(source.c_str(), copy.c_str(), &kKeepAll), 0);
      Shell(Format("cp -a %s %s", source.c_str(), expected.c_str()));
      CheckSameTree(copy, expected);
      // The second source uses the same target names. If "expected" were still there, cp -a would
      // put the tree inside it instead of making it anew.
      Shell(Format("rm -r %s %s", copy.c_str(), expected.c_str()));
    }
  }
}

TEST("a folder moved to another volume arrives whole and leaves nothing behind") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  MountNew("btrfs", "/tmp/btrfs");
  MakeTree("/tmp/ext4/tree");
  // The reference is made before the move takes the source away, and before "@eaDir" is added, so
  // it holds the plain tree without the metadata.
  Shell("cp -a /tmp/ext4/tree /tmp/btrfs/expected");
  // What the appliance keeps beside the files goes with them.
  Shell(
      "mkdir /tmp/ext4/tree/@eaDir /tmp/ext4/tree/@eaDir/holes && cd /tmp/ext4/tree/@eaDir && echo icon > "
      "program@TeboResource && echo old > holes/TEBO_thumb && echo nobody > gone@TeboResource");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/tree", "/tmp/btrfs/copy", &options), 0);
  // ext4 makes "lost+found" in its root itself, so this list means that nothing of the tree is
  // left.
  EQUAL(Shell("ls /tmp/ext4"), "lost+found\n");
  // "gone@TeboResource" is missing here although the source had it: metadata whose file doesn't
  // exist is dropped, and it doesn't keep the source folder from going either.
  EQUAL(Shell("cd /tmp/btrfs/copy/@eaDir && grep -r . | sort"), "holes/TEBO_thumb:old\nprogram@TeboResource:icon\n");
  // Removing "@eaDir" changes the modification time of the copy's top folder, so touch -r takes it
  // back from the reference before the trees are compared.
  Shell("rm -r /tmp/btrfs/copy/@eaDir && touch -r /tmp/btrfs/expected /tmp/btrfs/copy");
  CheckSameTree("/tmp/btrfs/copy", "/tmp/btrfs/expected");
}

TEST("a folder that is deeper than a path can say moves to another volume") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  // Each level adds the five bytes of "deep/", so 1200 levels make 6000 bytes, more than the 4096
  // of PATH_MAX.
  constexpr int kLevels = 1200;
  // Goes down one descriptor at a time, so that no long path is ever given to the kernel. With
  // `make` set it creates each level first; without it a missing level makes openat fail, and the
  // steps after it as well. It returns the deepest folder.
  const auto descend = [](const char *top, bool make) {
    Fd folder = Open(top, O_RDONLY | O_DIRECTORY);
    for (int i = 0; i < kLevels; i++) {
      if (make) EQUAL(mkdirat(folder.Get(), "deep", 0755), 0);
      folder = Fd(openat(folder.Get(), "deep", O_RDONLY | O_DIRECTORY | O_CLOEXEC));
    }
    return folder;
  };
  Shell("mkdir /tmp/tree");
  // The file at the very bottom shows later that the move got all the way down, not just that it
  // made the upper folders.
  CHECK(Fd(openat(descend("/tmp/tree", true).Get(), "file", O_CREAT | O_WRONLY, 0644)));
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  EQUAL(TEBOFileCopyDirectory("/tmp/tree", "/tmp/ext4/tree", &options), 0);
  EQUAL(access("/tmp/tree", F_OK), -1);
  // `make` is false here: the levels must have come with the move, otherwise the descent would
  // make what it is to find.
  EQUAL(faccessat(descend("/tmp/ext4/tree", false).Get(), "file", F_OK, 0), 0);
}

TEST("a folder copy goes on after a failure, and ends with the first one") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  for (const int move : {0, 1}) {
    // Four rounds: copy and move, each going on after the failure and stopping at it.
    for (const int stop : {0, 1}) {
      Shell(
          "rm -rf /tmp/source /tmp/ext4/copy && mkdir -p /tmp/source/sub /tmp/ext4/copy/sub && cd /tmp/source && "
          "touch a b z sub/c sub/d && mkdir /tmp/ext4/copy/b");  // a file can't replace a folder
      TEBOCopyArgs options = kKeepAll;
      options.move = move;
      options.stopOnError = stop;
      // A lambda can be used as a plain function pointer only if it captures nothing, so the list
      // it writes to is static. It outlives the round and has to be cleared.
      static std::string failures;
      failures.clear();
      options.failed = [](const char *path, int code) { failures += Format("%s 0x%04X\n", path, code); };
      EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &options), -1);
      EQUAL(TLIBCErrGet(), kErrIsFolder);
      // One report in each of the four rounds, and with the path of the source, not of the folder
      // in its way.
      EQUAL(failures, "/tmp/source/b 0xA200\n");
      const std::string arrived = Shell("cd /tmp/ext4/copy && find . -type f | sort");
      // "b" isn't listed, since the target's "b" is a folder and find looks for files. With
      // stopOnError the number of files that arrive isn't checked.
      if (!stop) EQUAL(arrived, "./a\n./sub/c\n./sub/d\n./z\n");
      // Each file is in one place after a move, and in both after a copy.
      const std::string left = Shell("cd /tmp/source && find . -type f ! -name b | sort");
      if (!move) EQUAL(left, "./a\n./sub/c\n./sub/d\n./z\n");
      // The lists of both sides are joined without removing duplicates: a file that is in both
      // places would show up twice, a lost one not at all. This has to hold when the move stops
      // early too. "b" comes from the source's side.
      if (move)
        EQUAL(Shell("cd /tmp && (cd source; find . -type f; cd ../ext4/copy; find . -type f) | sort"),
              "./a\n./b\n./sub/c\n./sub/d\n./z\n");
    }
  }
}

TEST("a cancelled folder move is no failure, and what has not moved keeps its metadata") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  Shell(
      "mkdir -p /tmp/source/@eaDir && cd /tmp/source && for i in 1 2 3 4 5 6; do echo $i > $i; echo x$i > "
      "@eaDir/$i@TeboEAStream; done");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // Static for the same reason as `failures` above. It is never reset, which is enough for the
  // single call here.
  static int copied;
  options.progress = [](uint64_t, uint64_t) { copied++; };
  // Asks for the end from the third progress report on, so some files have moved by then and
  // others haven't.
  options.cancelled = [] { return copied >= 3 ? 1 : 0; };
  // A cancelled move returns 0 like a finished one; only the error code tells them apart.
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &options), 0);
  EQUAL(TLIBCErrGet(), kErrCancelled);
  const int left = atoi(Shell("cd /tmp/source && ls | wc -l").c_str());
  CHECK(left > 1 && left < 7);  // "@eaDir" is one of them
  // sort -u lets a file count once even if it is on both sides, so this checks that none of the
  // six is lost.
  EQUAL(Shell("cd /tmp && cat source/[1-6] ext4/copy/[1-6] | sort -u | tr -d '\n'"), "123456");
  // Each stream is one line. If four files are left, `left` is 5 with "@eaDir", and their streams
  // must make 4 lines.
  EQUAL(Shell("cd /tmp/source && for i in [1-6]; do cat @eaDir/$i@*; done | wc -l"), Format("%d\n", left - 1));
}

TEST("a folder is filled up as the overwrite mode says") {
  CallAsItself();
  // With 1 the file in the way is replaced, with 0 it is kept and the call succeeds, with -1 it is
  // kept and the call fails.
  const struct {
    int overwrite, result;
    const char *text;
  } cases[] = {{1, 0, "new"}, {0, 0, "old"}, {-1, -1, "old"}};
  for (const auto &each : cases) {
    // "sub/a" is on both sides, "sub/b" only in the source and "kept" only in the target. "full"
    // is a folder on both sides, with different files in it.
    Shell(
        "cd /tmp && rm -rf source copy && mkdir -p source/sub copy/sub && printf new | tee source/sub/a > source/sub/b "
        "&& printf old > copy/sub/a && touch copy/kept && mkdir source/full copy/full && touch source/full/c "
        "copy/full/d");
    TEBOCopyArgs options = kKeepAll;
    options.overwrite = each.overwrite;
    EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/copy", &options), each.result);
    EQUAL(Text("/tmp/copy/sub/a"), each.text);
    // "b" has nothing in its way and arrives in all three modes, also where "a" makes the call
    // fail.
    EQUAL(Text("/tmp/copy/sub/b"), "new");
    // A move of the same, which a rename can't do.
    Shell("rm /tmp/copy/sub/b /tmp/copy/full/c");
    // "b" and "c" were taken out of the target again, so that the move has something to bring.
    options.move = 1;
    EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/copy", &options), each.result);
    EQUAL(Text("/tmp/copy/sub/a"), each.text);
    EQUAL(Text("/tmp/copy/sub/b"), "new");
    // With 0 or -1 "sub/a" is not transferred and stays in the source, and then the source folder
    // has to stay too, including the emptied "full". With 1 the whole source goes.
    EQUAL(access("/tmp/source/sub/a", F_OK) == 0, each.overwrite != 1);
    EQUAL(access("/tmp/source", F_OK) == 0, each.overwrite != 1);
    EQUAL(access("/tmp/source/full", F_OK) == 0, each.overwrite != 1);  // though all that is in it has moved
    CHECK(access("/tmp/source/sub/b", F_OK) != 0 && access("/tmp/copy/kept", F_OK) == 0);
  }
}

TEST("what a power cut has left of a copy isn't taken for one by the next try, which keeps what is there") {
  if (IsEmulated()) TestSkipped("the emulator can't cut a file system off");
  CallAsItself();
  MountNew("ext4", "/tmp/disk");
  // "ends" has 100000 bytes of data and then a hole up to 1M; "begins" has data, a hole up to 900K
  // and data again. Zeros are thus the true content of some files, and can't by themselves mean
  // that a copy is unfinished.
  Shell(
      "mkdir /tmp/photos && cd /tmp/photos && head -c 100000 /dev/urandom | tee 1 2 3 ends begins > /dev/null && "
      "truncate "
      "-s 1M ends && truncate -s 900K begins && cat 1 >> begins");
  MakeFileWithMetadata("/tmp/photos/tagged");
  MakeFileWithMetadata("/tmp/photos/kept");
  EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/tmp/disk/photos", nullptr), 0);
  // Puts this one file on the disk, so that after the cut a whole file lies beside metadata that
  // was not synced.
  Shell("sync /tmp/disk/photos/kept");  // which leaves out what belongs to it
  // As the power goes right after the file system has written its journal, which it does every 5 s.
  uint32_t journalOnly = 1;
  // Shuts the mounted file system down on the spot: what is cached and not yet written is lost,
  // while names and sizes in the journal survive.
  CHECK(ioctl(Open("/tmp/disk", O_RDONLY).Get(), _IOR('X', 125, uint32_t), &journalOnly) == 0);
  // The command succeeds only if the trees differ. Without damage from the cut, the second copy
  // would have nothing to mend and the test would prove nothing.
  Shell("umount /tmp/disk && mount -o loop /tmp/disk.img /tmp/disk && ! diff -r /tmp/photos /tmp/disk/photos");
  EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/tmp/disk/photos", nullptr), 0);
  Shell("diff -r /tmp/photos /tmp/disk/photos");
}

TEST("where files are kept, one gives way that has the time of the other and is only its beginning") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  // The source is "0123456789" with the time 04:05:07.5. "0123" gives way at 07.5, and at 06,
  // which is that time rounded down to an even second, but not at 08. "0124" is no beginning of
  // the source, and "0123456780" is as long as the source but differs in the last byte, so both
  // are kept in spite of the equal time.
  const struct {
    const char *there, *time;  // FAT keeps even seconds
    bool isKept;
  } cases[] = {{"", "2001-02-03 04:05:07.5", false},    {"0123", "2001-02-03 04:05:07.5", false},
               {"0123", "2001-02-03 04:05:06", false},  {"0123", "2001-02-03 04:05:08", true},
               {"0124", "2001-02-03 04:05:07.5", true}, {"0123456780", "2001-02-03 04:05:07.5", true}};
  for (const int move : {0, 1}) {
    // The first folder is the one that holds the source, the second is on another volume.
    for (const std::string folder : {"/tmp", "/tmp/ext4"}) {
      for (const auto &[there, time, isKept] : cases) {
        // touch comes after printf in both places, since writing sets the time anew.
        Shell(
            Format("cd /tmp && printf 0123456789 > a && touch -d '2001-02-03 04:05:07.5' a && cd %s && printf '%s' > b "
                   "&& touch -d '%s' b",
                   folder.c_str(), there, time));
        // The fields that aren't named are zero, so `overwrite` is 0, the mode that keeps what is
        // there.
        const TEBOCopyArgs options = {.move = move};
        EQUAL(TEBOFileCopy("/tmp/a", (folder + "/b").c_str(), &options), 0);
        EQUAL(Text(folder + "/b"), isKept ? there : "0123456789");
        // A move takes the source away only if its content has arrived; when the target is kept,
        // the source is too.
        EQUAL(access("/tmp/a", F_OK) == 0, isKept || !move);
      }
    }
  }
}

TEST("links that lie in a folder lead no copy out of it") {
  CallAsItself();
  // In the target "file" and "sub" are links to "outside". Following the first would overwrite
  // outside/file, following the second would create outside/inner.
  Shell(
      "cd /tmp && mkdir -p source/sub copy outside && echo new | tee source/file > source/sub/inner && "
      "echo old > outside/file && ln -s ../outside/file copy/file && ln -s ../outside copy/sub");
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/copy", &kKeepAll), -1);
  EQUAL(TLIBCErrGet(), kErrNoFolder);  // the link "sub" is no folder
  // "outside" still has just its old file. The link "file" was itself replaced by a regular file,
  // while the link "sub" made the call fail.
  EQUAL(Shell("cd /tmp && grep -r . outside && cat copy/file && stat -c %F copy/file"),
        "outside/file:old\nnew\nregular file\n");
}

TEST("a folder can't be copied into itself") {
  CallAsItself();
  // "source2" begins with the name of the source but lies beside it, so comparing paths as mere
  // text would refuse it wrongly. "link" leads into the source under a name that doesn't show it.
  Shell("mkdir -p /tmp/source/sub /tmp/source2 && touch /tmp/source/file && ln -s source/sub /tmp/link");
  for (const char *target : {"/tmp/source/copy", "/tmp/source/sub/copy", "/tmp/link/copy"})
    EQUAL(TEBOFileCopyDirectory("/tmp/source", target, nullptr), -1);
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/source2/copy", nullptr), 0);
  // Nor where a link or another mount leads into it; and what is mounted in the source may lead to the target.
  Shell("cd /tmp && mkdir bound && mount --bind source/sub bound");
  // Here the target itself is the link or the mount, or lies below the mount, and no text in the
  // path tells that it is in the source.
  for (const char *target : {"/tmp/link", "/tmp/bound", "/tmp/bound/copy"})
    EQUAL(TEBOFileCopyDirectory("/tmp/source", target, nullptr), -1);
  // The refused calls must not have made even an empty target folder in the source.
  EQUAL(Shell("cd /tmp/source && find | sort"), ".\n./file\n./sub\n");
  // Now the source's "sub" is the target itself, so going down into it would copy the target into
  // itself.
  Shell("mkdir /tmp/target && mount --bind /tmp/target /tmp/source/sub");
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/target", nullptr), -1);
  // "file" has arrived, but there is no "sub": the call failed without going down into the mount.
  EQUAL(Shell("cd /tmp/target && find | sort"), ".\n./file\n");
}

TEST("a folder is copied over an older one with little room or few descriptors left") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4", "60M");
  // 120 files of 300k are about 35 MiB. The old and the new ones together would need about 70 MiB
  // on a volume of 60M, so old files have to give up their room while the copy goes on.
  Shell(
      "mkdir /tmp/source /tmp/ext4/copy && cd /tmp/source && for i in $(seq 120); do head -c 300k /dev/urandom > $i; "
      "head -c 300k /dev/zero > /tmp/ext4/copy/$i; done; sync");
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &kKeepAll), 0);
  // Leaves 120 empty files in the target, so that the next copy again finds one in the way of
  // each.
  Shell("diff -r /tmp/source /tmp/ext4/copy && rm -r /tmp/ext4/copy/* && touch $(seq -f /tmp/ext4/copy/%g 120)");
  rlimit limit;
  CHECK(getrlimit(RLIMIT_NOFILE, &limit) == 0);
  // Lowers just the soft limit. With 64 descriptors for 120 files, the copy can't hold one open
  // for each until its end.
  limit.rlim_cur = 64;
  CHECK(setrlimit(RLIMIT_NOFILE, &limit) == 0);
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &kKeepAll), 0);
  Shell("diff -r /tmp/source /tmp/ext4/copy");
}

TEST("the system's hidden folders and names with ._ are left out, and keep a moved folder") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  Shell("cd /tmp && mkdir -p source/@tmp source/@ShareBin source/sub && touch source/._a source/a source/sub/b");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  EQUAL(TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &options), 0);
  EQUAL(Shell("cd /tmp/ext4/copy && find | sort"), ".\n./a\n./sub\n./sub/b\n");
  // The entries that are left out stay where they were. They keep the source folder, yet the move
  // returned 0.
  EQUAL(Shell("cd /tmp/source && find | sort"), ".\n./._a\n./@ShareBin\n./@tmp\n");
}

TEST("on btrfs a copy shares its blocks with the source, also in another subvolume") {
  CallAsItself();
  MountNew("btrfs", "/tmp/btrfs");
  Shell(
      "cd /tmp/btrfs && btrfs subvolume create other > /dev/null && mkdir source && head -c 20M /dev/urandom > "
      "source/a");
  EQUAL(TEBOFileCopyDirectory("/tmp/btrfs/source", "/tmp/btrfs/copy", &kKeepAll), 0);
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // A rename can't cross from one subvolume to another, so this move has to copy and then delete.
  EQUAL(TEBOFileCopyDirectory("/tmp/btrfs/copy", "/tmp/btrfs/other/copy", &options), 0);
  // sync writes the extents out before their sharing is counted.
  Shell("cd /tmp/btrfs && cmp source/a other/copy/a && test ! -e copy && sync");
  // The columns are the total and the exclusive bytes: 20 * 1024 * 1024 = 20971520 in all, and
  // none that belong to this file alone.
  EQUAL(Shell("btrfs filesystem du --raw /tmp/btrfs/other/copy/a | awk 'NR == 2 { print $1, $2 }'"), "20971520 0\n");
  // Also over what is there, which no rename does.
  EQUAL(TEBOFileCopyDirectory("/tmp/btrfs/source", "/tmp/btrfs/other/copy", &options), 0);
  EQUAL(access("/tmp/btrfs/source", F_OK), -1);
}

TEST("a folder move killed at any system call loses nothing and leaves no piece") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  // The paths below are relative to /tmp, also for the shell commands.
  CHECK(chdir("/tmp") == 0);
  const std::string text(300000, 'x'), old = "old";
  const struct {
    const char *source, *target;
    bool replaces;
  } files[] = {
      {"source/a", "ext4/copy/a", true}, {"source/b", "ext4/copy/b", true}, {"source/sub/c", "ext4/copy/sub/c", false}};
  const auto write = [](const char *path, const std::string &content) {
    CHECK(WriteAll(Open(path, O_WRONLY | O_CREAT).Get(), content));
  };
  // "a" and "sub/c" are one file with two names. "a" and "b" meet an old file in the target, while
  // "sub" doesn't exist there yet.
  const auto prepare = [&] {
    Shell("rm -rf source ext4/copy && mkdir -p source/sub ext4/copy && ln -s c source/sub/link");
    write("source/a", text);
    write("source/b", text);
    CHECK(link("source/a", "source/sub/c") == 0);
    for (const auto &each : files)
      if (each.replaces) write(each.target, old);
  };
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  prepare();
  KillAtEachCall([&] { return TEBOFileCopyDirectory("source", "ext4/copy", &options) == 0; },
                 [&](bool ended) {
                   for (const auto &each : files) {
                     const auto left = ReadFile(each.source), moved = ReadFile(each.target);
                     // The source is either gone or complete, never cut short.
                     CHECK(!left || left == text);
                     // The target has the whole new text, or else the source is still there and
                     // the target is as before: "old" for "a" and "b", nothing for "sub/c".
                     CHECK(moved == text || (left && (each.replaces ? moved == old : !moved)));
                   }
                   struct stat status;
                   CHECK(lstat("source/sub/link", &status) == 0 || lstat("ext4/copy/sub/link", &status) == 0);
                   CHECK(!ended || access("source", F_OK) != 0);
                   // The killed move has changed both sides, so the next one needs them made anew.
                   prepare();
                 });
}

TEST("what is no folder never replaces one when it moves, nor a file that is to stay") {
  CallAsItself();
  MountNew("ext4", "/srv");
  // "new/2023" is a file while "photos/2023" is a folder, so a file, a link and the content of a
  // moved folder each meet a folder. The last two cases aim at the file a.jpg with `overwrite` 0,
  // which must stay.
  const struct {
    int (*copy)(const char *, const char *, const TEBOCopyArgs *);
    const char *source, *target;
    int overwrite, code;
  } cases[] = {
      {TEBOFileCopy, "/srv/new/2023", "/srv/photos/2023", 1, kErrIsFolder},
      {TEBOFileCopy, "/srv/link", "/srv/photos/2023", 1, kErrIsFolder},
      {TEBOFileCopyDirectory, "/srv/new", "/srv/photos", 1, kErrIsFolder},
      {TEBOFileCopyDirectory, "/srv/link", "/srv/photos/2023/a.jpg", 0, kErrNoFolder},
      {TEBOFileCopyDirectory, "/srv/new/2023", "/srv/photos/2023/a.jpg", 0, kErrStep},
  };
  for (const auto &[copy, source, target, overwrite, code] : cases) {
    Shell("cd /srv && rm -rf * && mkdir -p photos/2023 && ln -s new link && echo birthday > photos/2023/a.jpg");
    MakeFileWithMetadata("/srv/new/2023");
    // Lists a checksum for each file, metadata included, so a changed stream is noticed as well as
    // a missing file.
    const auto list = [] { return Shell("cd /srv && find . -type f -exec cksum {} + | sort"); };
    const std::string before = list();
    const TEBOCopyArgs move = {.overwrite = overwrite, .move = 1};
    EQUAL(copy(source, target, &move), -1);
    EQUAL(TLIBCErrGet(), code);
    EQUAL(list(), before);
  }
}

TEST("what is in a folder moves to the one above, also what is in another one of its name") {
  CallAsItself();
  MountNew("ext4", "/srv");
  // In the first case web/a/x goes to a/x, and web/web/a/x to web/a/x, the very place that the
  // first has to leave before. The source folder "web" is thus also a target, and the order of the
  // moves matters.
  const struct {
    const char *make, *source;
    int result;
    const char *left;
  } cases[] = {
      {"mkdir -p web/web/a web/a && echo inner > web/web/a/x && echo outer > web/a/x", "web", 0,
       "a/x:outer\nweb/a/x:inner\n"},
      {"mkdir -p a/b/a/b/c a/b/c && echo inner > a/b/a/b/c/x && echo outer > a/b/c/x", "a/b", 0,
       "a/b/c/x:inner\nc/x:outer\n"},
      {"mkdir -p a/b/a/b/a/b/c a/b/a/b/c a/b/c c && echo 0 > c/x && echo 3 > a/b/a/b/a/b/c/x && echo 2 > a/b/a/b/c/x "
       "&& echo 1 > "
       "a/b/c/x",
       "a/b", 0, "a/b/a/b/c/x:3\na/b/c/x:2\nc/x:1\n"},
      {"mkdir -p web/web web/a && echo outer > web/a/x", "web", 0, "a/x:outer\nweb\n"},
      {"mkdir -p web/web/web/a web/web/a web/web/web/b web/web/b && for i in a b; do echo 3 > web/web/web/$i/x; echo 2 "
       "> "
       "web/web/$i/x; done",
       "web", 0, "web/a/x:2\nweb/b/x:2\nweb/web/a/x:3\nweb/web/b/x:3\n"},
      {"mkdir -p web/web/web", "web", 0, "web/web\n"},
      // What can't move isn't replaced either.
      {"mkdir -p web/web a && echo inner > web/web/a && echo outer > web/a", "web", -1,
       "a\nweb/a:outer\nweb/web/a:inner\n"},
      {"mkdir -p web/web/b web/b b/a && echo inner > web/web/b/a && echo outer > web/b/a", "web", -1,
       "b/a\nweb/b/a:outer\nweb/web/b/a:inner\n"},
  };
  for (const auto &[make, source, result, left] : cases) {
    Shell(std::string("cd /srv && rm -rf * && ") + make);
    // `overwrite` is 1, yet in the failing cases "outer" must survive: a folder keeps it from
    // moving up, and "inner", which would take its place, has to stay too.
    const TEBOCopyArgs move = {.overwrite = 1, .move = 1};
    EQUAL(TEBOFileCopyDirectory((std::string("/srv/") + source).c_str(), "/srv", &move), result);
    // grep shows the files with their content, find adds the empty folders, which grep would pass
    // over.
    EQUAL(Shell("cd /srv && { grep -r .; find * -type d -empty; } | sort"), left);
  }
}
