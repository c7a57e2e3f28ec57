#include "common/common.h"

#include "common/volumes/btrfs.h"

#include <linux/btrfs.h>
#include <sys/ioctl.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/kernel/mounts.h"

int RunBtrfs(std::initializer_list<std::string> arguments, Place caller) {
  const char *const tool = access("/sbin/btrfs", X_OK) == 0 ? "/sbin/btrfs" : "/bin/btrfs";
  if (access(tool, X_OK) != 0) return -1;
  Arguments command = {tool};
  command.insert(command.end(), arguments);
  const int status = Run(command);
  if (status != 0) FAIL_AT(caller, kErrCommand, "Failed to %s, status %d", CommandLine(command).c_str(), status);
  return status;
}

int MountAmongCopies(std::string_view fsName, const std::function<int()> &mount) {
  constexpr char kControl[] = "/dev/btrfs-control";
  constexpr int kSeconds = 60;
  const int status = mount();
  if (status == 0 || fsName != "btrfs") return status;
  const ChangeLock lock(kControl, kSeconds);  // another one's forgetting may be why it failed
  const Fd kernel = Open(kControl, O_RDWR);
  btrfs_ioctl_vol_args all{};  // those that are mounted stay known
  if (lock.Code() || !kernel || ioctl(kernel.Get(), BTRFS_IOC_FORGET_DEV, &all) != 0) return status;
  const int second = mount();
  // Some are on several disks, and are mounted only while the kernel knows all of them. The tool complains of the copies.
  const KeepRecord keep;
  RunBtrfs({"device", "scan"});
  return second == 0 ? 0 : mount();
}

void ReleaseFromTools(const std::string &mountPoint) {
  const KeepRecord keep;
  const auto mounts = ReadMounts();
  const auto isThere = [&](const Mount &mount) { return mount.path == mountPoint && mount.type == "btrfs"; };
  if (!mounts || std::none_of(mounts->begin(), mounts->end(), isThere)) return;  // the driver of another one may hang
  Fd folder = Open(mountPoint.c_str(), O_RDONLY | O_DIRECTORY);
  btrfs_ioctl_dev_replace_args replacement{};
  replacement.cmd = BTRFS_IOCTL_DEV_REPLACE_CMD_STATUS;
  ioctl(folder.Get(), BTRFS_IOC_DEV_REPLACE, &replacement);
  if (replacement.status.replace_state != BTRFS_IOCTL_DEV_REPLACE_STATE_STARTED) {
    ioctl(folder.Get(), BTRFS_IOC_SCRUB_CANCEL);  // would end a replacement, too
    return;
  }
  folder.Reset();
  constexpr int kWritable = 1, kReadOnly = 2;
  if (TEBOVolRemount(mountPoint.c_str(), kReadOnly) == 0) TEBOVolRemount(mountPoint.c_str(), kWritable);
}
