#include <sys/resource.h>
#include <sys/xattr.h>
#include <tebosdk/ea.h>
#include <tebosdk/fs.h>

#include "common/owned.h"
#include "tests/caller.h"
#include "tests/copy/copy_test.h"
#include "tests/faults.h"

namespace {

std::string Tree(const char *folder) {
  return Shell("cd " + std::string(folder) + " && find . ! -type d | sort | tr '\\n' ' '");
}

}  // namespace

TEST("metadata goes to a FAT disk and comes back as it was") {
  CallAsItself();
  MakeFileWithMetadata("/tmp/from/a*b");
  Shell("mkdir /tmp/fat /tmp/back && cd /tmp/from && cp -r @eaDir /tmp/before && touch /tmp/fat/a-b /tmp/back/a");
  EQUAL(TEBOEACopy("/tmp/from/a*b", "/tmp/fat/a*b", 0, 0, FS_BTRFS, FS_VFAT, 0, 0), 0);
  EQUAL(Tree("/tmp/fat"), "./._a-b ./a-b ");
  EQUAL(Shell("cd /tmp/fat && strings -n 3 ._a-b | tr '\\n' ' '"),
        "Mac OS X         TEXTedit________________________ ATTR color redfork ");
  EQUAL(TEBOEACopy("/tmp/fat/a-b", "/tmp/back/a", 1, 0, FS_VFAT, FS_BTRFS, 0, 0), 0);
  EQUAL(Tree("/tmp/fat"), "./a-b ");
  EQUAL(Shell("cd /tmp/back/@eaDir && for i in *; do cmp \"$i\" \"/tmp/before/a*b${i#a}\"; done; ls | wc -l"), "2\n");
  // A moved file leaves nothing behind, also when it had only one of the streams.
  Shell("rm /tmp/from/@eaDir/*Resource");
  EQUAL(TEBOEACopy("/tmp/from/a*b", "/tmp/fat/c", 1, 0, FS_EXT3, FS_NTFS, 0, 0), 0);
  EQUAL(Tree("/tmp/from") + Tree("/tmp/fat"), "./a*b ./._c ./a-b ");
}

TEST("a user's metadata goes to a disk with NTFS, which has one owner for all files, and comes back") {
  CallAsItself();
  MountNew("ext4", "/srv");
  Shell(
      "cd /srv && truncate -s 20M disk && mkntfs -qQF disk 2> /dev/null && mkdir usb && ntfs-3g -o uid=1024,gid=100 "
      "disk usb && "
      "touch usb/a back");
  MakeFileWithMetadata("/srv/album/a");
  Shell("chown -R 1000 /srv/album /srv/back");
  CHECK(seteuid(1000) == 0);
  EQUAL(TEBOEACopy("/srv/album/a", "/srv/usb/a", 1, 0, -1, -1, 0, 0), 0);
  EQUAL(TEBOEACopy("/srv/usb/a", "/srv/back", 0, 0, -1, -1, 0, 0), 0);
  CHECK(seteuid(0) == 0);
  const std::string files = Tree("/srv/album") + Tree("/srv/usb");
  EQUAL(files + Shell("umount /srv/usb; cd /srv/@eaDir && grep -l 'red\\|fork' * | xargs"),
        "./a ./._a ./a back@TeboEAStream back@TeboResource\n");
}

TEST("what can't be carried stays with a moved file") {
  MakeFileWithMetadata("/tmp/a");
  const std::string longName = "/tmp/" + std::string(254, 'n');
  EQUAL(TEBOEACopy("/tmp/a", "/tmp/b", 1, 0, FS_BTRFS, FS_ZFS, 0, 0), -4);
  EQUAL(TEBOEACopy("/tmp/a", longName.c_str(), 1, 0, FS_BTRFS, FS_VFAT, 0, 0), -3);
  Put("/tmp/plain", "no tags");
  EQUAL(TEBOEACopy("/tmp/plain", longName.c_str(), 1, 0, FS_BTRFS, FS_VFAT, 0, 0), 0);
  Shell("truncate -s 60 /tmp/@eaDir/a@TeboResource; truncate -s 200 /tmp/@eaDir/a@TeboEAStream");
  EQUAL(TEBOEACopy("/tmp/a", "/tmp/c", 1, 0, FS_BTRFS, FS_VFAT, 0, 0), -1);
  EQUAL(Shell("cd /tmp && ls @eaDir; ls -A | grep '^\\._' | cat"), "a@TeboEAStream\na@TeboResource\n");
}

