/*
 * Checks what the library says about paths and folders: the type of the file system below them,
 * their size, whether they fit elsewhere, and how they are made. The tests build their trees with
 * the shell on newly mounted file systems and mostly run through a table of rows. In the table for
 * making folders the order counts, since the last row replaces a file that the earlier ones must
 * leave alone. Two tests fork a second process that changes the same tree at the same time.
 */
#include <signal.h>
#include <tebosdk/error.h>
#include <tebosdk/fs.h>

#include "tests/caller.h"
#include "tests/copy/copy_test.h"

TEST("a path tells the type of its file system") {
  MountNew("ext4", "/tmp/ext4");
  MountNew("ext3", "/tmp/ext4/ext3", "20M");
  // The backslash is for the shell. The mount table writes the blank as an escape of its own, so a
  // search there has to undo that.
  MountNew("btrfs", "/tmp/with\\ blank");
  // /tmp/ext4x begins like the mount point /tmp/ext4 but lies on the file system of /tmp, which a
  // mere comparison of prefixes would get wrong.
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
  // The rows with a missing or null path are answered for this folder, hence ext4.
  CHECK(chdir("/tmp/ext4/sub") == 0);
  for (const auto &each : cases) {
    // errno isn't reset between rows. The row after the one with ENOENT expects 0, so a success
    // has to clear it.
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
  // 10 for a.txt, 20 for sub/b.txt, 2 for the file behind the link b and 10 more for a.txt through
  // its link. The 5 hidden bytes are missing, and sub/up, which leads back to the top, adds
  // nothing.
  EQUAL(TLIBGetFullDirSize("/tmp/a"), 42);
  EQUAL(TLIBGetFullDirSize("/tmp/a/a.txt"), 0);
  EQUAL(TLIBCErrGet(), kErrTooSmall);
}

TEST("a folder is made with all that lead to it, and what is there already keeps its owner and mode") {
  CallAsItself();
  Shell("mkdir -p /v/there && chmod 700 /v/there && chown 7:8 /v/there && echo kept > /v/file && ln -s there /v/link");
  const struct {
    const char *path;
    int replace;
    // UINT32_MAX leaves a value to the process: owner and group 0, and 0777 less the umask 027,
    // which is 0750. A mode that is given ignores the umask, so 0777 stays 777.
    uint32_t uid, gid, mode;
    int result, error;
    // On failure the end lies behind the part that stopped the call: 7 for /v/file/x/y is the
    // length of /v/file.
    size_t end;  // how much of the path was passed
    const char *made;
  } cases[] = {{"/v/there/a/b", 0, 1, 2, 02750, 0, 0, 12, "2750 1:2 2750 1:2"},
               {"/v//link/c/d/", 0, UINT32_MAX, 9, 0777, 0, 0, 13, "777 0:9 777 0:9"},
               {"/v/there/e/f", 0, UINT32_MAX, UINT32_MAX, UINT32_MAX, 0, 0, 12, "750 0:0 750 0:0"},
               {"/v/there", 1, 1, 2, 0777, 0, 0, 8, "755 0:0 700 7:8"},
               {"/", 1, 1, 2, 0777, 0, 0, 1, nullptr},
               {"/v/file", 0, 1, 2, 0777, -1, kErrExists, 7, nullptr},
               {"/v/file/x/y", 0, 1, 2, 0777, -1, kErrNotFolder, 7, nullptr},
               {"/proc/x/y", 0, 1, 2, 0777, -1, kErrMakeFolder, 7, nullptr},
               {"", 0, 1, 2, 0777, -1, kErrBadParameter, 0, nullptr},
               {"/v/file/x", 1, 3, 4, 0711, 0, 0, 9, "711 3:4 711 3:4"}};
  umask(027);
  for (const auto &each : cases) {
    // Rows without replace must leave the file alone. The last row turns it into a folder, so none
    // that needs the file may follow.
    if (each.replace == 0) EQUAL(Text("/v/file"), "kept\n");
    const char *end = each.path;
    TLIBCErrSetEx(0, "", 0);
    const int result = TEBOFSMkdirP(each.path, &end, each.replace, each.uid, each.gid, each.mode);
    EQUAL(Format("%s %d %x %zu", each.path, result, TLIBCErrGet(), static_cast<size_t>(end - each.path)),
          Format("%s %d %x %zu", each.path, each.result, each.error, each.end));
    // Shows the parent first and then the folder itself; xargs puts both on one line.
    if (each.made)
      EQUAL(Shell(Format("cd %s && stat -Lc '%%a %%u:%%g' .. . | xargs", each.path)), std::string(each.made) + "\n");
  }
  // umask returns the mask that was set before, so this also shows that the calls left it as it
  // was.
  EQUAL(umask(0), 027);
  EQUAL(Shell("stat -c '%a %u:%g' /v/there"), "700 7:8\n");
}

TEST("two who make the same folders at once both get them") {
  // Both processes run the loop from 0, so one often finds a folder that the other has just made,
  // and that must count as success. The child leaves with _exit so that it doesn't go on with the
  // test.
  const pid_t other = fork();
  for (int i = 0; i < 2000; i++)
    if (TEBOFSMkdirP(Format("/tmp/%d/a/b/c", i).c_str(), nullptr, 0, 1, 1, 0755) != 0) {
      if (other == 0) _exit(1);
      TestFailed(__FILE__, __LINE__, Format("folder %d, error 0x%X", i, TLIBCErrGet()));
    }
  if (other == 0) _exit(0);
  int status;
  CHECK(waitpid(other, &status, 0) == other);
  EQUAL(status, 0);
}

TEST("a folder fits on another volume when all of it does") {
  CallAsItself();
  MountNew("ext4", "/volume2", "20M");
  // The files are all holes and take next to no blocks. That full, with 30M in a hidden file,
  // doesn't fit into 20M shows that lengths are counted.
  Shell(
      "mkdir -p /volume1/@x/sub && cd /volume1/@x/sub && truncate -s 9M one && ln one two && ln -s /etc loop && "
      "ln -s sub /volume1/@x/link && mkdir ../full && truncate -s 30M ../full/.hidden && mkdir -p /volume1/small");
  const struct {
    const char *name, *sub, *base, *target;
    int result;
  } cases[] = {{"sub", "@x", "/volume1", "/volume2", 0},   {"full", "@x", "/volume1", "/volume2", 1},
               {"@x", nullptr, "/volume1", "/volume2", 1}, {"small", nullptr, "/volume1", "/volume2", 0},
               {"full", "@x", "/volume1", "/missing", -1}, {"missing", "@x", "/volume1", "/volume2", -1},
               {"", "@x", "/volume1", "/volume2", -1}};
  for (const auto &each : cases) {
    const int result = CheckTargetFolderSize(each.name, each.sub, each.base, each.target);
    if (result != each.result) TestFailed(__FILE__, __LINE__, Format("%s: %d", each.name, result));
  }
  Shell("mv /volume1/@x /volume1/y && ln -s y /volume1/@x");  // a share may lie elsewhere
  // If the link itself were measured instead of the folder behind it, it would fit and give 0.
  EQUAL(CheckTargetFolderSize("@x", nullptr, "/volume1", "/volume2"), 1);

  uint64_t bytes = 0;
  EQUAL(TLIBGetDirSize("/volume1", &bytes), 0);
  // du counts blocks here, so unlike above the holes add nothing.
  EQUAL(std::to_string(bytes / 1024), std::string(Trim(Shell("du -skl /volume1 | cut -f1"))));
  // Taken as an option, this name would make du succeed.
  EQUAL(TLIBGetDirSize("--help", &bytes), -1);
  // Files that go meanwhile count nothing.
  const pid_t busy = fork();
  if (busy == 0) {
    for (int i = 0;; i++) {
      // Each of the hundred names is made in one round and removed a hundred rounds later, so
      // folders vanish while the parent is counting.
      const std::string folder = Format("/volume1/y/sub/%d", i % 100);
      if (mkdir(folder.c_str(), 0755) != 0) rmdir(folder.c_str());
    }
  }
  for (int i = 0; i < 1000; i++) {
    EQUAL(TLIBGetDirSize("/volume1/y/sub", &bytes), 0);
    EQUAL(CheckTargetFolderSize("sub", "y", "/volume1", "/volume2"), 0);
  }
  kill(busy, SIGKILL);
  EQUAL(TEBOFSHasFreeSizeForMetaDataStore("/volume2"), 0);
  EQUAL(TEBOFSHasFreeSizeForMetaDataStore("/missing"), -1);
}
