/*
 * Copies and moves single files with TEBOFileCopy, and folders where they must behave alike, and
 * checks the result, the error code and what is left on both sides. The thread through the cases
 * is that the old target or the new one is there whole, and that a move gives up its source only
 * when all has arrived. Targets in /tmp/ext4 lie on another file system than /tmp, so a move there
 * has to copy, while one within /tmp can rename. TEBOCopyFileExI is used where a case has to claim
 * file system types that the folders don't have.
 */
#include <tebosdk/fs.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"

TEST("what stands at the destination is replaced, kept, or a failure") {
  CallAsItself();
  // With overwrite 1 the target is replaced, with 0 it is kept and the call succeeds, and with -1
  // the call fails. A callback for a new name comes before the last two. A source of nullptr means
  // that it must be gone: a move that kept the old target leaves its source, too.
  const struct {
    int overwrite, move;
    bool renamed;  // by the callback
    int result, code;
    const char *text, *source;
  } cases[] = {
      {1, 0, false, 0, 0, "new", "new"},
      {0, 0, false, 0, 0, "old", "new"},
      {-1, 0, false, -1, kErrTargetExists, "old", "new"},
      {0, 0, true, 0, 0, "old", "new"},
      {-1, 0, true, 0, 0, "old", "new"},
      {1, 1, false, 0, 0, "new", nullptr},
      {0, 1, false, 0, 0, "old", "new"},
      {-1, 1, false, -1, kErrTargetExists, "old", "new"},
      {0, 1, true, 0, 0, "old", nullptr},
      {-1, 1, true, 0, 0, "old", nullptr},
  };
  MountNew("ext4", "/tmp/ext4");
  // The source is in /tmp, so the first round stays on one file system and the second goes to
  // another.
  for (const std::string folder : {"/tmp", "/tmp/ext4"}) {
    for (const auto &each : cases) {
      Shell("cd " + folder + " && rm -f 'a (1).txt' && printf new > /tmp/source && printf old > a.txt");
      TEBOCopyArgs options{};
      options.overwrite = each.overwrite;
      options.move = each.move;
      options.newName = each.renamed ? Default_GenerateNewName : nullptr;
      // The error code outlasts a call, so without this a success would be checked against the
      // code of the case before.
      TLIBCErrSetEx(0, "", 0);
      EQUAL(TEBOFileCopy("/tmp/source", (folder + "/a.txt").c_str(), &options), each.result);
      EQUAL(TLIBCErrGet(), each.code);
      EQUAL(Text(folder + "/a.txt"), each.text);
      EQUAL(ReadFile("/tmp/source").value_or("gone"), each.source ? each.source : "gone");
      if (each.renamed) EQUAL(Text(folder + "/a (1).txt"), "new");
    }
  }
}

TEST("a file copied or moved onto itself stays") {
  Put("/tmp/a", "text");
  // The bind mount gives the same file a second path on what looks like another mount. Renaming
  // between the two fails, and copying over would destroy the source.
  Shell("ln -s a /tmp/link && mkdir /tmp/b && mount --bind /tmp /tmp/b");
  TEBOCopyArgs options{};
  options.overwrite = 1;
  for (const int move : {0, 1}) {
    options.move = move;
    for (const char *path : {"/tmp/a", "/tmp/b/a"}) EQUAL(TEBOFileCopy("/tmp/a", path, &options), 0);
    EQUAL(Text("/tmp/a"), "text");
  }
  options.move = 0;
  // The target is a link to the source, so writing through it would be writing the file onto
  // itself.
  EQUAL(TEBOFileCopy("/tmp/a", "/tmp/link", &options), 0);
  EQUAL(Shell("cd /tmp && cat a link && readlink link"), "texttexta\n");
}

TEST("what is copied or moved onto itself stays its owner's, with what other programs keep of it") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  // 1030:101 is not the owner that a new copy gets by default, so a file that was made anew would
  // show.
  Shell(
      "cd /tmp/ext4 && mkdir -p photos/sub photos/@eaDir/sub @eaDir/photos @eaDir/a && echo text | tee a photos/sub/b "
      "@eaDir/photos/x @eaDir/a/x photos/@eaDir/sub/x && chown -R 1030:101 a photos @eaDir");
  // Times are left out on purpose; path, owner, mode and size must stay.
  const auto list = [] { return Shell("cd /tmp/ext4 && find . -printf '%p %U %m %s\\n' | sort"); };
  const std::string before = list();
  for (const int move : {0, 1})
    for (const int olderStreams : {0, 1}) {
      const TEBOCopyArgs options = {.overwrite = 1, .move = move, .eaOption = olderStreams};
      EQUAL(TEBOFileCopyDirectory("/tmp/ext4/photos", "/tmp/ext4/photos", &options), 0);
      EQUAL(TEBOFileCopy("/tmp/ext4/a", "/tmp/ext4/a", &options), 0);
      EQUAL(list(), before);
    }
}