TEST("the Apple file server's Finder info goes with a file from and to ext4") {
  CallAsItself();
  MountNew("ext4", "/tmp", "40M");
  MakeFileWithMetadata("/tmp/a");
  Shell("touch /tmp/b /tmp/c");
  EQUAL(TEBOEACopy("/tmp/a", "/tmp/b", 0, 0, FS_BTRFS, FS_EXT4, 0, 0), 0);
  TEBOEA_ADOUBLE adouble = {};
  EQUAL(TEBOEAFileEAAdoubleRead("/tmp/b", &adouble), 0);
  EQUAL(std::string(reinterpret_cast<char *>(adouble.image) + adouble.parts[9].offset, 8), "TEXTedit");
  EQUAL(getxattr("/tmp/b", "user.tebo.filea.flushtime", nullptr, 0), 4);
  // What the server has changed since is newer than the stream.
  memcpy(adouble.image + adouble.parts[9].offset, "PICT", 4);
  EQUAL(TEBOEAFileEAAdoubleFlush(adouble.image, 402, "/tmp/b"), 0);
  EQUAL(TEBOEACopy("/tmp/b", "/tmp/c", 1, 0, FS_EXT4, FS_BTRFS, 0, 0), 0);
  EQUAL(Shell("strings -n 5 /tmp/@eaDir/c@TeboResource | tail -1"), "PICTedit________________________fork\n");
  EQUAL(TEBOEAFileEAAdoubleRead("/tmp/b", &adouble), 1);
  // Users can write anything there.
  setxattr("/tmp/c", "user.netatalk.Metadata", "x", 1, 0);
  EQUAL(TEBOEAFileEAAdoubleRead("/tmp/c", &adouble), -1);
  EQUAL(TEBOEACopy("/tmp/c", "/tmp/d", 0, 0, FS_EXT4, FS_BTRFS, 0, 0), 0);
  // Finder info of four bytes at the end of what is read: what follows that in memory is nobody's business.
  constexpr char kAtTheEnd[] = "\0\0\3\374\0\0\0\4";
  Put("/tmp/e", "");
  memcpy(adouble.image + 54, kAtTheEnd, 8);
  EQUAL(TEBOEAFileEAAdoubleFlush(adouble.image, 402, "/tmp/e"), 0);
  EQUAL(TEBOEACopy("/tmp/e", "/tmp/f", 0, 0, FS_EXT4, FS_BTRFS, 0, 0), 0);
  EQUAL(Shell("ls /tmp/@eaDir | grep '^[ef]' | cat"), "");
}

TEST("the Apple file server's Finder info alone goes with a folder, also from a volume that can't be written to") {
  CallAsItself();
  MountNew("ext4", "/srv", "16M");
  const auto makeAlone = [] {
    EQUAL(TEBOEAEADirFSFInfoWrite("/srv/tour/a", "TEXTedit________________________"), 0);
    EQUAL(TEBOEAFileEAFSFinfoEASync("/srv/tour/a", 0), 0);
    Shell("rm -r /srv/tour/@eaDir");
  };
  Put("/srv/tour/a", "text");
  for (const char *state : {"rw", "ro"}) {
    Shell("rm -rf /tmp/*");
    for (const auto &[type, target] : {std::pair(FS_BTRFS, "/tmp/btrfs"), std::pair(FS_VFAT, "/tmp/fat")}) {
      Shell("mount -o remount,rw /srv");
      makeAlone();
      Shell(Format("mount -o remount,%s /srv", state));
      EQUAL(TEBOCopyDirectoryI("/srv/tour", target, &kKeepAll, FS_EXT4, type, 0), 0);
    }
    EQUAL(Shell("cd /tmp; grep -rl TEXTedit | sort | xargs"), "btrfs/@eaDir/a@TeboResource fat/._a\n");
  }
}

