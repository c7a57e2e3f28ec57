/*
 * Checks which tasks are allowed for an array and for a space, and which limits and names they
 * get, on records that are built in memory. Raid makes an array from a string of member states,
 * and Answer turns a result and its limit into text that a table row can hold. The array test asks
 * twice for each row, the second time with something running, while the space test puts the same
 * two arrays into every space and varies only its type and status. Where an answer depends on
 * settings, the test writes them just before it asks.
 */
#include <tebosdk/space.h>

#include <array>

#include "tests/test.h"

namespace {

// An array with so many slots, and members in these states: 'u' in sync, 'e' in error, 's' spare.
RAID_INFO *Raid(int level, int status, int slots, std::string_view members) {
  RAID_INFO *raid = RAIDInfoAlloc();
  raid->level = level;
  raid->status = status;
  raid->raidDisks = slots;
  raid->activeDisks = slots;  // a disk that was pulled out counts for the driver until it is needed
  raid->componentSize = 77;
  for (const char member : members) {
    RAID_DISK *disk = RAIDDiskListAlloc();
    disk->status = member == 'u' ? RAID_DISK_IN_SYNC : member == 's' ? RAID_DISK_SPARE : RAID_DISK_ERROR;
    // Spares are counted here as well as listed, since the record holds both and they have to
    // agree.
    raid->spareDisks += member == 's';
    RAIDDiskListPush(&raid->disks, disk);
  }
  return raid;
}

// Only 1 is a yes. A refusal and an error both read "no", and the limit is left out then, so a row
// can't tell 0 from -1.
std::string Answer(int result, const SPACE_DISK_LIMIT &limit) {
  return result == 1 ? Format("%d to %d", limit.least, limit.most) : "no";
}

}  // namespace

TEST("an array takes the tasks that its level and state allow") {
  // The answer is how many disks the task takes, from least to most. A RAID 5 with 4 slots and
  // "uuu" lacks 4 - 3 = 1, hence "1 to 1". One disk that becomes a RAID 5 needs 2 more to have
  // three, and 3 more if one of them is to be a spare. For a RAID 6 of four disks, "uuu" needs 1
  // more and "uuus" none, as the spare serves.
  const struct {
    int task, level, status, slots;
    const char *members, *answer;
  } cases[] = {
      {SPACE_TASK_REPAIR, RAID_5, RAID_DEGRADED, 4, "uuu", "1 to 1"},
      {SPACE_TASK_REPAIR, RAID_5, RAID_NORMAL, 4, "uuuu", "no"},
      {SPACE_TASK_ADD_DISK, RAID_5, RAID_DEGRADED, 4, "uuu", "no"},
      {SPACE_TASK_ADD_DISK, RAID_LINEAR, RAID_NORMAL, 2, "uu", "1 to 9999"},
      {SPACE_TASK_ADD_DISK, RAID_10, RAID_NORMAL, 4, "uuuu", "no"},
      {SPACE_TASK_ADD_DISK, RAID_5, RAID_NORMAL, 3, "uue", "no"},
      {SPACE_TASK_EXPAND_UNALLOCATED, RAID_1, RAID_NORMAL, 2, "uu", "0 to 0"},
      {SPACE_TASK_EXPAND_UNALLOCATED, RAID_0, RAID_NORMAL, 2, "uu", "no"},
      {SPACE_TASK_ADD_MIRROR, RAID_1, RAID_NORMAL, 1, "u", "1 to 3"},
      {SPACE_TASK_ADD_MIRROR, RAID_1, RAID_NORMAL, 2, "uu", "no"},
      {SPACE_TASK_RAID1_TO_RAID5, RAID_1, RAID_NORMAL, 1, "u", "2 to 9999"},
      {SPACE_TASK_RAID1_TO_RAID5, RAID_1, RAID_NORMAL, 4, "uuuu", "0 to 9999"},
      {SPACE_TASK_RAID5_TO_RAID6, RAID_5, RAID_NORMAL, 3, "uuus", "0 to 9999"},
      {SPACE_TASK_RAID5_TO_RAID6, RAID_5, RAID_NORMAL, 3, "uuu", "1 to 9999"},
      {SPACE_TASK_MORE_MIRRORS, RAID_1, RAID_NORMAL, 3, "uuu", "1 to 1"},
      {SPACE_TASK_MORE_MIRRORS, RAID_1, RAID_NORMAL, 1, "u", "no"},
      {SPACE_TASK_MORE_MIRRORS, RAID_1, RAID_NORMAL, 4, "uuuu", "no"},
      {SPACE_TASK_RAID5_WITH_SPARE, RAID_1, RAID_NORMAL, 1, "u", "3 to 9999"},
      {SPACE_TASK_RAID5_WITH_SPARE, RAID_5, RAID_NORMAL, 3, "uuu", "1 to 1"},
      {SPACE_TASK_RAID5_WITH_SPARE, RAID_5, RAID_NORMAL, 3, "uuus", "no"},
      {12, RAID_5, RAID_NORMAL, 3, "uuu", "no"},
  };
  for (const auto &each : cases) {
    RAID_INFO *raid = Raid(each.level, each.status, each.slots, each.members);
    // Left uninitialized on purpose of the check below: the call has to fill in the size even when
    // its answer is no.
    SPACE_DISK_LIMIT limit;
    EQUAL(Answer(TEBOSpaceIsRAIDCanDo(each.task, raid, &limit), limit), each.answer);
    // The componentSize that Raid gave the array.
    EQUAL(limit.size, 77);
    raid->rebuild.state = 1;  // whatever runs, comes first
    // The limit may be null when only the answer matters.
    EQUAL(TEBOSpaceIsRAIDCanDo(each.task, raid, nullptr), 0);
    RAIDInfoFree(raid);
  }
}

