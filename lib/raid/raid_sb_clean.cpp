#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/files.h"
#include "common/kernel/partitions.h"
#include "raid/raid_internal.h"

int RAIDSBClean(const char *device) {
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  return RunMdadm({"--zero-superblock", device}) == 0 ? 0 : FAILED("Failed to zero RAID superblock '%s'", device);
}

// What somebody keeps on USB or eSATA is his copy of a member. One that has failed stays in its bay.
static bool IsOutside(const std::string &device) {
  const KeepRecord keep;
  int container;
  return DiskContainerGet(device.c_str(), &container) == 0 && container & (DISK_CONTAINER_USB | DISK_CONTAINER_ESATA);
}

enum class Which { kAll, kUnused };

static int CleanByUUID(const char *uuid, Which which) {
  const auto partitions = ReadPartitions();
  if (!partitions) return -1;
  for (const KernelPartition &partition : *partitions) {
    if (!partition.name.starts_with("sd")) continue;
    const std::string device = "/dev/" + partition.name;
    RAID_SB sb;
    if (IsOutside(device)) continue;
    if (RAIDSBGet(device.c_str(), &sb) != 1 || strcmp(sb.uuid, uuid) != 0) continue;
    if (which == Which::kUnused) {
      // At the end of a disk, the old format's mark of its last partition also reads as one of the disk.
      const std::string folder = "/sys/class/block/" + partition.name;
      const auto users = Glob(folder + "/holders/*"), usersOfPartitions = Glob(folder + "/*/holders/*");
      if (!users || !usersOfPartitions) return -1;
      if (!users->empty() || !usersOfPartitions->empty()) continue;
    }
    LOG(LOG_ERR, "[Info] Clean RAID superblock on '%s'", device.c_str());
    if (RAIDSBClean(device.c_str()) < 0) return FAILED("Failed to clean suerblock of '%s'", device.c_str());
  }
  return 0;
}

int RAIDSBCleanByUUID(void *, const char *uuid) {
  const AsRoot root;
  if (!uuid || !*uuid) return FAIL(kErrBadParameter, "Bad parameters");
  return CleanByUUID(uuid, Which::kAll);
}

int RAIDSBCleanFormer(const char *mdPath) {
  const AsRoot root;
  RaidInfo info;
  const int found = RAIDInfoGet(mdPath, Out(info));
  // An array that lacks a member may yet need a former one. The driver still counts those that were pulled out.
  if (found < 1 || RAIDDiskCount(info->disks, RAID_DISK_IN_SYNC) < info->raidDisks) return found < 0 ? -1 : 0;
  char uuid[sizeof info->uuid];
  return RAIDUUIDGet(mdPath, uuid, sizeof uuid) == 1 ? CleanByUUID(uuid, Which::kUnused) : -1;
}
