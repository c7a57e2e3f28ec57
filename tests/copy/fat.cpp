/*
 * Copies and moves files and folders to, from and within FAT and exFAT, whose limits drive the
 * cases: names that differ in case are one, some characters are not allowed, times are coarse, and
 * a FAT file has to stay below 4 GiB. Metadata that lies in @eaDir elsewhere lies in "._" files
 * there. What can't be held is renamed, left out of a copy, or kept at the source by a move. The
 * cases run in order on one file system, so later steps build on what earlier ones left.
 */
#include "tests/copy/copy_test.h"

KERNEL_TEST("FAT gets what it can hold, and a move keeps the rest") {
  Shell("modprobe -a loop vfat");
  MountNew("vfat", "/tmp/fat", "100M");
  MountNew("ext4", "/tmp/ext4");
  Shell(
      "cd /tmp/ext4 && mkdir -p plain/sub odd && head -c 3M /dev/urandom > plain/large && echo a > plain/sub/a.txt && "
      "touch -d '2001-02-03 04:05:06' plain/sub/a.txt && touch plain/empty && chmod 0444 plain/empty");
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/plain", "/tmp/fat/copy", &kKeepAll), 0);
  // cp writes its copy to the same FAT, so both lose the same owners, modes and fractions of time
  // and can be compared.
  Shell("cp -a /tmp/ext4/plain /tmp/fat/expected");
  CheckSameTree("/tmp/fat/copy", "/tmp/fat/expected");

  Shell(
      "cd /tmp/ext4/odd && echo 1 > 'a:b?' && echo 2 > readme && echo 3 > README && ln -s readme link && mkdir 'c|d' "
      "&& "
      "echo 4 > 'c|d/e'");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // This fails since two things can't go: the link, and one of readme and README.
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/odd", "/tmp/fat/odd", &options), -1);
  // The characters FAT refuses become "-". Whichever readme came first is on FAT and the other is
  // still at the source, so the two are sorted before they are compared.
  EQUAL(Shell("cd /tmp/fat/odd && cat a-b- c-d/e && cat readme /tmp/ext4/odd/[rR]* | sort"), "1\n4\n2\n3\n");
  EQUAL(Shell("cd /tmp/ext4/odd && ls | wc -l && readlink link"), "2\nreadme\n");

  // Within the file system a name is made safe, too, and what belongs to a file goes with it.
  Shell("cd /tmp/fat && echo icon > copy/sub/._a.txt");
  // The options still say move, so this is a rename, and "._a.txt" has to follow under the new
  // safe name.
  EQUAL(TEBOFileCopy("/tmp/fat/copy/sub/a.txt", "/tmp/fat/new:name", &options), 0);
  EQUAL(Shell("cd /tmp/fat && cat new-name ._new-name && ls copy/sub"), "a\nicon\n");

  // A name whose case changes is the same one, and what belongs to it stays.
  Shell(
      "cd /tmp/fat && mkdir -p web/Photos web/@eaDir/A.JPG web/@eaDir/Photos && echo 1 | tee web/A.JPG web/._A.JPG "
      "web/Photos/b web/@eaDir/A.JPG/x > web/@eaDir/Photos/x");
  // The target seems to exist already, but it is the source itself. Taking it for another file and
  // replacing it would lose the picture.
  EQUAL(TEBOFileCopy("/tmp/fat/web/A.JPG", "/tmp/fat/web/a.jpg", &options), 0);
  EQUAL(TEBOFileCopyDirectory("/tmp/fat/web/Photos", "/tmp/fat/web/photos", &options), 0);
  EQUAL(Shell("cd /tmp/fat/web && find . -type f | LC_ALL=C sort | tr '\\n' ' '"),
        "./._a.jpg ./@eaDir/a.jpg/x ./@eaDir/photos/x ./a.jpg ./photos/b ");
  Shell("mkdir -p /tmp/ext4/web/PHOTOS && echo 2 > /tmp/ext4/web/PHOTOS/c");
  // PHOTOS goes into the folder photos that is there, and both files end up in it.
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/web", "/tmp/fat/web", &kKeepAll), 0);
  EQUAL(Shell("cat /tmp/fat/web/photos/?"), "1\n2\n");

  // What is in a folder moves to the one above, also what is in another one whose name FAT takes for the same.
  Shell("cd /tmp/fat && mkdir -p up/Up/a up/a && echo inner > up/Up/a/x && echo outer > up/a/x");
  // Up would become /tmp/fat/Up, which FAT takes for the very folder being emptied. So the inner
  // files end in up/a and the outer ones in a, and neither may replace the other.
  EQUAL(TEBOFileCopyDirectory("/tmp/fat/up", "/tmp/fat", &options), 0);
  EQUAL(Shell("cd /tmp/fat && cat a/x up/a/x"), "outer\ninner\n");

  // A folder goes round all of them with its tags, icons and forks.
  Shell("modprobe btrfs; mkdir /tmp/ext4/end /tmp/fat/on");
  MountNew("btrfs", "/tmp/btrfs", "300M");
  // The helper makes metadata for files alone. The top file "a" is there just to lend its own to
  // the folder tour: it is renamed next, and then the file is removed.
  for (const char *file : {"a", "tour/a", "tour/sub/b"}) MakeFileWithMetadata("/tmp/ext4/begin/" + std::string(file));
  Shell(
      "cd /tmp/ext4/begin && rename() { mv @eaDir/a@$1 @eaDir/tour@$1; } && rename TeboResource && rename "
      "TeboEAStream");
  Shell("rm /tmp/ext4/begin/a && cp -r /tmp/ext4/begin /tmp/expected && mkdir /tmp/btrfs/on");
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/begin/tour", "/tmp/btrfs/on/tour", &kKeepAll), 0);
  // The copy matches, and the source has lost nothing by being copied.
  Shell("diff -r /tmp/expected /tmp/btrfs/on && diff -r /tmp/expected /tmp/ext4/begin");
  EQUAL(TEBOFileCopyDirectory("/tmp/btrfs/on/tour", "/tmp/fat/on/tour", &options), 0);
  EQUAL(TEBOFileCopyDirectory("/tmp/fat/on/tour", "/tmp/fat/on/trip", &options), 0);
  // The folder's own metadata is now "._trip" beside it, while that of its files lies within.
  // Nothing is left on btrfs.
  EQUAL(Shell("cd /tmp/fat/on && find . -type f | sort | xargs; ls -A /tmp/btrfs/on"),
        "./._trip ./trip/._a ./trip/a ./trip/sub/._b ./trip/sub/b\n");
  EQUAL(TEBOFileCopyDirectory("/tmp/fat/on/trip", "/tmp/ext4/end/trip", &options), 0);
  // The folder gets its first name again, as the comparison with /tmp/expected includes names.
  EQUAL(TEBOFileCopyDirectory("/tmp/ext4/end/trip", "/tmp/ext4/end/tour", &options), 0);
  Shell("diff -r /tmp/expected /tmp/ext4/end");
  EQUAL(Shell("ls -A /tmp/fat/on"), "");
}