TEST("a lock for Macs is carried in the way of each file system, and opens no file to others") {
  CallAsItself();
  MountNew("ext4", "/tmp", "40M");
  const struct {
    const char *mode;
    int from, to;
    const char *expected;
  } cases[] = {{"0444", FS_VFAT, FS_NTFS, "440"},    {"0644", FS_VFAT, FS_NTFS, "640"},
               {"0444", FS_BTRFS, FS_VFAT, "640"},   {"0600", FS_BTRFS, FS_HFSPLUS, "640"},
               {"0444", FS_HFSPLUS, FS_EXT4, "640"}, {"0444", FS_ZFS, FS_VFAT, "640"}};
  for (const auto &each : cases) {
    Shell("cd /tmp && touch a b && chmod 0640 b && chmod " + std::string(each.mode) + " a");
    EQUAL(TEBOEACopyLock("/tmp/a", "/tmp/b", each.from, each.to), each.from == FS_ZFS ? -2 : 0);
    const std::string mode = Shell("stat -c %a /tmp/b");
    if (mode != std::string(each.expected) + "\n") TestFailed(__FILE__, __LINE__, each.mode + (" " + mode));
  }
  Shell("chmod 0400 /tmp/b && chmod 0600 /tmp/a");
  EQUAL(TEBOEACopyLock("/tmp/a", "/tmp/b", FS_VFAT, FS_VFAT), 0);
  EQUAL(Shell("stat -c %a /tmp/b"), "600\n");
}

TEST("a client's stream gives a file no rights, and an empty one holds nothing up") {
  CallAsItself();
  MountNew("ext4", "/tmp", "40M");
  Shell("mkdir /tmp/fat && cd /tmp/fat && touch ._a ._b b && touch /tmp/a");
  MakeFileWithMetadata("/tmp/b");
  const Fd attributes(TEBOEAOpen(EA_LAYOUT_FILE, "/tmp/b", EA_STREAM, O_RDWR, 0));
  Owned<TEBOEAS, TEBOEASClose> stream(TEBOEASOpen(attributes.Get(), EAS_LOCK_WRITE));
  EQUAL(TEBOEASWrite(stream.get(), "security.capability", "\1\0\0\2\1\0\0\0\0\0\0\0\0\0\0\0\0\0\0\0", 20, 0, 0), 20);
  EQUAL(TEBOEASWrite(stream.get(), "trusted.mark", "1", 1, 0, 0), 1);
  stream.reset();  // a copy would wait for its lock, and give up
  TEBOEACopy("/tmp/b", "/tmp/fat/b", 0, 0, FS_BTRFS, FS_HFSPLUS, 0, 0);
  for (const char *name : {"security.capability", "trusted.mark"}) EQUAL(getxattr("/tmp/fat/b", name, nullptr, 0), -1);
  EQUAL(TEBOEACopy("/tmp/fat/a", "/tmp/a", 0, 0, FS_VFAT, FS_BTRFS, 0, 0), 0);
  // Nor does a file system that keeps metadata itself.
  Shell("cd /tmp; setfattr -n trusted.mark -v 1 a; setfattr -n user.color -v red a");
  EQUAL(TEBOEACopy("/tmp/a", "/tmp/fat/b", 0, 0, FS_HFSPLUS, FS_HFSPLUS, 0, 0), 0);
  EQUAL(Shell("getfattr -m - --absolute-names /tmp/fat/b"), "# file: /tmp/fat/b\nuser.color\n\n");
  // One that tells of gigabytes, which take no room on the disk, isn't read into memory.
  CHECK(ftruncate(attributes.Get(), 0x7FFFFFF0) == 0 && pwrite(attributes.Get(), "\x7F", 1, 124) == 1);
  EQUAL(TEBOEACopy("/tmp/b", "/tmp/fat/b", 0, 0, FS_BTRFS, FS_HFSPLUS, 0, 0), -1);
  rusage used;
  CHECK(getrusage(RUSAGE_SELF, &used) == 0 && used.ru_maxrss < 1 << 20);
}

