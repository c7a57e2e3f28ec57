/*
 * Finds the partitions that lie on a space's own disks but serve none of its arrays, and returns
 * them as layers, one for each partition number that has any. The exported function collects the
 * space's disks once, then walks the partition numbers and lets each pass add at most one layer to
 * a shared list. The caller gets that list only after every number has been read without error.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "common/spaces/partition_plan.h"
#include "space/space_internal.h"

namespace {

constexpr int kLastGrouped = 14;

// The partitions of one number that lie on the space's disks and are in none of its arrays. 0 or -1.
int AppendUnused(const SPACE_INFO &space, const StringList &disks, int number, PTLIBSZLIST partitions,
                 PartitionList &list) {
  const RAID_INFO *raid = RaidOn(space, number);
  uint32_t typeOfMembers;
  const auto members = raid ? MemberPartition(*raid, &typeOfMembers) : std::nullopt;
  // An array whose member partition can't be determined fails the whole search, because nothing
  // could then be compared with it.
  if (raid && !members) return -1;
  PlanLayer layer = {number, 0, {}};
  for (int i = 0; i < partitions->count; i++) {
    char disk[128];
    uint64_t start;
    uint32_t type;
    if (TEBODiskPartitionNumGet(partitions->items[i], disk, sizeof disk) != number || !disks.Has(disk)) continue;
    const int64_t size = RCPartitionConfigs(number, disk, &start, &type);
    if (size <= 0) return FAIL(kErrRead, "Failed to get partition '%s' size", partitions->items[i]);
    // An array takes what lies as its members do.
    RAID_DISK *member;
    // With an array of this number, a partition counts if its disk is missing from the array or is
    // only a spare there, and if start, size and type all equal those of the members. Without an
    // array, every partition of the number counts.
    const bool isUnused = !raid || RAIDDiskListSearch(raid->disks, disk, &member) == 0 ||
                          member->status == RAID_DISK_SPARE,  // as a growth leaves it that was cut off
        fits =
            !raid || (start == members->start && static_cast<uint64_t>(size) == members->size && type == typeOfMembers);
    if (!isUnused || !fits) continue;
    layer.size = static_cast<uint64_t>(size);
    layer.disks.emplace_back(disk);
  }
  return layer.disks.empty() ? 0 : AppendNode(list, layer, 0);
}

}  // namespace

int TEBOSpaceVXRUnusedPartitionGet(const SPACE_INFO *space, PTLIBSZLIST partitions, SPACE_PARTITION_LIST **list) {
  if (!space || !partitions || !list) return FAIL(kErrBadParameter, "Bad parameters");
  if (space->deviceType != SPACE_DEV_VXR || strcmp(space->path, space->poolPath) != 0) return 0;
  StringList disks;
  if (!disks || TEBOSpaceDiskEnum(space, &disks.get) < 0) return FAILED("Failed to enum disks of [%s]", space->path);
  PartitionList found;
  for (int number = kFirstLayer; number <= kLastGrouped; number++)
    if (AppendUnused(*space, disks, number, partitions, found) < 0) return FAILED("Failed to get unused partition");
  *list = found.release();
  // 1 when at least one layer was found, 0 when there is none; failures have returned before.
  return *list != nullptr;
}