TEST("a link that is named as the destination stays one") {
  CallAsItself();
  Put("/tmp/source", "new");
  Put("/tmp/real/file", "old");
  Shell("ln -s real/file /tmp/link");
  TEBOCopyArgs options{};
  options.overwrite = 1;
  EQUAL(TEBOFileCopy("/tmp/source", "/tmp/link", &options), 0);
  // The new text went through the link into real/file. It has no line end, so readlink's output
  // follows at once.
  EQUAL(Shell("cat /tmp/real/file && readlink /tmp/link"), "newreal/file\n");
  CHECK(TEBOFileCopy("/tmp/source", "/dev/null", &options) < 0);
  EQUAL(Shell("stat -c %F /dev/null"), "character special file\n");
}

TEST("a link replaces nothing that it leads to") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  for (const int move : {0, 1}) {
    for (const std::string links : {"/tmp/links", "/tmp/ext4/links"}) {
      Shell("cd /tmp && rm -rf links ext4/links photos && mkdir photos && echo text > photos/a");
      Shell(Format("mkdir %s && ln -s /tmp/photos/a %s", links.c_str(), links.c_str()));
      const TEBOCopyArgs options = {.overwrite = 1, .move = move};
      // Were photos/a replaced by this link, the link would lead to itself and the text would be
      // lost. The call succeeds and leaves both.
      EQUAL(TEBOFileCopy((links + "/a").c_str(), "/tmp/photos/a", &options), 0);
      EQUAL(TEBOFileCopyDirectory(links.c_str(), "/tmp/photos", &options), -1);
      EQUAL(Text("/tmp/photos/a") + Text(links + "/a"), "text\ntext\n");
    }
  }
}

TEST("owners are kept, given, or the appliance's own") {
  CallAsItself();
  Shell("touch /tmp/a && chown 5:6 /tmp/a && chmod 6750 /tmp/a");
  // Without keepOwner a copy drops the set-user-ID and set-group-ID bits, so 6750 becomes 750: a
  // program must not run as an owner it was merely given. A move with uid and gid does the same.
  const struct {
    TEBOCopyArgs options;
    const char *owner;
  } cases[] = {{{}, "1024:100 750\n"},
               {{.uid = 7, .gid = 8}, "7:8 750\n"},
               {{.keepOwner = 1, .uid = 7, .gid = 8}, "5:6 6750\n"},
               {{.move = 1, .uid = 7, .gid = 8}, "7:8 750\n"}};
  for (const auto &each : cases) {
    EQUAL(TEBOFileCopy("/tmp/a", "/tmp/b", &each.options), 0);
    EQUAL(Shell("stat -c '%u:%g %a' /tmp/b && rm /tmp/b"), each.owner);
  }
}

TEST("a full disk leaves the old file and the source") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4", "20M");
  Shell("head -c 30M /dev/urandom > /tmp/source && echo old > /tmp/ext4/a");
  for (const int move : {0, 1}) {
    for (const char *path : {"/tmp/ext4/a", "/tmp/ext4/b"}) {
      TEBOCopyArgs options{};
      options.overwrite = 1;
      options.move = move;
      EQUAL(TEBOFileCopy("/tmp/source", path, &options), -1);
      EQUAL(TLIBCErrGet(), kErrNoSpace);
    }
    // The list shows that no half-written file stays beside the old one. 31457280 bytes are the
    // whole 30M, so a failed move kept its source, too.
    EQUAL(Shell("cd /tmp/ext4 && ls -A && cat a && stat -c %s /tmp/source"), "a\nlost+found\nold\n31457280\n");
  }
}