TEST("a space takes a task when its arrays do") {
  const struct {
    int task, deviceType, status;
    const char *answer;
  } cases[] = {
      {SPACE_TASK_REPAIR, SPACE_DEV_VXR, SPACE_STATUS_DEGRADED, "1 to 2"},  // as many as the worst array lacks
      {SPACE_TASK_REPAIR, SPACE_DEV_VXR, 0, "no"},
      {SPACE_TASK_REPAIR, SPACE_DEV_VXR, SPACE_STATUS_DEGRADED | SPACE_STATUS_CRASHED, "no"},
      {SPACE_TASK_ADD_DISK, SPACE_DEV_VXR, 0, "1 to 9999"},
      {SPACE_TASK_ADD_MIRROR, SPACE_DEV_VXR, 0, "no"},
      {SPACE_TASK_REPAIR, SPACE_DEV_RAID, SPACE_STATUS_DEGRADED, "1 to 2"},
      {SPACE_TASK_ADD_DISK, SPACE_DEV_RAID, SPACE_STATUS_DEGRADED, "no"},
      {SPACE_TASK_REPAIR, SPACE_DEV_MIXED_RAID, SPACE_STATUS_DEGRADED, "1 to 2"},
      {SPACE_TASK_REPAIR, SPACE_DEV_RAID_GROUP, SPACE_STATUS_DEGRADED, "1 to 2"},
      {SPACE_TASK_RAID5_TO_RAID6, SPACE_DEV_RAID_GROUP, 0, "no"},
      {SPACE_TASK_REPAIR, SPACE_DEV_DISK, SPACE_STATUS_DEGRADED, "no"},
  };
  for (const auto &each : cases) {
    SPACE_INFO *space = TEBOSpaceInfoAlloc();
    space->deviceType = each.deviceType;
    space->status = each.status;
    // This array has 4 slots and 2 members, so it lacks 2, and the next one lacks none. That makes
    // "1 to 2" for a repair. The status of the space is set apart from them, which is why a row
    // with status 0 gets "no" for a repair although this array is degraded.
    RAIDListPush(&space->raids, Raid(RAID_6, RAID_DEGRADED, 4, "uu"));
    RAIDListPush(&space->raids, Raid(RAID_6, RAID_NORMAL, 4, "uuuu"));
    SPACE_DISK_LIMIT limit = {};
    EQUAL(Answer(TEBOSpaceCanDo(each.task, space, &limit), limit), each.answer);
    TEBOSpaceInfoFree(space);
  }
  // Compared directly, because Answer would show this error as a plain "no".
  EQUAL(TEBOSpaceCanDo(SPACE_TASK_REPAIR, nullptr, nullptr), -1);
}

