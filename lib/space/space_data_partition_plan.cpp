#include "common/common.h"

#include <inttypes.h>
#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "common/spaces/partition_plan.h"
#include "space/space_internal.h"

namespace {

using DiskSizes = std::vector<SPACE_DISK_SIZE>;
using Existing = std::vector<SPACE_DATA_PARTITION>;

std::optional<DiskSizes> ReadSizes(PTLIBSZLIST disks, int layout) {
  SPACE_DISK_SIZE *sizes = nullptr;
  const int count = TEBOSpaceDiskSizeEnum(disks, layout, &sizes);
  const Heap<SPACE_DISK_SIZE> owner(sizes);
  if (count < 1) return FAILED("Failed to enum disk size: %d", count);
  return DiskSizes(sizes, sizes + count);
}

std::optional<DiskSizes> ReadSpaceDisks(const SPACE_INFO &space, int layout) {
  StringList disks;
  if (!disks || TEBOSpaceDiskEnum(&space, &disks.get) < 1)
    return FAILED("Failed to enum disk of space '%s'", space.path);
  return ReadSizes(disks.get, layout);
}

PlanDisk Free(const SPACE_DISK_SIZE &disk) { return {disk.disk, disk.size, disk.freeSize}; }
PlanDisk FreeBehind(const SPACE_DISK_SIZE &disk, uint64_t end) {
  return {disk.disk, disk.size, disk.alignedSize > end + 1 ? disk.alignedSize - end - 1 : 0};
}

int AppendLayers(PartitionList &list, std::vector<PlanDisk> disks, int first, int protection, int fill) {
  const int count = static_cast<int>(disks.size());
  const auto layers = PlanLayers(std::move(disks), first, protection, fill);
  if (!layers) return FAIL(kErrBadParameter, "redundant disk count (%d) should be 1 or 2", protection);
  if (layers->empty()) LOG(LOG_ERR, "no room for a partition from %d on, disk count=%d", first, count);
  for (const PlanLayer &layer : *layers)
    if (AppendNode(list, layer, fill) < 0) return -1;
  return 0;
}

// A new disk replaces those of similar size only with a partition like theirs. Where the space also has arrays of whole
// disks, only the disks of the array that grows have one.
int AlignToSpace(const SPACE_DISK_INPUT &request, int layout, std::vector<PlanDisk> &disks) {
  SPACE_INFO space = *request.space;
  RAID_LIST growing = {const_cast<RAID_INFO *>(request.raid), nullptr, 1};
  if (request.raid) space.raids = &growing;
  const auto others = ReadSpaceDisks(space, layout);
  if (!others) return FAILED("Fail to enum space disk size");
  for (PlanDisk &disk : disks) {
    const auto similar = std::find_if(others->begin(), others->end(),
                                      [&disk](const auto &other) { return IsSimilar(disk.size, other.size); });
    if (similar == others->end()) {
      disk.room -= std::min(disk.room, kMargin);
      continue;
    }
    uint64_t start;
    uint32_t type;
    const int64_t size = RCPartitionConfigs(3, similar->disk, &start, &type);
    if (size <= 0) return FAIL(kErrRead, "Fail to get partition info of %d partition of [%s]", 3, similar->disk);
    if (static_cast<uint64_t>(size) > disk.room)
      return FAIL(kErrTooSmall, "%s is too small to join %s", disk.path.c_str(), similar->disk);
    disk.room = static_cast<uint64_t>(size);
  }
  return 0;
}

int PlanPrimary(const SPACE_DISK_INPUT &request, int layout, PartitionList &list) {
  const auto sizes = ReadSizes(request.disks, layout);
  if (!sizes) return -1;
  std::vector<PlanDisk> disks;
  for (const SPACE_DISK_SIZE &size : *sizes) disks.push_back(Free(size));
  if (!request.fill) {
    if (!request.space)
      EqualizeRoom(disks);
    else if (AlignToSpace(request, layout, disks) < 0)
      return -1;
  }
  for (const PlanDisk &disk : disks) {
    if (disk.room == 0) return FAIL(kErrTooSmall, "%s is too small", disk.path.c_str());
    if (AppendNode(list, {3, disk.room, {disk.path}}, request.fill) < 0) return -1;
  }
  return 0;
}

int PlanWholeDisks(const SPACE_DISK_INPUT &request, int layout, PartitionList &list) {
  const auto sizes = ReadSizes(request.disks, layout);
  if (!sizes) return -1;
  for (const SPACE_DISK_SIZE &size : *sizes)
    if (AppendNode(list, {-1, size.size, {size.disk}}, request.fill) < 0) return -1;
  return 0;
}

int PlanNewFlexible(const SPACE_DISK_INPUT &request, int layout, PartitionList &list) {
  const auto sizes = ReadSizes(request.disks, layout);
  if (!sizes) return -1;
  std::vector<PlanDisk> disks;
  for (const SPACE_DISK_SIZE &size : *sizes) disks.push_back(Free(size));
  if (disks.size() == 1 && LayerSize(disks[0].room) == 0)
    return FAIL(kErrTooSmall, "%s is too small", disks[0].path.c_str());
  return AppendLayers(list, std::move(disks), kFirstLayer, request.protection, request.fill);
}

// New disks get the partitions that the space has, as far as they reach, then what is free on all disks gets new ones.
int PlanFlexibleGrowth(const SPACE_DISK_INPUT &request, int layout, PartitionList &list) {
  const SPACE_INFO &space = *request.space;
  SPACE_DATA_PARTITION *found = nullptr;
  const int count = TEBOSpaceDiskDataPartitionLayoutGet(&space, &found);
  const Heap<SPACE_DATA_PARTITION> owner(found);
  if (count < 1) return FAILED("Failed to get partition layout of '%s'", space.path);
  const auto added = ReadSizes(request.disks, layout), own = ReadSpaceDisks(space, layout);
  if (!added || !own) return -1;
  for (const SPACE_DATA_PARTITION &partition : Existing(found, found + count)) {
    PlanLayer layer = {partition.number, partition.size, {}};
    for (const SPACE_DISK_SIZE &disk : *added)
      if (disk.alignedSize > partition.end) layer.disks.emplace_back(disk.disk);
    if (!layer.disks.empty() && AppendNode(list, layer, request.fill) < 0) return -1;
  }
  if (space.deviceType != SPACE_DEV_VXR) return 0;
  const SPACE_DATA_PARTITION &last = found[count - 1];
  std::vector<PlanDisk> disks;
  for (const DiskSizes *sizes : {&*own, &*added})
    for (const SPACE_DISK_SIZE &disk : *sizes) disks.push_back(FreeBehind(disk, last.end));
  return AppendLayers(list, std::move(disks), last.number + 1, space.protection, 0);
}

int PlanByType(const SPACE_DISK_INPUT &request, int type, int layout, PartitionList &list) {
  if (type == DATA_PART_LOGICAL)
    return request.space ? PlanFlexibleGrowth(request, layout, list) : PlanNewFlexible(request, layout, list);
  return type == DATA_PART_PRIMARY ? PlanPrimary(request, layout, list) : PlanWholeDisks(request, layout, list);
}

}  // namespace

