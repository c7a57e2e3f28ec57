/*
 * Runs the partitioning tool on a disk, but only after a check that the disk as a whole is neither
 * mounted nor held.
 */
#include "common/common.h"

#include "common/kernel/mounts.h"
#include "common/spaces/disk_users.h"
#include "partition/partition_internal.h"

int RefuseDiskInUse(const char *disk, Place caller) {
  const AsRoot root;
  const std::string name = BaseName(disk), folder = "/sys/class/block/" + name;
  const auto partitions = Glob(Format("%s/%s*", folder.c_str(), name.c_str())), holders = Glob(folder + "/holders/*");
  const auto mounts = ReadMounts(caller);
  if (!partitions || !holders || !mounts) return -1;
  if (partitions->empty())
    return RefuseInUse(disk, caller);  // the kernel knows all, but tells it of the partitions, too
  // The source must equal the disk's path: a mounted /dev/sda1 doesn't make /dev/sda count as in
  // use.
  const auto isOnDisk = [disk](const Mount &mount) { return mount.source == disk; };
  if (holders->empty() && std::none_of(mounts->begin(), mounts->end(), isOnDisk)) return 0;
  return FAIL_AT(caller, kErrDevice, "%s is in use", disk);
}

int RunPartitionTool(const char *disk, const Arguments &arguments, Place caller) {
  // A refusal gives -1, which is no exit status, so callers have to test for anything but 0.
  if (RefuseDiskInUse(disk, caller) < 0) return -1;
  const AsRoot root;
  Arguments command = {kPartitionTool};
  command.insert(command.end(), arguments.begin(), arguments.end());
  command.emplace_back(disk);
  const int status = Run(command, caller);
  if (status != 0) FAIL_AT(caller, kErrCommand, "Failed to [%s], err=%d", CommandLine(command).c_str(), status);
  return status;
}