TEST("metadata is copied from a volume that can't be written to, and as a whole while somebody changes it") {
  CallAsItself();
  for (const char *volume : {"/srv/from", "/srv/to"}) MountNew("ext4", volume, "40M");
  for (const char *file : {"/srv/from/a", "/srv/from/b"}) MakeFileWithMetadata(file);
  EQUAL(TEBOEAFileEAFSFinfoEASync("/srv/from/a", 0), 0);  // as the Apple file server does
  // What nobody has asked for since an older release.
  EQUAL(TEBOEACopy("/srv/from/b", "/srv/from/c", 0, 0, FS_BTRFS, FS_VFAT, 0, 0), 0);
  Shell("cd /srv/from && rm -r @eaDir/b@* && mv ._c ._b && mkdir @eaDir/d && echo blue > @eaDir/d/color && touch d");
  Shell("mount -o remount,ro /srv/from");
  EQUAL(TEBOFileCopyDirectory("/srv/from", "/srv/to", &kKeepAll), 0);
  EQUAL(
      Shell("cd /srv/to && strings -n 3 @eaDir/a@TeboEAStream | tail -1; strings -n 5 @eaDir/a@TeboResource | tail -1; "
            "strings -n 3 @eaDir/b@TeboEAStream | tail -1; cat @eaDir/d/color"),
      "red\nTEXTedit________________________fork\nredfork\nblue\n");

  int ends[2];
  CHECK(pipe(ends) == 0);
  const std::string sound = Text("/srv/to/@eaDir/a@TeboEAStream");
  const pid_t writer = fork();
  if (writer == 0) {
    const Fd file = Open("/srv/to/@eaDir/a@TeboEAStream", O_RDWR);
    const Owned<TEBOEAS, TEBOEASClose> stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
    CHECK(stream && ftruncate(file.Get(), 100) == 0 && write(ends[1], "", 1) == 1);
    usleep(200000);  // between two steps of a change
    CHECK(WriteAll(file.Get(), sound));
    _exit(0);
  }
  char ready;
  CHECK(read(ends[0], &ready, 1) == 1);
  EQUAL(TEBOFileCopy("/srv/to/a", "/srv/to/copy", &kKeepAll), 0);
  EQUAL(Text("/srv/to/@eaDir/copy@TeboEAStream"), sound);
}

TEST("metadata is renamed and removed with its file") {
  CallAsItself();
  Shell("mkdir -p /tmp/to && mount -t tmpfs none /tmp/to");  // on another disk
  MakeFileWithMetadata("/tmp/from/a");
  Shell(
      "cd /tmp && mkdir -p to/@eaDir/b from/@eaDir/a && echo new > from/@eaDir/a/thumb && touch to/@eaDir/b/old && "
      "echo old > to/@eaDir/b@TeboResource");
  EQUAL(TEBOEARename("/tmp/from/a", "/tmp/to/b", FS_BTRFS, nullptr), 0);
  EQUAL(Tree("/tmp/from") + Tree("/tmp/to"), "./a ./@eaDir/b/thumb ./@eaDir/b@TeboEAStream ./@eaDir/b@TeboResource ");
  EQUAL(EARemoveEADir("/tmp/to/@eaDir/b"), -1);
  EQUAL(EARemove(EA_LAYOUT_FOLDER, "/tmp/to/b"), 0);
  EQUAL(Tree("/tmp/to"), "./@eaDir/b@TeboEAStream ./@eaDir/b@TeboResource ");
  Put("/tmp/to/@eaDir/.cover", "");
  EQUAL(TEBOEARemoveWithoutEAStream("/tmp/to/b", FS_BTRFS), 0);
  EQUAL(Tree("/tmp/to"), "./@eaDir/.cover ./@eaDir/b@TeboEAStream ");
  EQUAL(TEBOEARemove("/tmp/to/b", FS_BTRFS, nullptr), 0);
  EQUAL(Shell("ls -A /tmp/to"), "");
  Shell("cd /tmp/to && touch ._a ._b");
  EQUAL(TEBOEARename("/tmp/to/a", "/tmp/to/b", FS_VFAT, nullptr), 0);
  for (const std::string &name : {std::string("c"), std::string(254, 'n')})  // which no "._" fits before
    EQUAL(TEBOEARemove(("/tmp/to/" + name).c_str(), FS_VFAT, nullptr), 0);
  EQUAL(Shell("ls -A /tmp/to"), "._b\n");
}