KERNEL_TEST("names that FAT doesn't know get there, and files leave it whose inodes the kernel has forgotten") {
  Shell("modprobe -a loop vfat");
  MountNew("vfat", "/tmp/fat", "100M");
  for (const char *name : {"Summer /a.jpg", "Winter. ./b ", "a\tb", ".c"})
    Put("/tmp/photos/" + std::string(name), name);
  EQUAL(TEBOFileCopyDirectory("/tmp/photos", "/tmp/fat/photos", &kKeepAll), 0);
  // A space at the end of a name and a tab become "-", as in "Winter. " to "Winter.-", while the
  // dot in front of ".c" stays.
  EQUAL(Shell("cd /tmp/fat/photos && find . -type f | LC_ALL=C sort"), "./.c\n./Summer-/a.jpg\n./Winter.-/b-\n./a-b\n");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // Linux makes up the inode numbers of FAT when it loads a file, so after this a source can come
  // back with another number though it is the same file.
  options.progress = [](uint64_t, uint64_t) { Shell("sync; echo 3 > /proc/sys/vm/drop_caches"); };
  EQUAL(TEBOFileCopyDirectory("/tmp/fat/photos", "/tmp/back", &options), 0);
  EQUAL(Shell("ls /tmp/fat; cat /tmp/back/.c"), ".c");
}

KERNEL_TEST("a file above 4 GiB is refused by FAT before anything is written") {
  Shell("modprobe -a loop vfat");
  MountNew("vfat", "/tmp/fat", "100M");
  // The sizes are 2^32 + 1 and 2^32. Both files are holes and take no room in /tmp.
  Shell("truncate -s 4294967297 /tmp/large && truncate -s 4294967296 /tmp/limit && echo old > /tmp/fat/a");
  TEBOCopyArgs options{};
  options.overwrite = 1;
  EQUAL(TEBOFileCopy("/tmp/large", "/tmp/fat/a", &options), -1);
  EQUAL(TLIBCErrGet(), kErrTooLarge);
  // A file of exactly 2^32 bytes isn't refused for its size but for the 100M of the disk, so the
  // two errors differ.
  EQUAL(TEBOFileCopy("/tmp/limit", "/tmp/fat/a", &options), -1);
  EQUAL(TLIBCErrGet(), kErrNoSpace);
  EQUAL(Shell("ls -A /tmp/fat && cat /tmp/fat/a"), "a\nold\n");
}

