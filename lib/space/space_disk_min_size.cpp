#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "space/space_internal.h"

namespace {

constexpr uint64_t kSector = 512;

// What an array takes of each member.
uint64_t SizeOfMember(const RAID_INFO &raid) {
  return raid.componentSize + static_cast<uint64_t>(RAIDReservedSizeGet(&raid));
}

// On arrays with members of equal rights, the smallest that still holds its part.
int MinOfArrays(const SPACE_MIN_SIZE_INPUT &request, uint64_t &bytes) {
  constexpr int kLastOnSystemDisks = 99;
  const SPACE_DISK_RESERVE system = {SPACE_RESERVE_SYSTEM, 0, request.layout};
  for (const RAID_LIST &node : Each(request.space->raids)) {
    const RAID_INFO &raid = *node.info;
    if ((request.mdPath && strcmp(request.mdPath, raid.path) != 0) || raid.componentSize == 0) continue;
    uint64_t size = SizeOfMember(raid);
    if (raid.number <= kLastOnSystemDisks) {
      const uint64_t reserved = TEBOSpaceDiskReservedSizeGet(&system);
      if (reserved == 0) return -1;
      size += reserved * kSector;
    }
    bytes = bytes ? std::min(bytes, size) : size;
  }
  return 0;
}

bool IsMember(const RAID_INFO &raid, const char *disk) { return RAIDDiskListSearch(raid.disks, disk, nullptr) == 1; }

// The disk that a degraded flexible space lacks: a faulty member, or one that carries an array's superblock outside it.
std::string FindLostDisk(const SPACE_INFO &space) {
  StringList disks;
  if (!disks || TEBOSpaceDiskEnum(&space, &disks.get) < 0) return {};
  for (const RAID_LIST &node : Each(space.raids)) {
    if (node.info->status != RAID_DEGRADED) continue;
    for (const RAID_DISK &member : Each(node.info->disks)) {
      char disk[128];
      if (member.status == RAID_DISK_FAULTY && DiskPartitionNumRemove(member.path, disk, sizeof disk) == 0) return disk;
    }
    for (const char *disk : disks)
      if (!IsMember(*node.info, disk) && RAIDIsDiskBelongTo(node.info, 0, disk)) return disk;
  }
  return {};
}

// The end of the highest partition that a new disk is needed for: in the place of a lost disk those whose superblock that
// one carries, else those of the degraded arrays, or of all. 1, 0 when there is none, -1.
int FindHighestEnd(const SPACE_INFO &space, const std::string &lost, uint64_t &bytes) {
  const bool isDegraded = space.status & SPACE_STATUS_DEGRADED;
  int highest = 0;
  for (const RAID_LIST &node : Each(space.raids)) {
    if (isDegraded && lost.empty() && node.info->status != RAID_DEGRADED) continue;
    const auto partition = MemberPartition(*node.info);
    if (!partition) return -1;
    if (partition->number <= highest) continue;
    if (!lost.empty() && !RAIDIsDiskBelongTo(node.info, partition->number, lost.c_str())) continue;
    highest = partition->number;
    bytes = (partition->end + 1) * kSector;
  }
  return highest > 0;
}

int MinOfFlexible(const SPACE_INFO &space, uint64_t &bytes) {
  const std::string lost = space.status & SPACE_STATUS_DEGRADED ? FindLostDisk(space) : "";
  int found = lost.empty() ? 0 : FindHighestEnd(space, lost, bytes);
  if (found == 0) found = FindHighestEnd(space, "", bytes);  // a dead disk carries nothing that could be read
  if (found != 0) return std::min(found, 0);
  return FAIL(kErrNoDisk, "No array of [%s] needs a disk", space.path);
}

// 1 when some disk is too small, but for those that a disk of the space equals; 0; -1.
int HasTooSmall(const SPACE_INFO &space, PTLIBSZLIST disks, const std::vector<uint64_t> &accepted) {
  int layout;
  uint64_t least;
  if (PartitionLayoutGet(&layout) < 0) return FAILED("Failed to get partition layout");
  const SPACE_MIN_SIZE_INPUT request = {&space, nullptr, &layout};
  if (TEBOSpaceMinDiskSizeGet(&request, &least) < 0)
    return FAILED("Failed to get minial disk size of space: [%s]", space.path);
  for (int i = 0; i < disks->count; i++) {
    uint64_t sectors;
    if (DiskSizeGet(disks->items[i], &sectors) != 1)
      return FAIL(kErrNoDisk, "Failed to get disk size: [%s]", disks->items[i]);
    const bool isAccepted = std::find(accepted.begin(), accepted.end(), sectors) != accepted.end();
    if (!isAccepted && sectors * kSector < least) return 1;
  }
  return 0;
}

}  // namespace

