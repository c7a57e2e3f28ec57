/*
 * Finds the kernel's own name for the block device behind a path, and with it how many block
 * groups of an ext4 file system have their inode tables cleared. The name leads to a file in /sys.
 * Where that can't be read, the groups are counted in what dumpe2fs prints.
 */
#include "common/common.h"

#include <sys/sysmacros.h>

#include "fs/fs_internal.h"

int TEBOFSGetDiskNameByDevice(const char *path, char *name, size_t size) {
  const AsRoot root;
  if (!path || !name || size == 0) return FAIL(kErrBadParameter, "bad parameters");
  char device[PATH_MAX];
  if (TEBOVolPathToDevPath(path, device, sizeof device) < 0) return -1;
  struct stat node;
  if (stat(device, &node) != 0) return RECORD(kErrCommand);
  if (!S_ISBLK(node.st_mode)) return FAIL(kErrBadParameter, "bad parameters, not a block device.");
  // The device number leads to the kernel's name whatever the node is called: 9:2 resolves to a
  // folder that ends in "/md2", and a name in /dev/mapper to one like "dm-0".
  const std::string link = Format("/sys/dev/block/%u:%u", major(node.st_rdev), minor(node.st_rdev));
  const Heap<char> resolved(realpath(link.c_str(), nullptr));
  if (!resolved) return RECORD(kErrCommand);
  return CopyText(name, size, BaseName(resolved.get())) ? 0 : RECORD(kErrBufferTooSmall);
}

// A kernel that has no such file marks each block group whose table is cleared.
static bool CountGroups(const char *path, int *cleared, int *all) {
  char device[PATH_MAX];
  if (TEBOVolPathToDevPath(path, device, sizeof device) < 0) return false;
  const ToolOutput output = RunForOutput({"/sbin/dumpe2fs", device});
  if (output.status != 0) return false;
  *cleared = *all = 0;
  for (const std::string_view line : output.Lines()) {
    if (!line.starts_with("Group ")) continue;
    ++*all;
    *cleared += line.find("ITABLE_ZEROED") != std::string_view::npos;
  }
  // Output without a single group is a failure, not an answer of 0 out of 0.
  return *all > 0;
}

int FSExt4LazyinitInfo(const char *path, int *first, int *second) {
  const AsRoot root;
  if (!path || !first || !second) return FAIL(kErrBadParameter, "bad parameters");
  char name[128];
  if (TEBOFSGetDiskNameByDevice(path, name, sizeof name) < 0) return -1;
  const auto line = ReadFirstLine(Format("/sys/fs/ext4/%s/lazyinit_info", name));
  // Only a file that can't be read leads to the count. One that is read but doesn't hold two
  // numbers is an error.
  if (line ? sscanf(line->c_str(), "%d %d", first, second) == 2 : CountGroups(path, first, second)) return 0;
  return FAIL(kErrRead, "fail to get lazyinit info");
}