TEST("a file that replaces another one has its own metadata or none, and a folder keeps its own") {
  CallAsItself();
  const auto way = [](int number, int type) {
    const TEBOCopyArgs options = {.overwrite = 1, .move = number % 2};
    if (number < 2) return TEBOCopyDirectoryI("/srv/from", "/srv/to", &options, type, type, 0);
    int result = 0;
    for (const std::string name : {"a", "sub/b"}) {
      const std::string from = "/srv/from/" + name, to = "/srv/to/" + name;
      if (number == 4) Shell(Format("mv -f %s %s", from.c_str(), to.c_str()));
      result += number == 4 ? TEBOEARename(from.c_str(), to.c_str(), type, nullptr)
                            : TEBOCopyFileExI(from.c_str(), to.c_str(), &options, type, type, 0, nullptr);
    }
    return result;
  };
  for (int i = 0; i < 5; i++) {
    Shell("rm -rf /srv/*; mkdir -p /srv/@eaDir /srv/from/@eaDir /srv/from/sub /srv/to/@eaDir /srv/to/sub/@eaDir");
    Shell("cd /srv/to; echo old | tee a sub/b @eaDir/a@TeboResource @eaDir/a@TeboEAStream > sub/@eaDir/b@TeboResource");
    Shell("cd /srv; echo new | tee from/a from/sub/b > from/@eaDir/a@TeboResource; echo own > @eaDir/to@TeboResource");
    EQUAL(way(i, FS_EXT4), 0);
    const std::string now = Shell("cd /srv; grep -r . @eaDir to | sort");
    if (now != "@eaDir/to@TeboResource:own\nto/@eaDir/a@TeboResource:new\nto/a:new\nto/sub/b:new\n")
      TestFailed(__FILE__, __LINE__, std::to_string(i) + ' ' + now);
    if (i == 4) break;  // Macs rename what lies beside a file themselves

    Shell("rm -rf /srv/*; cd /srv; mkdir -p from/sub to/sub; echo old | tee to/a to/sub/b to/._a > to/sub/._b");
    Shell("cd /srv; echo new | tee from/a from/sub/b > from/._a; echo own > ._to");
    EQUAL(way(i, FS_VFAT), 0);
    const std::string fat = Shell("cd /srv; grep -r . ._to to | LC_ALL=C sort; rm ._to");
    if (fat != "._to:own\nto/._a:new\nto/a:new\nto/sub/b:new\n")
      TestFailed(__FILE__, __LINE__, std::to_string(i) + ' ' + fat);
  }
}

TEST("a resource fork in a \"._\" file goes with its file") {
  CallAsItself();
  MakeFileWithMetadata("/tmp/a");
  EQUAL(TEBOEACopy("/tmp/a", "/tmp/._a", 0, 0, FS_BTRFS, FS_VFAT, 0, 0), 0);  // as a Mac writes it
  Shell("mv /tmp/._._a /tmp/apple; mkdir /srv/disk; mount -t tmpfs disk /srv/disk");
  const struct {
    int type, move;
    const char *target, *files;
  } cases[] = {{FS_VFAT, 0, "/srv/disk/a", "disk/._a from/@eaDir/a@TeboEAStream"},
               {FS_VFAT, 1, "/srv/disk/a", "disk/._a"},
               {FS_EXT4, 1, "/srv/disk/a", "disk/@eaDir/a@TeboEAStream"},
               {FS_EXT4, 1, "/srv/b", "@eaDir/b@TeboEAStream"}};
  for (const auto &each : cases) {
    Shell(
        "rm -rf /srv/from /srv/disk/* /srv/disk/._a; mkdir /srv/from; cp /tmp/a /srv/from; cp /tmp/apple "
        "/srv/from/._a");
    const TEBOCopyArgs options = {.move = each.move};
    EQUAL(TEBOCopyFileExI("/srv/from/a", each.target, &options, FS_EXT4, each.type, 0, nullptr), 0);
    EQUAL(
        Shell("cd /srv; find -type f -exec env LC_ALL=C grep -la 'TEXTedit.*red.*fork' {} + | cut -c3- | sort | xargs"),
        each.files + std::string("\n"));
  }
}

TEST("who is killed or refused while moving a file repeats it without a loss of metadata") {
  CallAsItself();
  MakeFileWithMetadata("/tmp/file/a");
  Shell("mkdir -p /srv/from /srv/to; mount -t tmpfs disk /srv/to; cp -r /tmp/file/* /srv/from");
  const TEBOCopyArgs options = {.overwrite = 1, .move = 1};
  const auto move = [&] {
    return TEBOCopyFileExI("/srv/from/a", "/srv/to/a", &options, FS_BTRFS, FS_BTRFS, 0, nullptr) == 0;
  };
  const auto check = [&](bool, bool) {
    CHECK(access("/srv/from/a", F_OK) != 0 || move());
    Shell("diff -r /tmp/file /srv/to; rm -rf /srv/from/* /srv/to/*; cp -r /tmp/file/* /srv/from");
  };
  for (const Fault fault : {kKilled, kRefused}) SpoilEachWrite(fault, move, check, 1);
}

