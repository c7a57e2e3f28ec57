/*
 * Predicts how many bytes a space will have after a task, without changing any disk.
 * TEBOSpaceSizeEstimate makes a working copy of the request and of the space, leaves faulty
 * members out of it, and lets Estimate::Run pick the calculation for the task. New arrays are
 * sized from a partition plan, flexible spaces from the actions decided for the task, and other
 * arrays from their component or disk sizes. An empty Size means failure, while flags gathers what
 * kind of change it would be, so it has a meaning only after Run has returned a size.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "common/spaces/flexible_level.h"
#include "common/spaces/layouts.h"
#include "spacechange/spacechange_internal.h"

namespace {

// Plans and disks are measured in sectors of 512 bytes, the room inside members in KiB; results
// are turned into bytes.
constexpr uint64_t kSector = 512, kKiB = 1024;

using Size = std::optional<uint64_t>;

// RAID 5 over 4 disks gives 3. The count must not be below the number of parity disks, since a
// negative difference would become a huge unsigned one.
uint64_t DataDisks(int level, int count) { return static_cast<uint64_t>(count - RAIDParityDiskCount(level, count)); }

class Estimate {
 public:
  explicit Estimate(const SPACE_SIZE_ESTIMATE_INPUT &input) : input_(input), space_(input.space) {}
  Size Run();

  int flags = 0;

 private:
  Size Created();
  Size Repaired();
  Size WithDisks();
  Size Unallocated();
  Size Migrated(int level);
  Size WithSpare();
  Size Unfinished();

  bool Plan(int deviceType, PTLIBSZLIST disks, int level, PartitionList &plan);
  Size OfArray(PTLIBSZLIST disks, int level, int spares);
  Size Flexible(int task);
  Size Flexible(int task, SPACE_PARTITION_LIST *plan);
  uint64_t RepairedRaid(const RAID_INFO &raid, PTLIBSZLIST disks);
  uint64_t Added(const RAID_INFO &raid, PTLIBSZLIST disks) const;
  uint64_t OfRaids() const;

  // Only a reference, so the input has to outlive the estimate. The space may be null just for a
  // creation, which Run checks.
  const SPACE_SIZE_ESTIMATE_INPUT &input_;
  SPACE_INFO *space_;
};

// In sectors, as it is taken off disk sizes. An array numbered 101 or higher reserves nothing.
uint64_t Reserved(const RAID_INFO &raid) {
  constexpr int kLastOnPartitions = 100;
  const SPACE_DISK_RESERVE system = {SPACE_RESERVE_SYSTEM, 0, nullptr};
  return raid.number > kLastOnPartitions ? 0 : TEBOSpaceDiskReservedSizeGet(&system);
}

uint64_t Estimate::OfRaids() const {
  uint64_t size = 0;
  for (const RAID_LIST &node : Each(space_->raids)) size += node.info->size;
  return size;
}

// ---- New spaces and arrays ----

bool Estimate::Plan(int deviceType, PTLIBSZLIST disks, int level, PartitionList &plan) {
  if (!disks || disks->count == 0) return FAIL(kErrBadParameter, "bad parameters"), false;
  SPACE_DISK_LIMIT limit = {};
  TEBOSpaceRAIDLimitCount(level, &limit);
  // Flexible spaces and single disks skip the check of the disk count; for the others it is bound
  // to the level.
  if (deviceType != SPACE_DEV_VXR && deviceType != SPACE_DEV_DISK && TEBOSpaceDiskLimitCheck(disks, &limit) < 0)
    return FAILED("bad disk count for creating RAID [%d] ", level), false;
  SPACE_DISK_INPUT request = {};
  request.protection = input_.protection;
  request.deviceType = deviceType;
  request.disks = disks;
  // Points at this function's own parameter, so the request must not be kept beyond the call.
  request.level = &level;
  request.layout = kNewestLayout;
  int type;
  // Success without a plan counts as failure too, so callers may use the first entry unchecked.
  if (TEBOSpaceDiskDataPartitionPlan(&request, Out(plan), &type) == 0 && plan) return true;
  return FAILED("Failed to decide data partition layout: %d", deviceType), false;
}

// Of one array over all these disks.
Size Estimate::OfArray(PTLIBSZLIST disks, int level, int spares) {
  PartitionList plan;
  if (!Plan(SPACE_DEV_RAID, disks, level, plan)) return std::nullopt;
  // For disks of 1000, 1000 and 2000 sectors, RAID 5 without spares gives 1000 * 2 * 512 =
  // 1,024,000 bytes, as the smallest share sets the size of each member. Linear gives 4000 * 512 =
  // 2,048,000.
  uint64_t sum = 0, smallest = UINT64_MAX;
  int count = 0;
  for (const SPACE_PARTITION_LIST &node : Each(plan)) {
    sum += node.size * static_cast<uint64_t>(node.disks->count);
    smallest = std::min(smallest, node.size);
    count += node.disks->count;
  }
  // Levels are bits, so one mask tests for both. These two use the disks in full, and spares play
  // no part.
  if (level & (RAID_0 | RAID_LINEAR)) return sum * kSector;
  return smallest * DataDisks(level, count - spares) * kSector;
}

Size Estimate::Created() {
  PartitionList plan;
  uint64_t size = 0;
  switch (input_.deviceType) {
    case SPACE_DEV_VXR:
      if (input_.protection != 1 && input_.protection != 2)
        return FAIL(kErrBadParameter, "redundant disk count (%d) should be 1 or 2", input_.protection);
      if (!Plan(SPACE_DEV_VXR, input_.disks, 0, plan)) return std::nullopt;
      for (const SPACE_PARTITION_LIST &node : Each(plan)) {
        const int count = node.disks->count;
        const uint64_t data = count == 1 ? 1 : DataDisks(FlexibleLevel(input_.protection, count), count);
        // Partitions that only one disk has room for add nothing, unless they are the whole plan,
        // as in a space of a single disk.
        if (count > 1 || !plan->next) size += node.size * data * kSector;
      }
      return size;
    case SPACE_DEV_RAID:
      return OfArray(input_.disks, input_.level, input_.spares);
    case SPACE_DEV_DISK:
      if (!Plan(SPACE_DEV_DISK, input_.disks, input_.level, plan)) return std::nullopt;
      return plan->size * kSector;
    case SPACE_DEV_RAID_GROUP:
      for (const SPACE_MULTI_DISKGROUP_IN &group : Each(input_.groups)) {
        // Each group becomes an array of its own, and one that can't be planned fails the whole
        // estimate.
        const Size one = OfArray(group.disks, input_.level, input_.spares);
        if (!one) return FAILED("bad parameters");
        size += *one;
      }
      return size;
    default:
      return FAIL(kErrBadParameter, "Bad device type: %d ", input_.deviceType);
  }
}

// ---- Flexible spaces ----

Size Estimate::Flexible(int task) {
  SPACE_DISK_INPUT request = {};
  request.protection = space_->protection;
  request.deviceType = SPACE_DEV_VXR;
  request.disks = input_.disks;
  request.space = space_;
  // Disks that join must follow the layout the space already has, whereas Plan takes the newest
  // one for new spaces.
  if (TLIBSpaceDiskPartitionGet(space_, &request.layout) < 0)
    return FAILED("Fail to get disk partition layout of space [%s]", space_->path);
  PartitionList plan;
  int type;
  if (TEBOSpaceDiskDataPartitionPlan(&request, Out(plan), &type) < 0)
    return FAILED("Failed to decide data partition layout: %d", SPACE_DEV_VXR);
  return Flexible(task, plan.get());
}

// By the same actions that the change itself follows.
Size Estimate::Flexible(int task, SPACE_PARTITION_LIST *plan) {
  Actions actions;
  if (!plan || TEBOSpaceRAIDActionDecide(task, space_, plan, Out(actions)) < 0)
    return FAILED("Failed to decide action");
  // Starts from what the arrays hold now. Actions that are not named below, such as a repair,
  // leave the sum as it is.
  uint64_t size = OfRaids();
  for (const SPACE_RAID_ACTION &action : Each(actions)) {
    const int count = action.devices->count;
    if (action.action == SPACE_TASK_CREATE) {
      // A new RAID 5 over 3 partitions of 1000 sectors adds 1000 * 2 * 512 = 1,024,000 bytes.
      size += action.size * DataDisks(action.level, count) * kSector;
      flags |= SPACE_SIZE_GROWS;
    } else if (action.action == SPACE_TASK_ADD_DISK) {
      // The present members already pay for the parity, so a new one counts with its full
      // component size.
      for (const RAID_LIST &node : Each(space_->raids))
        if (strcmp(node.info->path, action.mdPath) == 0)
          size += node.info->componentSize * static_cast<uint64_t>(count);
      flags |= SPACE_SIZE_GROWS;
    } else if (action.action == SPACE_TASK_RAID1_TO_RAID5) {
      // Turning a mirror into RAID 5 adds no bytes by itself; the room comes with the disks that
      // are added afterwards.
      flags |= SPACE_SIZE_RAID5;
    }
  }
  return size;
}

Size Estimate::Unfinished() {
  if (space_->deviceType != SPACE_DEV_VXR) return FAIL(kErrBadParameter, "bad parameters");
  PartitionList plan;
  const int found = FindUnusedPartitions(*space_, plan);
  if (found < 0) return FAILED("Failed to get unused partitions");
  // 0 says that there is nothing to finish; otherwise the result is the size of the whole space.
  return found ? Flexible(SPACE_TASK_ADD_DISK, plan.get()) : Size(0);
}

// ---- Arrays that exist ----

// The members that are left may be larger than what the lost one allowed.
uint64_t Estimate::RepairedRaid(const RAID_INFO &raid, PTLIBSZLIST disks) {
  uint64_t kibibytes;
  // Any answer but 1 means that the members offer no more room, and the array keeps its size.
  if (RAIDExpansible(&raid, &kibibytes) != 1) return raid.size;
  int type = DATA_PART_PRIMARY;
  TEBOSpaceDiskDataPartitionTypeGet(space_->deviceType, &raid, &type);
  const uint64_t reserved = type == DATA_PART_WHOLE_DISK ? 0 : Reserved(raid);
  for (int i = 0; disks && i < disks->count; i++) {
    uint64_t sectors = 0;
    if (DiskSizeGet(disks->items[i], &sectors) != 1) LOG(LOG_ERR, "Failed to get disk size '%s'", disks->items[i]);
    // The smallest disk sets the limit: 2,097,152 sectors less 97,152 reserved leave 2,000,000, or
    // 1,000,000 KiB. The inner minimum keeps the subtraction from wrapping when a disk is smaller
    // than the reserve.
    kibibytes = std::min(kibibytes, (sectors - std::min(sectors, reserved)) * kSector / kKiB);
  }
  flags |= SPACE_SIZE_GROWS;
  // The room is per member: 1,000,000 KiB in a RAID 5 of 4 members makes 3 * 1,000,000 * 1024
  // bytes.
  return kibibytes * DataDisks(raid.level, raid.raidDisks) * kKiB;
}

Size Estimate::Repaired() {
  uint64_t size = 0;
  switch (space_->deviceType) {
    case SPACE_DEV_VXR:
      return Flexible(SPACE_TASK_REPAIR);
    case SPACE_DEV_RAID:
    case SPACE_DEV_EUNIT_RAID:
      if (!space_->raids) return FAIL(kErrBadParameter, "bad parameters");
      return RepairedRaid(*space_->raids->info, input_.disks);
    case SPACE_DEV_MIXED_RAID:
      return space_->size;
    case SPACE_DEV_RAID_GROUP:
      for (const RAID_LIST &node : Each(space_->raids)) {
        const SPACE_MULTI_DISKGROUP_IN *group = input_.groups;
        // Finds the group of disks meant for this array by its path. Groups for new arrays have
        // nothing to repair and never match.
        const auto isMeant = [&node](const SPACE_MULTI_DISKGROUP_IN &each) {
          const auto *target = static_cast<const SPACE_MULTI_RAID_ADDDISK_IN *>(each.target);
          return target && !target->isNew && strcmp(target->mdPath, node.info->path) == 0;
        };
        while (group && !isMeant(*group)) group = group->next;
        // An array that gets no disks still counts, with its present size.
        size += group ? RepairedRaid(*node.info, group->disks) : node.info->size;
      }
      return size;
    default:
      return FAIL(kErrNotSupported, "Unsupported device type: %d", space_->deviceType);
  }
}

uint64_t Estimate::Added(const RAID_INFO &raid, PTLIBSZLIST disks) const {
  if (raid.level & (RAID_5 | RAID_6 | RAID_10)) return raid.componentSize * static_cast<uint64_t>(disks->count);
  uint64_t size = 0;
  // The level is part of the loop's condition, so RAID 1 never enters it and gains 0: another
  // mirror brings no room.
  for (int i = 0; raid.level & (RAID_0 | RAID_LINEAR) && i < disks->count; i++) {
    uint64_t sectors = 0;
    if (DiskSizeGet(disks->items[i], &sectors) != 1) LOG(LOG_ERR, "failed to get size of [%s]", disks->items[i]);
    size += (sectors - std::min(sectors, Reserved(raid))) * kSector;
  }
  return size;
}

Size Estimate::WithDisks() {
  if (space_->deviceType == SPACE_DEV_VXR) return Flexible(SPACE_TASK_ADD_DISK);
  if (space_->deviceType == SPACE_DEV_DISK)
    return FAIL(kErrNotSupported, "Unsupported device type: %d", SPACE_DEV_DISK);
  if (!space_->raids) return FAIL(kErrBadParameter, "No RAID exists");
  const RAID_INFO &first = *space_->raids->info;
  uint64_t size = OfRaids();
  if (!input_.groups && !input_.disks) return FAIL(kErrBadParameter, "bad parameters");
  flags |= SPACE_SIZE_GROWS;
  // Without groups there is no target to choose, and the disks go to the first array.
  if (!input_.groups) return size + Added(first, input_.disks);
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(input_.groups)) {
    const auto *target = static_cast<const SPACE_MULTI_RAID_ADDDISK_IN *>(group.target);
    if (!target) return FAIL(kErrBadParameter, "bad parameters");
    if (target->isNew) {
      // A new array takes the level of the first one and gets no spares.
      const Size one = OfArray(group.disks, first.level, 0);
      if (!one) return FAILED("Failed to plan partitions of creating RAID");
      size += *one;
    } else {
      const RaidInfo raid = ReadRaidOf(target->mdPath);
      if (!raid) return std::nullopt;
      size += Added(*raid, group.disks);
    }
  }
  return size;
}

// Looks for unused room in two places: first in the arrays themselves, then, if none of them can
// grow, in the physical volumes that lie on them. 0 means there is none in either.
Size Estimate::Unallocated() {
  uint64_t size = 0;
  bool grows = false;
  for (const RAID_LIST &node : Each(space_->raids)) {
    uint64_t bytes;
    const int result = RAIDSizeUnallocGet(node.info, &bytes);
    if (result < 0) return FAILED("Failed to get unallocated RAID '%s' size", node.info->path);
    grows |= result == 1;
    size += bytes;
  }
  if (!grows && space_->vg) {
    // The second search must not add to what the first has summed up.
    size = 0;
    for (const RAID_LIST &node : Each(space_->raids)) {
      uint64_t kibibytes = 0;
      grows |= LVMPvExpansible(node.info->path, &kibibytes) == 1;
      size += kibibytes * kKiB;
    }
  }
  if (!grows) return 0;
  flags = SPACE_SIZE_GROWS;
  return size;
}

// ---- Other levels ----

Size Estimate::Migrated(int level) {
  if (level == RAID_5) flags |= SPACE_SIZE_RAID5;
  if (space_->deviceType == SPACE_DEV_MIXED_RAID) return space_->size;
  if (space_->deviceType != SPACE_DEV_RAID && space_->deviceType != SPACE_DEV_EUNIT_RAID)
    return FAIL(kErrNotSupported, "Unsupported device type: %d", space_->deviceType);
  if (!space_->raids) return FAIL(kErrBadParameter, "RAID of space [%s] should not be NULL", space_->path);
  const RAID_INFO &raid = *space_->raids->info;
  // On the way to RAID 6 idle spares become members. A RAID 5 of 3 with one spare and no new disk
  // makes 4 members with 2 for data, as before, so it isn't marked as growing; one more disk gives
  // 3 and sets the flag.
  const int spares = level == RAID_6 && raid.disks ? RAIDDiskCount(raid.disks, RAID_DISK_SPARE) : 0;
  const int disks = raid.raidDisks + (input_.disks ? input_.disks->count : 0) + spares;
  const uint64_t data = DataDisks(level, disks);
  if (data > DataDisks(raid.level, raid.raidDisks)) flags |= SPACE_SIZE_GROWS;
  return data * raid.componentSize;
}

Size Estimate::WithSpare() {
  if (!input_.disks || !space_->raids) return FAIL(kErrBadParameter, "bad parameters");
  if (space_->deviceType != SPACE_DEV_RAID)
    return FAIL(kErrNotSupported, "Not supported device type : [%d]", space_->deviceType);
  const RAID_INFO &raid = *space_->raids->info;
  if (raid.level == RAID_5) return space_->size;
  if (raid.level != RAID_1) return FAIL(kErrNotSupported, "Not support this raid level: %d", raid.level);
  flags = SPACE_SIZE_GROWS | SPACE_SIZE_RAID5;
  // At least one disk stays a spare, even if the request says 0. A mirror of 2 with 2 new disks
  // becomes a RAID 5 of 2 + 2 - 1 = 3, with room for 2 components.
  const int disks = raid.raidDisks + input_.disks->count - std::max(input_.spares, 1);
  return DataDisks(RAID_5, disks) * raid.componentSize;
}

Size Estimate::Run() {
  if (input_.task != SPACE_TASK_CREATE && !space_) return FAIL(kErrBadParameter, "bad parameters");
  switch (input_.task) {
    case SPACE_TASK_CREATE:
      return Created();
    case SPACE_TASK_REPAIR:
      return Repaired();
    case SPACE_TASK_ADD_DISK:
      return WithDisks();
    case SPACE_TASK_EXPAND_UNALLOCATED:
      return Unallocated();
    case SPACE_TASK_RAID1_TO_RAID5:
      return Migrated(RAID_5);
    case SPACE_TASK_RAID5_TO_RAID6:
      return Migrated(RAID_6);
    case SPACE_TASK_RAID5_WITH_SPARE:
      return WithSpare();
    case SPACE_TASK_ADD_MIRROR:
    case SPACE_TASK_MORE_MIRRORS:
    case 21:  // of other programs
      return space_->size;
    case SPACE_TASK_UNFINISHED:
      return Unfinished();
    default:
      return FAIL(kErrBadParameter, "bad task type: %d", input_.task);
  }
}

// The arrays as they are without the members that they have lost: a dead disk can't be asked for its size.
RaidList WithoutLostMembers(const RAID_LIST *raids) {
  RaidList copy;
  for (const RAID_LIST &node : Each(raids)) {
    RaidInfo raid(RAIDInfoDup(node.info));
    if (!raid) return nullptr;
    // Walks along the links rather than the members, so that the first one can be taken out like
    // any other.
    for (RAID_DISK **member = &raid->disks; *member;) {
      RAID_DISK *const each = *member;
      if (!(each->status & RAID_DISK_FAULTY)) {
        member = &each->next;
        continue;
      }
      *member = std::exchange(each->next, nullptr);
      // Its link to the next member was cut above, so the members that stay are not freed with it.
      RAIDDiskListFree(each);
    }
    if (RAIDListPush(Out(copy), raid.get()) < 0) return nullptr;
    // The list owns the array from here on. Before that, a failed push leaves it to raid, which
    // frees it.
    static_cast<void>(raid.release());
  }
  return copy;
}

}  // namespace

int TEBOSpaceSizeEstimate(const SPACE_SIZE_ESTIMATE_INPUT *input, uint64_t *size, int *flags) {
  if (!input || !size) return FAIL(kErrBadParameter, "bad parameters");
  SPACE_SIZE_ESTIMATE_INPUT copy = *input;
  SpaceInfo space;
  if (!copy.space && *copy.path) {
    if (TEBOSpaceInfoGet(copy.path, Out(space)) != 1) return FAIL(kErrNotFound, "bad parameters");
    copy.space = space.get();
  }
  // A device type in the request takes precedence over that of the space, except for a creation.
  if (copy.space && copy.deviceType && copy.task != SPACE_TASK_CREATE) copy.space->deviceType = copy.deviceType;
  SPACE_INFO living = {};
  RaidList raids;
  if (copy.space) {
    // A shallow copy: only the list of arrays is replaced, and all else still belongs to the
    // original space. The new list is owned by raids, which has to live until the estimate is
    // done.
    living = *copy.space;
    raids = WithoutLostMembers(living.raids);
    // A space without arrays also yields an empty list, which is no error.
    if (living.raids && !raids) return -1;
    living.raids = raids.get();
    copy.space = &living;
  }
  Estimate estimate(copy);
  const Size found = estimate.Run();
  if (!found) return -1;
  *size = *found;
  if (flags) *flags = estimate.flags;
  return 0;
}
