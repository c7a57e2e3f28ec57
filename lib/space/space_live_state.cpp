/*
 * Builds a fresh picture of a known space from what its arrays, volumes and devices report now.
 * LiveSpace copies the known record, replaces its arrays with those that run, and then derives
 * size, device type, protection, state and container. The order matters: the device type is worked
 * out from the arrays and the group, and protection and container look at the device type.
 * AppendRaid, CopyRaids and CopyVg do the copying and keep clear who owns a list while it is
 * changed.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/external.h>

#include "common/spaces/identity.h"
#include "space/space_internal.h"

namespace {

// An array that does not run has taken the space down with it: false.
bool ReadRaids(const RAID_LIST *known, SPACE_INFO &space) {
  bool areComplete = true;
  RaidList raids;
  for (const RAID_LIST &node : Each(known)) {
    RaidInfo raid;
    if (RAIDInfoGet(node.info->path, Out(raid)) == 1) {
      // The registered uuid replaces the one just read, so the array keeps the identity it is
      // known by.
      CopyText(raid->uuid, sizeof raid->uuid, node.info->uuid);
      // Giving up here leaves the space's list null, as LiveSpace set it, and the false makes
      // FillState call the space crashed.
      if (!AppendRaid(raids, std::move(raid))) return false;
    } else {
      // The loop goes on, so the list still holds the arrays that do run.
      areComplete = false;
    }
  }
  space.raids = raids.release();
  return areComplete;
}

uint64_t SizeOf(const SPACE_INFO &space) {
  // A group answers for its spaces, pools included. A pool without a group gets 0, as its path is
  // not asked for a size.
  if (space.vg) return space.vg->totalSize;
  uint64_t size = 0;
  if (space.referenceType != SPACE_REF_POOL) TEBOSpaceDevSizeGet(space.path, &size);
  return size;
}

bool HasMemberPartition(const SPACE_INFO &space, int number) {
  for (const RAID_LIST &node : Each(space.raids)) {
    for (const RAID_DISK &member : Each(node.info->disks)) {
      char disk[128];
      if (TEBODiskPartitionNumGet(member.path, disk, sizeof disk) == number) return true;
    }
  }
  return false;
}

// Arrays numbered above 100 count as those of an expansion unit. Numbers 2, 3 and 101 give one
// unit among three arrays, hence the mixed type; 101 and 102 alone give the pure one.
int DeviceTypeOf(const SPACE_INFO &space) {
  constexpr int kLastInternal = 100;
  int count = 0, units = 0;
  for (const RAID_LIST &node : Each(space.raids)) {
    count++;
    units += node.info->number > kLastInternal;
  }
  if (units) return units == count ? SPACE_DEV_EUNIT_RAID : SPACE_DEV_MIXED_RAID;
  const std::string_view path = space.path;
  const bool hasVg = path.starts_with("/dev/vg");
  if (!hasVg && !path.starts_with("/dev/md")) {
    const DISK_PORT_TYPE port = TEBODiskPortCheck(space.path);
    if (port != UNKNOWN_DEVICE && port != BOOT_DEVICE) return SPACE_DEV_DISK;
  }
  // Partition 5 is tested before partition 3, so a group whose members show both is SPACE_DEV_VXR.
  // Partition 3 counts only with more than one array.
  if (hasVg && HasMemberPartition(space, 5)) return SPACE_DEV_VXR;
  return hasVg && space.vg && count > 1 && HasMemberPartition(space, 3) ? SPACE_DEV_RAID_GROUP : SPACE_DEV_RAID;
}

int ProtectionOf(const SPACE_INFO &space) {
  if (space.deviceType != SPACE_DEV_VXR) return 0;
  // The list can't be empty here: DeviceTypeOf gives this type only after it has found a member in
  // one of the arrays.
  const int level = space.raids->info->level;
  if (!(level & (RAID_1 | RAID_5 | RAID_6))) LOG(LOG_ERR, "unknown RAID level: %d", level);
  return level == RAID_6 ? 2 : 1;
}

void AddState(const RAID_INFO &raid, SPACE_INFO &space) {
  if (raid.status == RAID_CRASHED) {
    space.status |= SPACE_STATUS_CRASHED;
    return;
  }
  if (raid.status == RAID_DEGRADED) space.status |= SPACE_STATUS_DEGRADED;
  // State 1 with 300 of 1000 done adds 300 and 1000. Another state that isn't zero adds 0 and
  // 1000, so waiting work still counts in the total.
  uint64_t done = raid.rebuild.state == 1 ? raid.rebuild.done : 0, total = raid.rebuild.state ? raid.rebuild.total : 0;
  if (!raid.rebuild.state && (raid.level & (RAID_0 | RAID_LINEAR) || raid.raidDisks == 1))
    DiskDDStatusGet(raid.path, &done, &total);
  space.done += done;
  space.total += total;
}

int SyncTaskOf(const RAID_INFO &raid) {
  // The number of disks is tested first, so a RAID_1 of one disk is not taken for a mirror that
  // syncs.
  if (raid.raidDisks == 1 || raid.level & (RAID_0 | RAID_LINEAR)) return SPACE_TASK_SYNC_OTHER;
  return raid.level == RAID_1 ? SPACE_TASK_SYNC_MIRROR : SPACE_TASK_SYNC_PARITY;
}

void FillState(SPACE_INFO &space, bool areRaidsComplete) {
  space.status = areRaidsComplete ? 0 : SPACE_STATUS_CRASHED;
  space.done = space.total = 0;
  for (const RAID_LIST &node : Each(space.raids)) AddState(*node.info, space);
  if (space.vg && space.vg->status == 0) space.status |= SPACE_STATUS_VG_CRASHED;
  // A total above zero is the sign of work under way. The task is named after the first array,
  // whichever of them is busy.
  const bool isSyncing = space.total != 0 && space.raids;
  space.action = isSyncing ? SPACE_ACTION_SYNCING : SPACE_ACTION_IDLE;
  space.task = isSyncing ? SyncTaskOf(*space.raids->info) : SPACE_TASK_NONE;
}

int ContainerOf(const SPACE_INFO &space) {
  if (space.deviceType == SPACE_DEV_DISK) return SPACE_CONTAINER_INTERNAL;
  StringList disks;
  for (const RAID_LIST &node : Each(space.raids))
    for (const RAID_DISK &member : Each(node.info->disks)) disks.Push(member.path);
  SPACE_DISK_CONTAINER places = {};
  if (disks.size() > 0) TEBOSpaceDiskListContainerType(disks.get, &places);
  return places.container;
}

}  // namespace

bool AppendRaid(RaidList &list, RaidInfo raid) {
  // The list is released first because the head itself changes when the list was empty. The walk
  // to the last link keeps the arrays in the order they were added.
  RAID_LIST *head = list.release(), **end = &head;
  while (*end) end = &(*end)->next;
  const bool isPushed = RAIDListPush(end, raid.get()) == 0;
  // After a successful push the list owns the array; otherwise it is freed with the parameter.
  if (isPushed) static_cast<void>(raid.release());
  list.reset(head);
  return isPushed;
}

// Null stands for an empty source as well as for a failed copy, so a caller that must tell them
// apart has to look at the source.
RaidList CopyRaids(const RAID_LIST *raids) {
  RaidList copy;
  for (const RAID_LIST &node : Each(raids)) {
    RaidInfo raid(RAIDInfoDup(node.info));
    if (!raid || !AppendRaid(copy, std::move(raid))) return nullptr;
  }
  return copy;
}

VgInfo CopyVg(const LVM_VG_INFO &vg) {
  VgInfo copy(LVMVgInfoAlloc());
  if (!copy) return nullptr;
  // The assignment of the whole struct would lose the list that came with the allocation, so it is
  // put aside and put back.
  const PTLIBSZLIST pvs = copy->pvs;
  *copy = vg;
  copy->references = 0;
  copy->pvs = pvs;
  // Until this line the copy still points at the source's volumes. A return before it would let
  // the copy's owner free them.
  copy->lvs = LVMLvDup(vg.lvs);
  if ((vg.lvs && !copy->lvs) || !TLIBCSzListOr(&copy->pvs, vg.pvs)) return nullptr;
  return copy;
}

SpaceInfo LiveSpace(const SPACE_INFO &known) {
  SpaceInfo space(TEBOSpaceInfoAlloc());
  if (space) {
    *space = known;
    // These pointers still belong to the known space and must be cut before the new one can be
    // freed.
    space->next = nullptr;
    space->raids = nullptr;
    space->vg = known.vg ? CopyVg(*known.vg).release() : nullptr;
    *space->originPath = '\0';
  }
  if (!space || (known.vg && !space->vg)) {
    LOG(LOG_ERR, "Failed to alloc for space '%s'(reference path: '%s'). errno=%m", known.path, known.reference);
    return nullptr;
  }
  const bool areRaidsComplete = ReadRaids(known.raids, *space);
  for (LVM_LV &lv : Each(space->vg ? space->vg->lvs : nullptr)) {
    TEBOSpaceDevSizeGet(lv.path, &lv.size);
    // A volume that doesn't run keeps the uuid it was registered with.
    if (const auto running = RunningVolume(lv.path)) CopyText(lv.uuid, sizeof lv.uuid, running->volume);
  }
  space->size = SizeOf(*space);
  space->deviceType = DeviceTypeOf(*space);
  space->protection = ProtectionOf(*space);
  FillState(*space, areRaidsComplete);
  space->container = ContainerOf(*space);
  if (strcmp(space->reference, "@storage_pool") == 0)
    CopyText(space->reference, sizeof space->reference, space->poolPath);
  return space;
}
