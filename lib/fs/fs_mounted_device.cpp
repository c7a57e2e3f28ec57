#include "common/common.h"

#include <sys/mount.h>

#include "fs/fs_internal.h"

// A device has many names, and btrfs hides its number.
static bool IsSource(const Mount &mount, dev_t device) {
  struct stat source;
  return mount.source.starts_with('/') && stat(mount.source.c_str(), &source) == 0 && S_ISBLK(source.st_mode) &&
         source.st_rdev == device;
}

MountedDevice::MountedDevice(const char *device, Place caller) {
  struct stat node;
  const auto mounts = ReadMounts(caller);
  if (!mounts) return;
  if (stat(device, &node) != 0 || !S_ISBLK(node.st_mode)) {
    FAIL_AT(caller, kErrDevice, "%s is no device", device);
    return;
  }
  for (const Mount &mount : *mounts)
    if (IsSource(mount, node.st_rdev)) {
      path = mount.path;
      return;
    }
  std::string folder = "/run/teboXXXXXX";
  const int type = TEBOFSTypeGetFromDisk(device);
  if (type < 0 || !mkdtemp(folder.data())) {
    FAIL_AT(caller, kErrMakeFolder, "Failed to find a place for %s, errno=%m", device);
  } else if (Run({"/bin/mount", "-t", rgszFsType[type], device, folder}) != 0) {
    rmdir(folder.c_str());
    FAIL_AT(caller, kErrCommand, "Failed to mount %s", device);
  } else {
    path = own_ = folder;
  }
}

MountedDevice::~MountedDevice() {
  if (own_.empty()) return;
  if (umount2(own_.c_str(), 0) != 0) LOG(LOG_ERR, "Failed to unmount %s, errno=%m", own_.c_str());
  rmdir(own_.c_str());
}