KERNEL_TEST("a file killed at any system call is the old one or the new one on FAT, too") {
  Shell("modprobe -a loop vfat");
  MountNew("vfat", "/tmp/fat", "100M");
  const std::string text(100000, 'x');
  Put("/tmp/source", text);
  Put("/tmp/fat/a", "old");
  TEBOCopyArgs options{};
  options.overwrite = 1;
  for (const char *target : {"/tmp/fat/a", "/tmp/fat/b"}) {
    KillAtEachCall([&] { return TEBOFileCopy("/tmp/source", target, &options) == 0; },
                   [&](bool ended) {
                     const auto now = ReadFile(target);
                     // A missing file counts as "old", which is right for b, as it doesn't exist
                     // at first. Once a round got as far as the new text, later ones start from
                     // that.
                     CHECK(now == text || (!ended && now.value_or("old") == "old"));
                   });
  }
}

KERNEL_TEST(
    "on FAT, too, both files are there when one can't replace the other, and what was cut off is copied again") {
  Shell("modprobe -a loop vfat");
  MountNew("vfat", "/tmp/fat", "100M");
  // With "._" in front it would have 256 characters, one more than a name may have, so a file with
  // metadata can't take this name.
  const std::string longName(254, 'x');  // which leaves no room for "._"
  MakeFileWithMetadata("/tmp/a");
  // The first source is renamed within FAT, the second is copied there from another file system.
  for (const char *source : {"/tmp/fat/a", "/tmp/a"}) {
    EQUAL(TEBOFileCopy("/tmp/a", "/tmp/fat/a", &kKeepAll), 0);
    Put("/tmp/fat/" + longName, "old");
    TEBOCopyArgs options = kKeepAll;
    options.move = 1;
    EQUAL(TEBOFileCopy(source, ("/tmp/fat/" + longName).c_str(), &options), -1);
    // The three entries are a, its "._a" and the long name, so nothing half done stays behind.
    EQUAL(Shell("cd /tmp/fat && cat a x* && ls -A | wc -l"), "textold3\n");
  }

  // The file on FAT has 30000 of 50000 bytes and the source's time, like a copy that was cut off.
  // FAT stores times in steps of two seconds, so 07.5 comes back different.
  Shell(
      "cd /tmp && head -c 50000 /dev/urandom > b && touch -d '2001-02-03 04:05:07.5' b && head -c 30000 b > fat/b && "
      "touch -r b fat/b");
  EQUAL(TEBOFileCopy("/tmp/b", "/tmp/fat/b", nullptr), 0);
  Shell("cmp /tmp/b /tmp/fat/b");
}

KERNEL_TEST("exFAT keeps hundredths of seconds, and a copy there that was cut off is copied again, too") {
  Shell("modprobe -a loop exfat");
  MountNew("exfat", "/tmp/exfat", "100M");
  // Of .123456789 exFAT keeps .12, so here, too, the times are near but not equal.
  Shell(
      "cd /tmp && head -c 50000 /dev/urandom > a && touch -d '2001-02-03 04:05:07.123456789' a && head -c 30000 a > "
      "exfat/a && touch -r a exfat/a");
  EQUAL(TEBOFileCopy("/tmp/a", "/tmp/exfat/a", nullptr), 0);
  Shell("cmp /tmp/a /tmp/exfat/a");
}

KERNEL_TEST("names that exFAT takes for one don't replace each other in a folder that is filled up") {
  Shell("modprobe -a loop exfat");
  MountNew("exfat", "/tmp/exfat", "100M");
  TEBOCopyArgs options = kKeepAll;
  options.move = 1;
  // Linux drops dots at the end of exFAT names, so "end." and "end" are one file there. The file
  // "old" makes the target a folder that is in use already.
  for (const char *names : {"end. end", "end end."}) {
    Shell(
        Format("rm -rf /tmp/exfat/*; mkdir -p /tmp/from /tmp/exfat/to && touch /tmp/exfat/to/old && cd /tmp/from && "
               "for i in %s; do echo \"$i\" > $i; done",
               names));
    EQUAL(TEBOFileCopyDirectory("/tmp/from", "/tmp/exfat/to", &options), -1);
    // One of the two has moved and the other is still in /tmp/from. The file "old" is empty and
    // adds no line.
    EQUAL(Shell("cat /tmp/from/* /tmp/exfat/to/* | sort"), "end\nend.\n");
  }
}