TEST("streams of older releases become today's when they are needed") {
  CallAsItself();
  Shell("mkdir -p /tmp/@eaDir/a /tmp/@eaDir/b && cd /tmp && touch a b c && echo blue > @eaDir/a/color");
  MakeFileWithMetadata("/tmp/from/x");
  Shell("cd /tmp && mv from/@eaDir/x@TeboResource @eaDir/b/TEBO:Resource && mv from/@eaDir/x@TeboEAStream ._c");
  for (const auto &[file, stream] : {std::pair("a", EA_STREAM), std::pair("b", EA_RESOURCE), std::pair("c", EA_STREAM)})
    CHECK(Fd(TEBOEAOpen(EA_LAYOUT_FILE, ("/tmp/" + std::string(file)).c_str(), stream, O_RDONLY, 0)));
  EQUAL(Shell("cd /tmp && ls @eaDir; strings -n 4 @eaDir/a@TeboEAStream | tail -1"),
        "a@TeboEAStream\nb@TeboResource\nc@TeboEAStream\nblue\n");
  EQUAL(TEBOEAUpgrade("/tmp/a", EA_STREAM), 1);
  EQUAL(TEBOEAUpgrade("/tmp/a", EA_RESOURCE), 2);
  EQUAL(TEBOEAOpen(EA_LAYOUT_FILE, "/tmp/a", EA_RESOURCE, O_RDONLY, 0), -1);
  // Attributes in a resource file get to their own place.
  Shell("cp /tmp/@eaDir/c@TeboEAStream /tmp/@eaDir/c@TeboResource; rm /tmp/@eaDir/c@TeboEAStream");
  EQUAL(TEBOEAFixErrorAD("/tmp/c"), 0);
  EQUAL(Shell("cd /tmp/@eaDir && strings -n 3 c@TeboEAStream | tail -1; stat -c %s c@TeboResource"), "red\n82\n");
  // Also where one of that name is.
  Shell("cp /tmp/@eaDir/c@TeboEAStream /tmp/@eaDir/c@TeboResource");
  EQUAL(TEBOEAFixErrorAD("/tmp/c"), 0);
  EQUAL(Shell("strings -n 3 /tmp/@eaDir/c@TeboEAStream | grep -c color"), "1\n");
}

TEST("a file of gigabytes among the attributes of an older release goes with its file as it is") {
  CallAsItself();
  Shell("mkdir -p /tmp/@eaDir/a && cd /tmp && touch a @eaDir/a/user.small && truncate -s 1T @eaDir/a/user.large");
  EQUAL(TEBOEAUpgrade("/tmp/a", EA_STREAM), 2);
  CHECK(rename("/tmp/a", "/tmp/b") == 0);
  EQUAL(TEBOEARename("/tmp/a", "/tmp/b", -1, nullptr), 0);
  EQUAL(Shell("cd /tmp/@eaDir && find -type f -printf '%p %s\\n' | sort"),
        "./b/user.large 1099511627776\n./b/user.small 0\n");
}

TEST("two processes that need a file's older streams at once both keep what they add") {
  CallAsItself();
  const auto add = [](const char *name) {
    for (;;) {
      const Fd file(TEBOEAOpen(EA_LAYOUT_FILE, "/srv/a", EA_STREAM, O_RDWR | O_CREAT, 0));
      const Owned<TEBOEAS, TEBOEASClose> stream(TEBOEASOpen(file.Get(), EAS_LOCK_WRITE));
      if (!stream && TLIBCErrGet() == kErrLock) continue;
      return TEBOEASWrite(stream.get(), name, "new", 3, 0, EAS_REPLACE) == 3;
    }
  };
  for (int i = 0; i < 50; i++) {
    unlink("/srv/@eaDir/a@TeboEAStream");
    Put("/srv/@eaDir/a/color", "blue");
    const pid_t other = fork();
    if (other == 0) _exit(add("second") ? 0 : 1);
    CHECK(add("first"));
    int status;
    waitpid(other, &status, 0);
    EQUAL(status, 0);
    const std::string stream = Text("/srv/@eaDir/a@TeboEAStream");
    for (const char *name : {"first", "second", "color"}) CHECK(stream.find(name) != std::string::npos);
  }
}

