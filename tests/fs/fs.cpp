#include <tebosdk/fs.h>

#include "tests/copy/copy_test.h"

TEST("a path tells the type of its file system") {
  MountNew("ext4", "/tmp/ext4");
  MountNew("ext3", "/tmp/ext4/ext3", "20M");
  MountNew("btrfs", "/tmp/with\\ blank");
  Shell("mkdir /tmp/ext4/sub /tmp/ext4x && ln -s /tmp/ext4/sub /tmp/link");
  const struct {
    const char *path;
    int orCurrentFolder, type, error;
  } cases[] = {{"/tmp", 0, FS_EXT3, 0},
               {"/tmp/ext4", 0, FS_EXT4, 0},
               {"/tmp/link", 0, FS_EXT4, 0},
               {"/tmp/ext4/ext3", 0, FS_EXT3, 0},
               {"/tmp/ext4x", 0, FS_EXT3, 0},
               {"/tmp/with blank", 0, FS_BTRFS, 0},
               {"/proc", 0, FS_UNKNOWN, 0},
               {"/tmp/missing", 0, -1, ENOENT},
               {"/tmp/missing", 1, FS_EXT4, 0},
               {nullptr, 1, FS_EXT4, 0},
               {"/tmp/ext4x/../../etc/passwd/x", 1, -1, ENOTDIR}};
  CHECK(chdir("/tmp/ext4/sub") == 0);
  for (const auto &each : cases) {
    const int type = TEBOGetFSType(each.path, each.orCurrentFolder), error = errno;
    if (type != each.type || error != each.error)
      TestFailed(__FILE__, __LINE__, Format("%s is on type %d (%s)", each.path, type, strerror(error)));
  }
}

TEST("a folder's size is that of the files below it, hidden ones left out and links followed once") {
  Shell(
      "mkdir -p /tmp/a/sub /tmp/b && cd /tmp/a && printf 0123456789 > a.txt && printf 01234 > .hidden && "
      "printf 01234567890123456789 > sub/b.txt && ln -s .. sub/up && ln -s /tmp/b b && printf 01 > /tmp/b/c && "
      "ln -s a.txt link");
  EQUAL(TLIBGetFullDirSize("/tmp/a"), 42);
  EQUAL(TLIBGetFullDirSize("/tmp/a/a.txt"), 0);
  EQUAL(TLIBCErrGet(), 0xBE00);
}