TEST("what belongs to a file finds room with it, or the next try copies the file") {
  CallAsItself();
  MountNew("ext4", "/srv/full", "20M");
  MountNew("btrfs", "/srv/btrfs", "200M");
  for (const int move : {0, 1}) {
    for (const bool isFolder : {false, true}) {
      Shell("rm -rf /srv/btrfs/fonts");
      MakeFileWithMetadata("/srv/btrfs/fonts/Times");
      const auto copy = [&] {
        // Nothing here allows overwriting, so the second try copies the file just because the
        // first one left nothing in its place.
        const TEBOCopyArgs options = {.move = move};
        return isFolder ? TEBOFileCopyDirectory("/srv/btrfs/fonts", "/srv/full", &options)
                        : TEBOFileCopy("/srv/btrfs/fonts/Times", "/srv/full/Times", &options);
      };
      const std::string resource = "/srv/btrfs/fonts/@eaDir/Times@TeboResource";
      // With 18M more the resource no longer fits on the 20M disk, while the file itself would.
      // The small one is kept for the second try.
      Shell("f=" + resource + "; cp $f /tmp/small && head -c 18M /dev/urandom >> $f");
      EQUAL(copy(), -1);
      EQUAL(TLIBCErrGet(), kErrNoSpace);
      // The file must not arrive without its metadata: the target has no files at all, and the
      // source is whole.
      EQUAL(Shell("find /srv/full -type f; cat /srv/btrfs/fonts/Times"), "text");
      Shell("cp /tmp/small " + resource);
      EQUAL(copy(), 0);
      // The fork follows the Finder info directly, so strings prints both as one line. A copy
      // leaves three files at the source, the file and its two in @eaDir, and a move leaves none.
      EQUAL(
          Shell("cd /srv/full && cat Times && strings -n 5 @eaDir/Times@TeboResource | tail -1; find /srv/btrfs -type f"
                " | wc -l"),
          std::string("textTEXTedit________________________fork\n") + (move ? "0\n" : "3\n"));
      Shell("rm -rf /srv/full/*");
    }
  }
  // What the new file system can't hold is left out of a copy, and keeps a moved file.
  Shell("cd /srv/btrfs && echo 1 > a && setfattr -n user.large -v $(printf 'x%.0s' $(seq 6000)) a");
  // ext4 keeps a file's attributes in its inode and one block, where 6000 bytes find no place,
  // while btrfs takes them.
  for (const int move : {0, 1}) {
    const TEBOCopyArgs options = {.overwrite = 1, .move = move};
    // The expected result is 0 for the copy and -1 for the move, which would otherwise lose the
    // attribute for good.
    EQUAL(TEBOFileCopy("/srv/btrfs/a", "/srv/full/a", &options), -move);
  }
  EQUAL(Shell("cat /srv/full/a /srv/btrfs/a"), "1\n1\n");
}

TEST("a \"._\" file that nobody can read holds up no copy, and goes with no move") {
  CallAsItself();
  Shell("mkdir /tmp/fat /tmp/to && cd /tmp/fat && echo 1 > a && echo 'no metadata, but notes of my own' > ._a");
  for (const int move : {0, 1}) {
    const TEBOCopyArgs options = {.overwrite = 1, .move = move};
    // /tmp/fat is an ordinary folder. Naming the source FS_VFAT is what makes "._a" count as
    // metadata of "a".
    EQUAL(TEBOCopyFileExI("/tmp/fat/a", "/srv/a", &options, FS_VFAT, FS_EXT4, 0, nullptr), -move);
    EQUAL(Shell("cat /srv/a /tmp/fat/a; ls -A /tmp/fat"), "1\n1\n._a\na\n");
  }
}

TEST("a remote place that takes no metadata gets the file all the same") {
  CallAsItself();
  MakeFileWithMetadata("/tmp/a");
  // A plain file where the folder for metadata should be makes any attempt to store it fail.
  Put("/srv/@eaDir", "in the way");
  const TEBOCopyArgs options = {};
  // The same copy fails when the target is called ext4 and succeeds when it is called FS_GVFS,
  // with the text alone.
  EQUAL(TEBOCopyFileExI("/tmp/a", "/srv/a", &options, FS_BTRFS, FS_EXT4, 0, nullptr), -1);
  EQUAL(TEBOCopyFileExI("/tmp/a", "/srv/a", &options, FS_BTRFS, FS_GVFS, 0, nullptr), 0);
  EQUAL(Text("/srv/a"), "text");
}

