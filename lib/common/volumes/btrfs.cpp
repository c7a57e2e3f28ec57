#include "common/common.h"

#include "common/volumes/btrfs.h"

#include <linux/btrfs.h>
#include <sys/ioctl.h>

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
  const int status = mount();
  if (status == 0 || fsName != "btrfs") return status;
  const Fd kernel = Open("/dev/btrfs-control", O_RDWR);
  btrfs_ioctl_vol_args all{};
  if (!kernel || ioctl(kernel.Get(), BTRFS_IOC_FORGET_DEV, &all) != 0) return status;  // what is mounted stays known
  const int second = mount();
  // Others are on several disks, and are mounted only while the kernel knows all of them. The tool complains of the copies.
  const KeepRecord keep;
  RunBtrfs({"device", "scan"});
  return second;
}