TEST("metadata arrives also while the last one beside it goes, and its folder with that") {
  CallAsItself();
  Put("/srv/b", "text");
  MakeFileWithMetadata("/tmp/a");
  const pid_t other = fork();
  if (other == 0)
    for (;;) {
      close(TEBOEAOpen(EA_LAYOUT_FILE, "/srv/b", EA_STREAM, O_RDWR | O_CREAT, 0));
      TEBOEARemove("/srv/b", FS_EXT4, nullptr);
    }
  for (int i = 0; i < 300; i++) {
    EQUAL(TEBOEACopy("/tmp/a", "/srv/a", 0, 0, FS_EXT4, FS_EXT4, 0, 0), 0);
    CHECK(access("/srv/@eaDir/a@TeboEAStream", F_OK) == 0 && TEBOEARemove("/srv/a", FS_EXT4, nullptr) == 0);
  }
  kill(other, SIGKILL);
}

TEST("no link of a user's leads metadata out of its folder") {
  Shell("mkdir /tmp/outside /tmp/share && touch /tmp/share/a && ln -s /tmp/outside /tmp/share/@eaDir");
  EQUAL(TEBOEAOpen(EA_LAYOUT_FILE, "/tmp/share/a", EA_STREAM, O_RDWR | O_CREAT, 0), -1);
  EQUAL(TEBOEAOpen(EA_LAYOUT_FOLDER, "/tmp/share/a", "thumb", O_RDWR | O_CREAT, 0), -1);
  CHECK(TEBOEAEADirFSFInfoWrite("/tmp/share/a", "________________________________") < 0);
  Shell("cd /tmp/share && rm @eaDir && mkdir @eaDir && ln -s /tmp/outside/x @eaDir/a@TeboEAStream && mkfifo ._a");
  EQUAL(TEBOEAOpen(EA_LAYOUT_FILE, "/tmp/share/a", EA_STREAM, O_RDWR | O_CREAT, 0), -1);
  EQUAL(TEBOEAOpen(EA_LAYOUT_FILE, "/tmp/share/a", EA_STREAM, O_RDONLY, 1), -1);
  EQUAL(Shell("ls /tmp/outside"), "");
}

TEST("a move whose end was cut off is repeated without a loss") {
  CallAsItself();
  MountNew("ext4", "/tmp/old", "20M");
  MountNew("ext4", "/tmp/new", "20M");
  Shell(
      "cd /tmp/old && mkdir -p @eaDir/photo && touch photo /tmp/new/photo && cd @eaDir/photo && echo 1 > TEBO_small && "
      "echo 2 > TEBO_large && chattr +i TEBO_large");  // which keeps the old folder from being deleted to its end
  for (int i = 0; i < 2; i++) TEBOEACopy("/tmp/old/photo", "/tmp/new/photo", 1, 1, FS_EXT4, FS_EXT4, 0, 0);
  EQUAL(Shell("ls /tmp/new/@eaDir/photo | xargs"), "TEBO_large TEBO_small\n");

  // The power may go as soon as the source has gone.
  Shell("mkdir /tmp/cut");
  for (const int type : {FS_EXT4, FS_VFAT}) {
    MakeFileWithMetadata("/tmp/old/a");
    Put("/tmp/old/@eaDir/a/thumb", "color");
    EQUAL(TEBOEACopy("/tmp/old/a", "/tmp/new/a", 1, 0, FS_EXT4, type, 0, 0), 0);
    Shell("cp /tmp/new.img /tmp/cut.img && mount -o loop /tmp/cut.img /tmp/cut");
    EQUAL(Shell("cd /tmp/cut; grep -rl color | sort | xargs; umount -l ."),
          type == FS_EXT4 ? "@eaDir/a/thumb @eaDir/a@TeboEAStream\n" : "._a\n");
    Shell("rm -rf /tmp/new/@eaDir/a*");
  }
}