TEST("a file that is renamed into a folder without room for its metadata stays with that") {
  CallAsItself();
  MountNew("ext4", "/srv", "8M");
  MakeFileWithMetadata("/srv/from/a");
  // After cat has taken the blocks, thousands of folders use up the rest. It is done twice, as a
  // sync can free a little again. These commands are meant to fail, so the script ends with ":".
  // The file to/b makes the target a folder that has to be filled up entry by entry.
  Shell(
      "cp -r /srv/from /tmp/before; cd /srv; mkdir to full; touch to/b; cat /dev/zero > full/0; for i in 1 2; do sync; "
      "seq -f full/$i.%g 3000 | xargs mkdir; done 2> /dev/null; :");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  EQUAL(TEBOFileCopyDirectory("/srv/from", "/srv/to", &options), -1);
  // The rename was undone with the metadata still in place. Removing full makes room for the
  // second try.
  Shell("diff -r /tmp/before /srv/from && rm -r /srv/full");
  EQUAL(TEBOFileCopyDirectory("/srv/from", "/srv/to", &options), 0);
  Shell("rm /srv/to/b; diff -r /tmp/before /srv/to");
}

TEST("a large file is not begun when it can't fit, but holes take no room") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4", "100M");
  // The full file has 128 MiB and one byte, too much for a disk of 100M, and its blocks are really
  // allocated. The other claims 10G and has none.
  Shell("cd /tmp && truncate -s 10G holes && fallocate -l 134217729 full");
  static uint64_t steps;
  const TEBOCopyArgs options = {.progress = [](uint64_t, uint64_t) { steps++; }};
  EQUAL(TEBOFileCopy("/tmp/full", "/tmp/ext4/full", &options), -1);
  EQUAL(TLIBCErrGet(), kErrNoSpace);
  // No progress was told, so the lack of room was seen before the first piece was written.
  EQUAL(steps, 0);
  EQUAL(TEBOFileCopy("/tmp/holes", "/tmp/ext4/holes", &options), 0);
  // No blocks are used at the target: the hole was kept as a hole, not written as zeros.
  EQUAL(Shell("stat -c '%s %b' /tmp/ext4/holes"), "10737418240 0\n");
}

TEST("a cancelled copy is no failure and leaves the old file") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  Shell("head -c 20M /dev/urandom > /tmp/source && echo old > /tmp/ext4/a");
  static uint64_t copied;
  for (const int move : {0, 1}) {
    copied = 0;
    const TEBOCopyArgs options = {.overwrite = 1,
                                  .move = move,
                                  .progress = [](uint64_t, uint64_t done) { copied = done; },
                                  .cancelled = [] { return copied > 0 ? 1 : 0; }};
    // The result is 0 as after a full copy, so a caller has to look at the error code to tell them
    // apart.
    EQUAL(TEBOFileCopy("/tmp/source", "/tmp/ext4/a", &options), 0);
    EQUAL(TLIBCErrGet(), kErrCancelled);
    // The callback asks to stop as soon as progress is told, which happens after 8 MiB of the 20
    // MiB.
    EQUAL(copied, 8 << 20);
    EQUAL(Shell("cd /tmp/ext4 && ls -A && cat a && stat -c %s /tmp/source"), "a\nlost+found\nold\n20971520\n");
  }
}

TEST("a file killed at any system call is the old one or the new one, and a move keeps it") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  const std::string text(300000, 'x');
  const char source[] = "/tmp/source", target[] = "/tmp/ext4/a";
  for (const int move : {0, 1}) {
    for (const bool exists : {true, false}) {
      // A round may have moved the source away or replaced the target, so both are put back before
      // the next one.
      const auto prepare = [&] {
        unlink(target);
        CHECK(WriteAll(Open(source, O_WRONLY | O_CREAT).Get(), text));
        if (exists) CHECK(WriteAll(Open(target, O_WRONLY | O_CREAT).Get(), "old"));
      };
      TEBOCopyArgs options{};
      options.overwrite = 1;
      options.move = move;
      prepare();
      KillAtEachCall([&] { return TEBOFileCopy(source, target, &options) == 0; },
                     [&](bool ended) {
                       const auto from = ReadFile(source), to = ReadFile(target);
                       // The new text has to be whole. Until the work has ended, the old file, or
                       // none if there was none, will do as well, but then the source must be
                       // complete.
                       CHECK(to == text || (!ended && from == text && to.value_or("old") == "old"));
                       // A source that is gone is allowed in a move alone, and by the check above
                       // the target then has the text.
                       CHECK(from ? from == text : move == 1);
                       if (ended) CHECK(from.has_value() == (move == 0));
                       prepare();
                     });
    }
  }
}

