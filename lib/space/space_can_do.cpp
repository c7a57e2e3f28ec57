/*
 * Decides whether a task can run on an array or a space, and how many disks it takes.
 * TEBOSpaceIsRAIDCanDo judges one array, first by its state in IsReady and then by level and disk
 * count in RaidBounds. TEBOSpaceCanDo picks a rule by device type, and the rules combine the
 * status of the space with the answers of its arrays.
 */
#include "common/common.h"

#include "space/space_internal.h"

namespace {

constexpr int kAny = 9999;

using Bounds = std::optional<std::pair<int, int>>;  // how many disks at most and at least; nothing: refused

// A refusal has no numbers, which keeps it apart from a task that is allowed and takes no disks,
// with 0 and 0.
Bounds Allow(bool condition, int most, int least) { return condition ? Bounds({most, least}) : std::nullopt; }

// Disks that are present but not in sync count as missing too.
int MissingDisks(const RAID_INFO &raid) { return raid.raidDisks - RAIDDiskCount(raid.disks, RAID_DISK_IN_SYNC); }

Bounds RaidBounds(int task, const RAID_INFO &raid) {
  constexpr int kMostMirrors = 4;
  const int level = raid.level, disks = raid.raidDisks;
  const bool isNormal = raid.status == RAID_NORMAL, isMirror = level == RAID_1;
  switch (task) {
    case SPACE_TASK_REPAIR:
      return Allow(raid.status == RAID_DEGRADED && MissingDisks(raid) > 0, MissingDisks(raid), 1);
    case SPACE_TASK_ADD_DISK:
      return Allow(isNormal && level & (RAID_5 | RAID_6 | RAID_LINEAR), kAny, 1);
    case SPACE_TASK_EXPAND_UNALLOCATED:
      return Allow(isNormal && level & (RAID_1 | RAID_5 | RAID_6), 0, 0);
    case SPACE_TASK_ADD_MIRROR:
      return Allow(isMirror && disks == 1, kMostMirrors - 1, 1);
    case SPACE_TASK_RAID1_TO_RAID5:
      // RAID 5 needs three disks: a mirror of two must get one more, a mirror of three or four
      // none.
      return Allow(isMirror, kAny, std::max(3 - disks, 0));
    case SPACE_TASK_RAID5_TO_RAID6:
      // The comparison yields the least number: 1 without a spare, 0 when a spare is there to be
      // used.
      return Allow(level == RAID_5, kAny, RAIDDiskCount(raid.disks, RAID_DISK_SPARE) == 0);
    case SPACE_TASK_MORE_MIRRORS:
      // A mirror of two takes one or two more disks, up to four in all.
      return Allow(isMirror && disks >= 2 && disks < kMostMirrors, kMostMirrors - disks, 1);
    case SPACE_TASK_RAID5_WITH_SPARE:
      // Three disks for RAID 5 and one spare make four, so a mirror of two must get two.
      if (isMirror) return Allow(true, kAny, 4 - disks);
      return Allow(level == RAID_5 && raid.spareDisks == 0, 1, 1);
    case 21:  // a task of other programs, which takes no disks
      return Allow(isNormal && level & (RAID_5 | RAID_6), 0, 0);
    default:
      return LOG(LOG_ERR, "Bad parameters: task: %d", task), std::nullopt;
  }
}

bool IsReady(int task, const RAID_INFO *raid) {
  // A running rebuild or a failed or rebuilding disk blocks any task, and a degraded array accepts
  // repair alone.
  return raid && raid->rebuild.state == 0 &&
         (!raid->disks || RAIDDiskCount(raid->disks, RAID_DISK_ERROR | RAID_DISK_REBUILDING) == 0) &&
         (task == SPACE_TASK_REPAIR || raid->status != RAID_DEGRADED);
}

int CanAnyRaidDo(int task, const SPACE_INFO &space, SPACE_DISK_LIMIT *limit) {
  // The first able array sets the limits. When none is able, the zeros of the last refusal remain
  // in limit.
  for (const RAID_LIST &node : Each(space.raids))
    if (TEBOSpaceIsRAIDCanDo(task, node.info, limit)) return 1;
  return 0;
}

int Answer(const Bounds &bounds, SPACE_DISK_LIMIT *limit) {
  // On a refusal the limits stay as they were, whereas TEBOSpaceIsRAIDCanDo sets them to 0.
  if (bounds && limit) std::tie(limit->most, limit->least) = *bounds;
  return bounds.has_value();
}

int CanFlexibleDo(int task, const SPACE_INFO &space, SPACE_DISK_LIMIT *limit) {
  if (TEBOSpaceIsCrashed(&space)) return 0;
  int missing = 0;
  // The arrays of a flexible space can share disks, so the largest gap counts: arrays that miss 1
  // and 2 disks need 2, not 3.
  for (const RAID_LIST &node : Each(space.raids)) missing = std::max(missing, MissingDisks(*node.info));
  switch (task) {
    case 3:  // a task of other programs
      return 1;
    case SPACE_TASK_REPAIR:
      return Answer(Allow(space.status & SPACE_STATUS_DEGRADED, missing, 1), limit);
    case SPACE_TASK_ADD_DISK:
      return Answer(Allow(space.status == 0, kAny, 1), limit);
    case 21:
      return space.status == 0 && CanAnyRaidDo(task, space, nullptr);
    default:
      return 0;
  }
}

// Arrays of expansion units and of the machine itself, joined.
int CanMixedDo(int task, const SPACE_INFO &space, SPACE_DISK_LIMIT *limit) {
  int able = 0, missing = 0;
  for (const RAID_LIST &node : Each(space.raids)) {
    SPACE_DISK_LIMIT own = {};
    if (!TEBOSpaceIsRAIDCanDo(task, node.info, &own)) continue;
    able++;
    // Here the gaps are added up: arrays that miss 1 and 2 disks take up to 3.
    missing += own.most;
  }
  switch (task) {
    case SPACE_TASK_REPAIR:
      return Answer(Allow(!TEBOSpaceIsCrashed(&space) && able > 0, missing, 1), limit);
    case SPACE_TASK_ADD_DISK:
      return Answer(Allow(space.status == 0 && able > 0, kAny, 1), limit);
    case SPACE_TASK_EXPAND_UNALLOCATED:
      return Answer(Allow(space.status == 0 && able > 0, kAny, kAny), limit);
    default:
      return 0;
  }
}

int CanRaidSpaceDo(int task, const SPACE_INFO &space, SPACE_DISK_LIMIT *limit) {
  // The status must match exactly, so a further flag beside the degraded one refuses the repair.
  // CanFlexibleDo tests just that bit.
  const int needed = task == SPACE_TASK_REPAIR ? SPACE_STATUS_DEGRADED : 0;
  return !TEBOSpaceIsCrashed(&space) && space.status == needed && CanAnyRaidDo(task, space, limit);
}

int CanGroupsDo(int task, const SPACE_INFO &space, SPACE_DISK_LIMIT *limit) {
  // This expansion doesn't ask for a status of 0; a space that hasn't crashed and one able array
  // are enough.
  if (task == SPACE_TASK_EXPAND_UNALLOCATED) return !TEBOSpaceIsCrashed(&space) && CanAnyRaidDo(task, space, limit);
  if (task != 21 && task != SPACE_TASK_ADD_DISK && task != SPACE_TASK_REPAIR) return 0;
  return CanRaidSpaceDo(task, space, limit);
}

}  // namespace

int TEBOSpaceIsRAIDCanDo(int task, const RAID_INFO *raid, SPACE_DISK_LIMIT *limit) {
  const Bounds bounds = IsReady(task, raid) ? RaidBounds(task, *raid) : std::nullopt;
  if (limit) {
    std::tie(limit->most, limit->least) = bounds.value_or(std::pair(0, 0));
    // The component size is given even when the task is refused.
    limit->size = raid ? raid->componentSize : 0;
  }
  return bounds.has_value();
}

int TEBOSpaceCanDo(int task, const SPACE_INFO *space, SPACE_DISK_LIMIT *limit) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters for task: %d", task);
  if (!space->raids) return 0;
  switch (space->deviceType) {
    case SPACE_DEV_VXR:
      return CanFlexibleDo(task, *space, limit);
    case SPACE_DEV_RAID:
    case SPACE_DEV_EUNIT_RAID:
      return CanRaidSpaceDo(task, *space, limit);
    case SPACE_DEV_MIXED_RAID:
      return CanMixedDo(task, *space, limit);
    case SPACE_DEV_RAID_GROUP:
      return CanGroupsDo(task, *space, limit);
    default:
      return 0;
  }
}
