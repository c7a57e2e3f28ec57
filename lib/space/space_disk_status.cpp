/*
 * Tells how disks stand with the spaces and with the system arrays. A disk's status is a set of
 * bit flags put together from two sources: the space that has the disk gives used and faulty, the
 * system arrays give the flags about system partitions. Which space has a disk is decided by the
 * filter match, against a list that the caller hands in or that is read here. A whole space is
 * checked member by member, and an unsound result is then weighed against the tasks that run on
 * its volumes.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/spaces/system_arrays.h"
#include "space/space_internal.h"

namespace {

constexpr int kSystemDamaged = RAID_DISK_FAULTY | RAID_DISK_ERROR;

// The space that has the disk for a member; nothing when none has, with false when that can't be told.
const SPACE_INFO *FindSpaceOf(const SPACE_INFO *spaces, const char *disk) {
  SPACE_FILTER filter = {};
  filter.disk = disk;
  // The first match wins, so the order of the list decides where several spaces share arrays.
  // TEBOSpaceInfoFilter puts the volumes of a pool before the pool itself.
  for (const SPACE_INFO &space : Each(spaces))
    if (TEBOSpaceFilterMatch(&filter, &space)) return &space;
  return nullptr;
}

// Expects the space that was found for this disk, so the answer holds at least SPACE_DISK_USED.
// The arrays are asked in turn, and the first that marks the disk or has lost it adds
// SPACE_DISK_FAULTY.
int StatusInSpace(const SPACE_INFO &space, const char *disk) {
  if (space.deviceType == SPACE_DEV_DISK) return SPACE_DISK_USED;
  for (const RAID_LIST &node : Each(space.raids)) {
    RAID_DISK *member = nullptr;
    const bool isMember = RAIDDiskListSearch(node.info->disks, disk, &member) == 1;
    // A disk can be gone from the array's list of members and still belong to it. That is asked
    // only after the search has missed, and only for SPACE_DEV_VXR.
    const bool isLost = !isMember && space.deviceType == SPACE_DEV_VXR && RAIDIsDiskBelongTo(node.info, 0, disk) == 1;
    if (isLost || (isMember && member->status & (RAID_DISK_FAULTY | RAID_DISK_ERROR)))
      return SPACE_DISK_USED | SPACE_DISK_FAULTY;
  }
  return SPACE_DISK_USED;
}

// Gives flags for the caller to add, or a negative value on failure. A disk outside the internal
// container, or one whose container can't be read, gives 0.
int StatusInSystem(const RAID_SYSTEM &system, const char *disk, bool isUsed) {
  int status = 0, container = 0;
  if (DiskContainerGet(disk, &container) < 0 || container != DISK_CONTAINER_INTERNAL) return 0;
  const int isMember = RAIDSystemDiskStatusGet(&system, disk, &status);
  if (isMember < 0) return FAILED("Failed to get RAID disk status, errno=0x%X.", TLIBCErrGet());
  // An internal disk that a space uses should also be in the system arrays, so its absence counts
  // as damage. With no space on it, absence means nothing.
  if (!isMember) return isUsed ? SPACE_DISK_SYSTEM_DAMAGED : 0;
  return SPACE_DISK_IN_SYSTEM | (status & kSystemDamaged ? SPACE_DISK_SYSTEM_DAMAGED : 0);
}

void NameSpace(const SPACE_INFO &space, SPACE_DISK_STATUS &status) {
  // A space outside a pool has its own path as its pool path, so two different paths mean that it
  // lies in a pool.
  const bool isInPool = strcmp(space.path, space.poolPath) != 0;
  const char *text = space.poolPath;
  status.referenceType = space.referenceType;
  if (space.referenceType == SPACE_REF_SSD_CACHE) {
    text = space.path;
  } else if (space.referenceType & (SPACE_REF_VOLUME | SPACE_REF_ISCSI)) {
    // A volume or LUN in a pool is reported as the pool: the type becomes SPACE_REF_POOL and the
    // text stays the pool's path.
    if (isInPool)
      status.referenceType = SPACE_REF_POOL;
    else
      text = TLIBCSupportRAIDGroup() ? space.path : space.reference;
  }
  CopyText(status.space, sizeof status.space, text);
}

// Whether a task that puts the system partitions of a space's disks in order runs on it.
bool IsBeingHandled(const SPACE_INFO &space) {
  int task;
  // The task has no value before this call, so the comparisons must stay behind it.
  return TEBOSpaceIsActing(&space, &task) && (task == SPACE_TASK_EXPAND_UNALLOCATED || task == SPACE_TASK_ADD_MIRROR);
}

bool IsAnyVolumeHandled(const SPACE_INFO &space) {
  for (const LVM_LV &lv : Each(space.vg ? space.vg->lvs : nullptr)) {
    SpaceInfo volume;
    // Only 1 means that the volume was found. A failed lookup counts like a volume without a task.
    if (lv.referenceType == SPACE_REF_VOLUME && TEBOSpaceInfoGet(lv.path, Out(volume)) == 1 && IsBeingHandled(*volume))
      return true;
  }
  return false;
}

// 1 when the member's disk holds sound system partitions or needs none, 0 when not, -1.
int IsSystemSound(const RAID_SYSTEM &system, const char *member) {
  int status, container;
  // The arrays are passed on, so they aren't opened again for each member.
  const int isMember = TEBOSpaceDiskCheckSystemStatus(member, &system, &status);
  if (isMember < 0) {
    LOG(LOG_DEBUG, "Failed to get space disk status");
    return -1;
  }
  if (DiskContainerGet(member, &container) < 0) return LOG(LOG_ERR, "Fail to get disk container"), isMember;
  return container != DISK_CONTAINER_INTERNAL || (isMember && !(status & kSystemDamaged));
}

}  // namespace

int TEBOSpaceDiskIsInUse(PTLIBSZLIST disks) {
  if (!disks) return 0;
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_ALL, Out(spaces)) < 0) return FAILED("Failed to enum spaces'");
  return std::any_of(disks->items, disks->items + disks->count,
                     [&spaces](const char *disk) { return FindSpaceOf(spaces.get(), disk) != nullptr; });
}

// Without spaces the disk counts as unused, and without system arrays no system flags are set;
// neither is an error.
int TEBOSpaceDiskStatusGet(const SPACE_DISK_STATUS_INPUT *request, SPACE_DISK_STATUS *status) {
  if (!request || !request->disk || !status) return FAIL(kErrBadParameter, "Bad parameters");
  *status = {};
  const SPACE_INFO *space = FindSpaceOf(request->spaces, request->disk);
  if (space) {
    status->status = StatusInSpace(*space, request->disk);
    NameSpace(*space, *status);
  }
  if (request->system) {
    // Needs the result of the search above: whether a space has the disk decides what absence from
    // the system arrays means.
    const int inSystem = StatusInSystem(*request->system, request->disk, space != nullptr);
    if (inSystem < 0) return -1;
    status->status |= inSystem;
  }
  return CopyText(status->disk, sizeof status->disk, request->disk) ? 0 : RECORD(kErrNameTooLong);
}

int TEBOSpaceDiskCheckSystemStatus(const char *disk, const RAID_SYSTEM *system, int *status) {
  if (!disk || !status) {
    LOG(LOG_DEBUG, "Bad parameters.");
    return RECORD(kErrBadParameter);
  }
  *status = RAID_NORMAL;
  // Opened only when the caller brings no arrays, so isRead has a meaning only in that case.
  const SystemArrays own(!system);
  if (!system && !own.isRead) {
    LOG(LOG_DEBUG, "Can not render volume status since System RAID can NOT be open.");
    return -1;
  }
  const int isMember = RAIDSystemDiskStatusGet(system ? system : &own, disk, status);
  if (isMember < 0) LOG(LOG_DEBUG, "Failed to get RAID disk status, errno=0x%X.", TLIBCErrGet());
  return isMember;
}

int TEBOSpaceCheckSystemStatus(const SPACE_INFO *space) {
  if (!space) {
    LOG(LOG_DEBUG, "Bad parameters.");
    return RECORD(kErrBadParameter);
  }
  const SystemArrays system;
  if (!system.isRead) {
    LOG(LOG_DEBUG, "Can not render volume status since System RAID can NOT be open.");
    return -1;
  }
  int isSound = 1;
  // Once a member gives 0 or -1, the test keeps the rest from being asked, and that first answer
  // stands.
  for (const RAID_LIST &node : Each(space->raids))
    for (const RAID_DISK &member : Each(node.info->disks))
      if (isSound == 1) isSound = IsSystemSound(system, member.path);
  // Sound and failed are final. Only 0 goes on, and a task that is putting the partitions in order
  // turns it into 1.
  if (isSound != 0) return isSound;
  const bool isInPool = strcmp(space->path, space->poolPath) != 0;
  // A volume of its own is asked for its own task. For a pool, or a volume in one, a task on one
  // volume of the group is enough.
  if (space->referenceType == SPACE_REF_VOLUME && !isInPool) return IsBeingHandled(*space);
  return space->referenceType & (SPACE_REF_POOL | SPACE_REF_VOLUME) && IsAnyVolumeHandled(*space);
}