TEST("a source that changes while it is moved stays") {
  CallAsItself();
  MountNew("ext4", "/tmp/ext4");
  // The progress callback can't capture the loop's variable, so the command is handed over here.
  static const char *change;
  // The second one keeps the size, and comes within the same second.
  for (const char *each : {"echo more >> source", "echo more > source; truncate -s 20M source; touch -d @1.2 source"}) {
    change = each;
    // The time is 1.1 and the second change sets 1.2, so comparing whole seconds or sizes would
    // miss it.
    Shell("cd /tmp; rm -f ext4/a; head -c 20M /dev/urandom > source; touch -d @1.1 source");
    const TEBOCopyArgs options = {.move = 1,
                                  .progress = [](uint64_t, uint64_t) { Shell(std::string("cd /tmp; ") + change); }};
    EQUAL(TEBOFileCopy("/tmp/source", "/tmp/ext4/a", &options), -1);
    EQUAL(access("/tmp/source", F_OK), 0);
  }
}

TEST("a file that somebody has open for writing stays when it is moved, and so does its folder") {
  CallAsItself();
  const std::pair<const char *, const char *> volumes[] = {{"ext4", "/tmp/one"}, {"btrfs", "/tmp/two"}};
  for (const auto &[type, folder] : volumes) MountNew(type, folder, "200M");
  for (const std::string from : {"/tmp/one", "/tmp/two"}) {
    const std::string to = from == "/tmp/one" ? "/tmp/two" : "/tmp/one";
    // Both functions have the same signature, so the type of the first pair also fits the second.
    for (const auto &[move, name] : {std::pair(&TEBOFileCopy, "/box"), {&TEBOFileCopyDirectory, "/folder"}}) {
      const std::string file = from + name + (move == TEBOFileCopy ? "" : "/box");
      Put(file, "begun");
      const TEBOCopyArgs options = {.overwrite = 1, .move = 1};
      {
        // The writer is open during this block alone, so the same move fails within it and
        // succeeds after it.
        const Fd writer = Open(file.c_str(), O_WRONLY | O_APPEND);
        EQUAL(move((from + name).c_str(), (to + name).c_str(), &options), -1);
        // The program goes on writing through its old descriptor. Had the file been moved, these
        // words would have gone to a deleted one.
        CHECK(WriteAll(writer.Get(), ", and ended"));
      }
      EQUAL(Text(file), "begun, and ended");
      // A reader changes nothing in the file, so it doesn't hold up the move.
      const Fd reader = Open(file.c_str(), O_RDONLY);
      EQUAL(move((from + name).c_str(), (to + name).c_str(), &options), 0);
      EQUAL(Text(to + file.substr(from.size())), "begun, and ended");
      EQUAL(access((from + name).c_str(), F_OK), -1);
    }
  }
}

TEST("what can't be brought to the disk replaces nothing, and a move keeps it") {
  CallAsItself();
  // The test starts itself again under strace, and that inner run gets here: it makes one move and
  // prints the result and code, which the outer run compares.
  if (const char *fault = getenv("FAULT")) {
    TEBOCopyArgs options{};
    options.overwrite = 1;
    options.move = 1;
    // The first letter of FAULT picks the kind of move: "f" a file, "d" a folder to a new place,
    // and "r" a folder into one that exists and has an old "a".
    const int result = *fault == 'f'   ? TEBOFileCopy("/tmp/source/a", "/tmp/ext4/a", &options)
                       : *fault == 'd' ? TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4/copy", &options)
                                       : TEBOFileCopyDirectory("/tmp/source", "/tmp/ext4", &options);
    printf("%d 0x%04X", result, TLIBCErrGet());
    return;
  }
  NeedsTracing();
  MountNew("ext4", "/tmp/ext4");
  Shell("mkdir /tmp/source && echo new > /tmp/source/a && echo old > /tmp/ext4/a");
  for (const char *fault : {"FAULT=f strace -o /dev/null -e inject=fsync:error=EIO",
                            "FAULT=replace strace -o /dev/null -e inject=fsync:error=EIO",
                            "FAULT=d strace -o /dev/null -e inject=syncfs:error=EIO"}) {
    // The inner run is chosen by the full name of this test, so the text here must change along
    // with the title. Leak detection is off because it doesn't work in a process that is traced.
    EQUAL(Shell(Format("ASAN_OPTIONS=detect_leaks=0 %s %s \"copy/file: what can't be brought to the disk replaces "
                       "nothing, and a move keeps it\"",
                       fault, CaseCommand().c_str())),
          "-1 0x6C00");
    // No round changes anything, so the next one can start without setting the files up again.
    EQUAL(Shell("cat /tmp/source/a /tmp/ext4/a"), "new\nold\n");
  }
}
