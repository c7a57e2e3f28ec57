// Sizes that follow from the records alone; those of plans are compared with what they become where spaces change.
#include <tebosdk/spacechange.h>

#include "tests/raid/arrays.h"

TEST("the size after a change of the RAID level is told before") {
  // Sizes in the table count in this unit. A RAID 5 has one member less than its disks and a RAID
  // 6 two: a mirror and a disk make 3 - 1 = 2, and three disks with two more make 5 - 2 = 3 as a
  // RAID 6.
  constexpr uint64_t kMember = 1000;
  const struct {
    const char *name;
    int task, level, raidDisks, idleSpares;
    const char *disks;
    int result;
    uint64_t size;  // in members
    int flags;
  } cases[] = {
      {"a mirror and a disk", SPACE_TASK_RAID1_TO_RAID5, RAID_1, 2, 0, "x", 0, 2, SPACE_SIZE_GROWS | SPACE_SIZE_RAID5},
      {"one disk and two", SPACE_TASK_RAID1_TO_RAID5, RAID_1, 1, 0, "x y", 0, 2, SPACE_SIZE_GROWS | SPACE_SIZE_RAID5},
      {"three mirrors", SPACE_TASK_RAID1_TO_RAID5, RAID_1, 3, 0, "", 0, 2, SPACE_SIZE_GROWS | SPACE_SIZE_RAID5},
      {"a second parity", SPACE_TASK_RAID5_TO_RAID6, RAID_5, 3, 0, "x", 0, 2, 0},
      {"a second parity on the spare", SPACE_TASK_RAID5_TO_RAID6, RAID_5, 3, 1, "", 0, 2, 0},
      {"a second parity and more room", SPACE_TASK_RAID5_TO_RAID6, RAID_5, 3, 0, "x y", 0, 3, SPACE_SIZE_GROWS},
      {"a mirror gets a disk and a spare", SPACE_TASK_RAID5_WITH_SPARE, RAID_1, 2, 0, "x y", 0, 2,
       SPACE_SIZE_GROWS | SPACE_SIZE_RAID5},
      {"a spare", SPACE_TASK_RAID5_WITH_SPARE, RAID_5, 3, 0, "x", 0, 7, 0},
      {"more mirrors", SPACE_TASK_MORE_MIRRORS, RAID_1, 2, 0, "x", 0, 7, 0},
      {"nothing known", 12, RAID_1, 2, 0, "x", -1, 0, 0},
  };
  for (const auto &each : cases) {
    // Linked below only if the row has an idle spare, so that number works as yes or no.
    RAID_DISK spare = {"/dev/sdz3", RAID_DISK_SPARE, -1, nullptr};
    RAID_INFO raid = {};
    raid.level = each.level;
    raid.raidDisks = each.raidDisks;
    raid.componentSize = kMember;
    raid.disks = each.idleSpares ? &spare : nullptr;
    RAID_LIST raids = {&raid, nullptr, 1};
    SPACE_INFO space = {};
    space.deviceType = SPACE_DEV_RAID;
    // Deliberately a size that no row can get by computing. A 7 in the table means that the
    // present size was handed back, as for a spare or another mirror, which add no room.
    space.size = 7 * kMember;  // what it has now
    space.raids = &raids;
    const Words disks(each.disks);
    SPACE_SIZE_ESTIMATE_INPUT input = {};
    input.task = each.task;
    input.disks = disks;
    input.space = &space;
    // Both start at zero, which is also what the row that fails expects to find.
    uint64_t size = 0;
    int flags = 0;
    const int result = TEBOSpaceSizeEstimate(&input, &size, &flags);
    if (result != each.result || size != each.size * kMember || flags != each.flags)
      TestFailed(__FILE__, __LINE__,
                 Format("%s: %d, %llu, flags %d", each.name, result, (unsigned long long)size, flags));
  }
}
