#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "base/change.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/layouts.h"
#include "common/spaces/system_arrays.h"
#include "common/spaces/unfinished_spaces.h"
#include "space/space_internal.h"

namespace {

int CreateSystemPartitions(const char *disk, int layout) {
  if (PartitionClean(disk, PARTITION_ALL) < 0)
    return FAILED("Failed to clean all partition of %s, errno=0x%X", disk, TLIBCErrGet());
  if (PartitionCreate(disk, PARTITION_SYSTEM, &layout) < 0)
    return FAILED("Failed to create system partition of %s, errno=0x%X", disk, TLIBCErrGet());
  return 0;
}

// An array that can take all disks that the model has room for. It is counted under the lock of its changes: others may widen
// it, too.
void Widen(const char *mdPath) {
  const int wanted = TLIBCMaxSysRaidDiskGet();
  const ChangeLock lock(mdPath, 30);
  RaidInfo raid;
  const bool isRead = lock.Code() == 0 && RAIDInfoGet(mdPath, Out(raid)) == 1;
  if (!isRead || (raid->raidDisks < wanted && RAIDDevCountChange(mdPath, wanted - raid->raidDisks) < 0))
    LOG(LOG_ERR, "Failed to change RAID [%s] device count to %d", mdPath, wanted);
}

int AddMember(const char *mdPath, const char *disk, int partition) {
  char path[128];
  if (TEBODiskDevicePartitionPathGet(disk, partition, path, sizeof path) < 0 || RAIDAdd(mdPath, path) < 0)
    return FAILED("Failed to add %s into %s", disk, mdPath);
  return 0;
}

int JoinNewDisk(const char *disk, int container, int layout) {
  if (container != DISK_CONTAINER_INTERNAL && container != DISK_CONTAINER_EUNIT)
    return FAIL(kErrBadParameter, "Bad disk type: '%s'", disk);
  if (CreateSystemPartitions(disk, layout) < 0)
    return FAILED("Failed to create system partition of disk path '%s', errno=0x%X", disk, TLIBCErrGet());
  LOG(LOG_ERR, "[Info] Create system partition of disk path '%s', diskID.cnr=%d", disk, container);
  if (container == DISK_CONTAINER_EUNIT || RAIDSystemAdd(disk) == 0) return 0;
  return FAILED("Failed to add system partition of %s, errno=0x%X", disk, TLIBCErrGet());
}

int JoinDisk(const RAID_SYSTEM &system, const char *disk, int layout) {
  constexpr int kDamaged = 2;
  DISK_PATH path;
  if (DiskPathParse(disk, &path) < 0) return FAILED("Failed to parse disk path %s, errno=0x%X", disk, TLIBCErrGet());
  int status, root, swap;
  const int isMember = RAIDSystemDiskStatusGet(&system, disk, &status);
  if (isMember < 0) return -1;
  if (!isMember) return JoinNewDisk(disk, path.container, layout);
  if (path.container != DISK_CONTAINER_INTERNAL || status != kDamaged) return 0;
  if (RAIDSystemDiskStatusDetailGet(&system, disk, &root, &swap) < 0)
    return FAILED("Fail to get system raid status of [%s]", disk);
  if (root == RAID_DISK_ABSENT && AddMember("/dev/md0", disk, 1) < 0) return -1;
  const bool needsSwap = swap == RAID_DISK_ABSENT && TEBODiskIsDiskAssignedToSwap(disk) >= 1;
  return needsSwap ? AddMember("/dev/md1", disk, 2) : 0;
}

// The members of one array are made on partitions that count as one group.
int Fold(PartitionList &list) {
  PartitionList folded(TEBOSpacePartitionListAlloc());
  if (!folded) return FAILED("Fail to allocate partition list");
  folded->number = 3;
  folded->size = UINT64_MAX;
  for (const SPACE_PARTITION_LIST &node : Each(list)) {
    folded->size = std::min(folded->size, node.size);
    folded->fill = node.fill;
    for (int i = 0; i < node.disks->count; i++)
      if (TLIBCSzListPush(&folded->disks, node.disks->items[i]) < 0) return -1;
  }
  list = std::move(folded);
  return 0;
}

// The disks of an expansion unit's own arrays have no partitions.
bool IsWholeMember(const SPACE_INFO &space, const char *disk) {
  for (const RAID_LIST &node : Each(space.raids))
    for (const RAID_DISK &member : Each(node.info->disks))
      if (strcmp(member.path, disk) == 0) return true;
  return false;
}

}  // namespace