int TEBOSpaceMinDiskSizeGet(const SPACE_MIN_SIZE_INPUT *request, uint64_t *bytes) {
  if (!request || !request->space || !bytes) return RECORD(kErrBadParameter);
  const SPACE_INFO &space = *request->space;
  *bytes = 0;
  if (space.referenceType == SPACE_REF_SSD_CACHE) {
    constexpr uint64_t kBeforePartition = 2048 * kSector;
    if (!space.raids) return RECORD(kErrBadParameter);
    *bytes = SizeOfMember(*space.raids->info) + kBeforePartition;
    return 0;
  }
  switch (space.deviceType) {
    case SPACE_DEV_DISK:
      return 0;
    case SPACE_DEV_VXR:
      return MinOfFlexible(space, *bytes);
    case SPACE_DEV_RAID:
    case SPACE_DEV_EUNIT_RAID:
    case SPACE_DEV_MIXED_RAID:
    case SPACE_DEV_RAID_GROUP:
      return MinOfArrays(*request, *bytes);
    default:
      LOG(LOG_DEBUG, "unsupport space type: %d", space.deviceType);
      return 0;
  }
}

int TEBOSpaceMaxDiskSizeGet(const SPACE_INFO *space, uint64_t *bytes) {
  constexpr uint64_t kOldSuperblockLimit = uint64_t{2} << 40;
  if (!space || !bytes) return FAIL(kErrBadParameter, "Bad parameters");
  *bytes = 0;
  if (space->deviceType < SPACE_DEV_VXR || space->deviceType > SPACE_DEV_RAID_GROUP)
    LOG(LOG_ERR, "unsupport space type: %d", space->deviceType);
  const bool isLimited = space->deviceType == SPACE_DEV_RAID || space->deviceType == SPACE_DEV_EUNIT_RAID ||
                         space->deviceType == SPACE_DEV_MIXED_RAID;
  if (isLimited && space->raids && space->raids->info->majorVersion == 0 && space->raids->info->minorVersion == 90)
    *bytes = kOldSuperblockLimit;
  return 0;
}

int TEBOSpaceDiskIsSizeEnough(const SPACE_INFO *space, PTLIBSZLIST disks) {
  if (!space || !disks) return FAIL(kErrBadParameter, "bad parameters");
  return HasTooSmall(*space, disks, {});
}

int TEBOSpaceDiskIsSizeEnoughForAction(int task, const SPACE_INFO *space, PTLIBSZLIST disks) {
  if (!space || !disks) return FAIL(kErrBadParameter, "bad parameters");
  std::vector<uint64_t> accepted;
  if (space->deviceType == SPACE_DEV_VXR && task == SPACE_TASK_ADD_DISK) {
    StringList own;
    if (!own || TEBOSpaceDiskEnum(space, &own.get) < 0) return FAILED("Failed to get space disks");
    for (const char *disk : own)
      if (uint64_t sectors; DiskSizeGet(disk, &sectors) == 1) accepted.push_back(sectors);
  }
  return HasTooSmall(*space, disks, accepted);
}