int AppendNode(PartitionList &list, const PlanLayer &layer, int fill) {
  PartitionList node(TEBOSpacePartitionListAlloc());
  if (!node) return -1;
  node->number = layer.number;
  node->size = layer.size;
  node->fill = fill;
  for (const std::string &disk : layer.disks)
    if (TLIBCSzListPush(&node->disks, disk.c_str()) < 0) return -1;
  LOG(LOG_DEBUG, "part no: %d, PartSize: %" PRIu64 ", disks: %d", layer.number, layer.size, node->disks->count);
  return TEBOSpacePartitionListPush(Out(list), node.release());
}

std::optional<SPACE_DATA_PARTITION> MemberPartition(const RAID_INFO &raid, uint32_t *type) {
  for (const RAID_DISK &member : Each(raid.disks)) {
    char disk[128];
    uint64_t start;
    uint32_t found;
    const int number = TEBODiskPartitionNumGet(member.path, disk, sizeof disk);
    const int64_t sectors = number > 0 ? RCPartitionConfigs(number, disk, &start, &found) : -1;
    if (sectors <= 0) continue;
    if (type) *type = found;
    const auto size = static_cast<uint64_t>(sectors);
    return SPACE_DATA_PARTITION{number, start, start + size - 1, size};
  }
  return FAIL(kErrRead, "Failed to get a partition of [%s]", raid.path);
}