int TEBOSpaceDiskSysPartitionCreateAndJoin(PTLIBSZLIST disks, int layout) {
  if (!disks) return FAIL(kErrBadParameter, "Bad parameters");
  if (!TLIBCSupportRAID()) {
    char system[128];
    if (TEBODiskSysDevicePathGet(system, sizeof system) < 0) return -1;
    for (int i = 0; i < disks->count; i++) {
      const char *disk = disks->items[i];
      if (strncmp(system, disk, strlen(disk)) != 0 && CreateSystemPartitions(disk, layout) < 0)
        return FAILED("Failed to create system partition of disk path '%s', errno=0x%X", disk, TLIBCErrGet());
    }
    return 0;
  }
  const SystemArrays system;
  if (!system.isRead) return FAILED("Failed to get system RAID info, errno=0x%X", TLIBCErrGet());
  StringList newDisks;
  for (int i = 0, status; i < disks->count; i++)
    if (RAIDSystemDiskStatusGet(&system, disks->items[i], &status) == 0) newDisks.Push(disks->items[i]);
  if (RefuseDisksWithData(newDisks.get) < 0) return -1;
  for (const RAID_INFO *raid : {system.root, system.swap}) Widen(raid->path);
  for (int i = 0; i < disks->count; i++)
    if (JoinDisk(system, disks->items[i], layout) < 0) return -1;
  return 0;
}

int TEBOSpaceDiskSysPartitionSelectAndCreate() { return -1; }

int TLIBSpaceDiskPartitionGet(const SPACE_INFO *space, int *layout) {
  if (!space || !layout) return FAIL(kErrBadParameter, "Bad parameters");
  StringList disks;
  if (!disks || TEBOSpaceDiskEnum(space, &disks.get) < 1) return FAILED("Fail to enum space disks");
  int newest = 0, found;
  for (const char *disk : disks) {
    // A disk that was installed in another way than the others, or is dead, says nothing about them.
    if (!IsWholeMember(*space, disk) && BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), &found))
      newest = std::max(newest, found);
  }
  *layout = newest ? newest : kNewestLayout;
  return 0;
}

int TEBOSpaceDiskInit(SPACE_DISK_INPUT *request, PTLIBSZLIST *partitions, SPACE_PARTITION_LIST **list) {
  const AsRoot root;
  if (!request || !request->disks || (!partitions && !list)) return FAIL(kErrBadParameter, "Bad parameters: no disk");
  request->layout = kNewestLayout;
  if (!request->space && RefuseDisksWithData(request->disks) < 0) return -1;
  if (request->space && TLIBSpaceDiskPartitionGet(request->space, &request->layout) < 0)
    return FAILED("Fail to get disk partition layout of space [%s]", request->space->path);
  PartitionList plan;
  int type;
  if (TEBOSpaceDiskDataPartitionPlan(request, Out(plan), &type) < 0)
    return FAILED("Failed to decide data partition layout: %d", request->deviceType);
  if (!plan) return FAIL(kErrTooSmall, "Too few disks with enough room");
  if (request->space && ForgetMarks(request->disks) < 0) return -1;
  if (type != DATA_PART_WHOLE_DISK && !request->keepLayout &&
      TEBOSpaceDiskSysPartitionCreateAndJoin(request->disks, request->layout) < 0)
    return FAILED("failed to init disks for system");
  if (TEBOSpaceDiskDataPartitionCreate(type, plan.get()) < 0) return FAILED("Failed to create partition: %d", type);
  const bool isOneArray = request->deviceType == SPACE_DEV_RAID || request->deviceType == SPACE_DEV_RAID_GROUP;
  if (isOneArray && Fold(plan) < 0) return -1;
  if (partitions) {
    PTLIBSZLIST paths = TLIBCSzListAlloc(plan->disks->count);
    if (!paths || TEBOSpacePartitionDump2List(plan.get(), &paths) < 0) {
      TLIBCSzListFree(paths);
      return FAILED("Failed to dump partition element to list");
    }
    *partitions = paths;
  }
  if (list) *list = plan.release();
  return 0;
}
