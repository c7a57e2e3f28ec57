/*
 * Runs some work on the files of a device, mounted or not. Where the device is mounted already,
 * the work runs at once in the caller's process. Otherwise a process of its own mounts the device
 * out of sight of the others, works there and unmounts it. What the work changes in memory may
 * therefore be lost to the caller; only its result is sure to come back.
 */
#include "common/common.h"

#include <sched.h>
#include <sys/mount.h>

#include "common/outlive_caller.h"
#include "common/volumes/btrfs.h"
#include "fs/fs_internal.h"

// A device has many names, and btrfs hides its number.
static bool IsSource(const Mount &mount, dev_t device) {
  struct stat source;
  return mount.source.starts_with('/') && stat(mount.source.c_str(), &source) == 0 && S_ISBLK(source.st_mode) &&
         source.st_rdev == device;
}

// In a process that sees its own mounts alone. Other volumes may be unmounted meanwhile: it keeps none of them.
static int MountAndWork(const char *device, int type, const std::function<int(const std::string &)> &work,
                        Place caller) {
  constexpr char kFolder[] = "/run/tebomount";  // empty for all other processes, which leave it there
  // The new namespace begins as a copy whose shared mounts would still pass changes on to the
  // others. As slaves they pass nothing back, yet unmounts from outside still arrive.
  if (unshare(CLONE_NEWNS) != 0 || mount(nullptr, "/", nullptr, MS_REC | MS_SLAVE, nullptr) != 0)
    return FAIL_AT(caller, kErrCommand, "Failed to have mounts of its own, errno=%m");
  const auto mounts = ReadMounts(caller);
  if (!mounts) return -1;
  // The last come first, since they may lie inside earlier ones. Detaching touches only this
  // process's copies, which would otherwise keep those volumes in use.
  for (auto other = mounts->rbegin(); other != mounts->rend(); ++other)
    if (other->path.starts_with("/volume")) umount2(other->path.c_str(), MNT_DETACH);
  if (mkdir(kFolder, 0700) != 0 && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "Failed to find a place for %s, errno=%m", device);
  const auto mountThere = [&] { return Run({"/bin/mount", "-t", rgszFsType[type], device, kFolder}); };
  if (MountAmongCopies(rgszFsType[type], mountThere) != 0)
    return FAIL_AT(caller, kErrCommand, "Failed to mount %s", device);
  const int result = work(kFolder);
  // A failed unmount doesn't change the result: the mount goes with the namespace when the process
  // ends.
  if (umount2(kFolder, 0) != 0) LOG(LOG_ERR, "Failed to unmount %s, errno=%m", device);
  return result;
}

int OnMounted(const char *device, const std::function<int(const std::string &folder)> &work, Place caller) {
  struct stat node;
  const auto mounts = ReadMounts(caller);
  if (!mounts) return -1;
  if (stat(device, &node) != 0 || !S_ISBLK(node.st_mode)) return FAIL_AT(caller, kErrDevice, "%s is no device", device);
  for (const Mount &mount : *mounts)
    if (IsSource(mount, node.st_rdev)) return work(mount.path);
  // The type is used as an index into the names later, so a negative one must stop here.
  const int type = TEBOFSTypeGetFromDisk(device);
  if (type < 0 || RefuseWithoutCache(device, caller) < 0) return -1;
  return InOwnProcess([&] { return MountAndWork(device, type, work, caller); }, caller).value_or(-1);
}