int TEBOSpaceDiskDataPartitionTypeGet(int deviceType, const RAID_INFO *raid, int *type) {
  constexpr int kLastInternalArray = 100;
  if (!type) return FAIL(kErrBadParameter, "Bad parameters");
  if (deviceType == SPACE_DEV_MIXED_RAID && !raid)
    return FAIL(kErrBadParameter, "Failed to decide data partition layout type: errno=no RAID info");
  if (deviceType == SPACE_DEV_VXR)
    *type = DATA_PART_LOGICAL;
  else if (deviceType == SPACE_DEV_EUNIT_RAID ||
           (deviceType == SPACE_DEV_MIXED_RAID && raid->number > kLastInternalArray))
    *type = DATA_PART_WHOLE_DISK;
  else
    *type = DATA_PART_PRIMARY;
  return 0;
}

int TEBOSpaceDiskDataPartitionLayoutGet(const SPACE_INFO *space, SPACE_DATA_PARTITION **partitions) {
  if (!space || !partitions) return FAIL(kErrBadParameter, "Bad parameters");
  const int count = space->raids ? RAIDListCount(space->raids) : 0;
  if (count < 1) return FAIL(kErrNoDisk, "Space '%s' has no RAID", space->path);
  Heap<SPACE_DATA_PARTITION> found(
      static_cast<SPACE_DATA_PARTITION *>(calloc(static_cast<size_t>(count), sizeof(SPACE_DATA_PARTITION))));
  if (!found) return FAIL(kErrNoMemory, "Failed to alloc space partition, errno=%m");
  SPACE_DATA_PARTITION *next = found.get();
  for (const RAID_LIST &node : Each(space->raids)) {
    const auto partition = MemberPartition(*node.info);
    if (!partition) return -1;
    if (partition->number != 3 && partition->number < kFirstLayer)
      return FAIL(kErrMalformed, "Bad partition number: %d", partition->number);
    *next++ = *partition;
  }
  std::sort(found.get(), next, [](const auto &one, const auto &other) { return one.number < other.number; });
  *partitions = found.release();
  return count;
}

int TEBOSpaceDiskDataPartitionPlan(const SPACE_DISK_INPUT *request, SPACE_PARTITION_LIST **list, int *type) {
  if (!request || !request->disks || request->disks->count == 0 || !list || !type)
    return FAIL(kErrBadParameter, "Bad parameters");
  int planned, layout = request->layout;
  if (TEBOSpaceDiskDataPartitionTypeGet(request->deviceType, request->raid, &planned) < 0)
    return FAILED("Failed to get disk data partition type");
  if (request->keepLayout && PartitionLayoutGetByDisk(request->disks, &layout) < 0)
    return FAILED("Failed to get layout partition, errno=0x%X", TLIBCErrGet());
  if (layout < 1 || layout > kNewestLayout) {
    LOG(LOG_ERR, "Wrong partition layout version [%d]", layout);
    layout = kNewestLayout;
  }
  if (planned != DATA_PART_LOGICAL && !request->level) return FAIL(kErrBadParameter, "Bad parameters");
  PartitionList plan;
  if (PlanByType(*request, planned, layout, plan) < 0) return FAILED("failed to decide partition layout: %d", planned);
  *list = plan.release();
  *type = planned;
  return 0;
}