TEST("the model says how many disks a group has, the level how many an array can have") {
  // Has to come before the setting is written, as it checks the number that holds without it.
  EQUAL(TEBOSpaceRAIDGroupSplitUnit(), 12);
  Put("/etc.defaults/teboinfo.conf", "raidgroup_split_units=\"8\"\n");
  EQUAL(TEBOSpaceRAIDGroupSplitUnit(), 8);
  SPACE_DISK_LIMIT limit;
  // The first entry gives the list its element type, an array of three ints, which the bare braces
  // after it then take. Levels 3 and 33 show that the limit is written for them too: least goes
  // from the 4 of RAID 6 back to 0.
  for (const auto &[level, least, most] : {std::array{int{RAID_1}, 1, 4}, {RAID_6, 4, -1}, {3, 0, -1}, {33, 0, -1}}) {
    TEBOSpaceRAIDLimitCount(level, &limit);
    EQUAL(limit.least, least);
    EQUAL(limit.most, most);
  }
}

TEST("a space is known by a number, a name and a UUID") {
  char text[32];
  EQUAL(TEBOSpaceFilePathGen("/tmp/x", "/dev/vg1/volume_1", text, sizeof text), 0);
  EQUAL(text, "/tmp/x.vg1.volume_1");
  // The name has 19 characters and needs a 20th byte for its end, so a buffer of 19 is one too
  // short. It has to fail rather than cut the name.
  EQUAL(TEBOSpaceFilePathGen("/tmp/x", "/dev/vg1/volume_1", text, 19), -1);
  // Nothing is left between the slashes that could name a file.
  EQUAL(TEBOSpaceFilePathGen("/tmp/x", "//", text, sizeof text), -1);

  SPACE_INFO *space = TEBOSpaceInfoAlloc();
  space->referenceType = SPACE_REF_VOLUME;
  space->deviceType = SPACE_DEV_DISK;
  CopyText(space->path, sizeof space->path, "/dev/sda3");
  CopyText(space->poolPath, sizeof space->poolPath, "/dev/sda3");
  // Only the number at the end is to be shown for a volume, so the "X" must not get into the
  // answer. For a LUN and a cache the whole reference is expected.
  CopyText(space->reference, sizeof space->reference, "/volumeX2");
  char *uuid = TEBOSpaceUUIDGet(space);
  EQUAL(uuid, "/dev/sda3");
  // The caller owns the text.
  free(uuid);
  EQUAL(TEBOSpaceUIStrIdentityGet(space, text, sizeof text), 0);
  EQUAL(text, "2");
  space->referenceType = SPACE_REF_ISCSI;
  CopyText(space->reference, sizeof space->reference, "LUN-1");
  EQUAL(TEBOSpaceUIStrIdentityGet(space, text, sizeof text), 0);
  EQUAL(text, "LUN-1");
  space->referenceType = SPACE_REF_SSD_CACHE;
  EQUAL(TEBOSpaceUIStrIdentityGet(space, text, sizeof text), 0);
  EQUAL(text, "LUN-1");
  // A type that isn't known gives an error for the name and null for the UUID, although the path
  // that served as the UUID above is still there.
  space->referenceType = 64;
  EQUAL(TEBOSpaceUIStrIdentityGet(space, text, sizeof text), -1);
  EQUAL(TEBOSpaceUUIDGet(space), nullptr);

  // Where people see groups, a number that stays with the disks.
  Put("/etc.defaults/teboinfo.conf", "supportraidgroup=\"yes\"\nsupportraid=\"yes\"\n");
  // The section has the path of the space, and the 5 comes from "reuse_5". Neither the path, which
  // ends in 3, nor the reference, which is still "LUN-1", could give it.
  Put("/tmp/space/space_meta.status", "[/dev/sda3]\n\t desc=\"\"\n\t reuse_space_id=\"reuse_5\"\n");
  space->referenceType = SPACE_REF_POOL;
  EQUAL(TEBOSpaceUIStrIdentityGet(space, text, sizeof text), 0);
  EQUAL(text, "5");
  TEBOSpaceInfoFree(space);
}
