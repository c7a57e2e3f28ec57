// Which arrays change, and how, is decided on records: no disk is touched here.
#include <tebosdk/spacechange.h>

#include "tests/test.h"

namespace {

// One row of the table: the space as it is, the new partitions, and the text that Decide must give
// for them. Empty actions mean that the request is accepted with nothing to do, which is not the
// same as "refused".
struct Case {
  const char *name;
  int protection;
  const char
      *arrays;       // "raid1 5 ab": level, partition and the members by their slots; "." is missing, "B" being rebuilt
  const char *plan;  // "5:cd": the partition and the new disks
  const char *actions;  // in the order in which they are listed
};

// Any other name, also a misspelt one, counts as RAID 0.
int LevelOf(std::string_view name) {
  return name == "raid1" ? RAID_1 : name == "raid5" ? RAID_5 : name == "raid6" ? RAID_6 : RAID_0;
}

// The place of a letter is its slot, and missing members count in raidDisks: "a.c" on partition 5
// gives three wanted disks, /dev/sda5 in slot 0, /dev/sdc5 in slot 2, and the status degraded.
RAID_INFO *MakeRaid(int number, std::string_view level, const std::string &partition, std::string_view members) {
  RAID_INFO *raid = RAIDInfoAlloc();
  raid->number = number;
  CopyText(raid->path, sizeof raid->path, Format("/dev/md%d", number));
  raid->level = LevelOf(level);
  raid->raidDisks = static_cast<int>(members.size());
  raid->status = RAID_NORMAL;
  for (size_t slot = 0; slot < members.size(); slot++) {
    const char letter = members[slot];
    const bool isRebuilt = isupper(letter);
    if (letter == '.' || isRebuilt) raid->status = RAID_DEGRADED;
    if (letter == '.') continue;
    RAID_DISK *member = RAIDDiskListAlloc();
    CopyText(member->path, sizeof member->path, Format("/dev/sd%c%s", tolower(letter), partition.c_str()));
    member->status = isRebuilt ? RAID_DISK_REBUILDING : RAID_DISK_IN_SYNC;
    member->slot = static_cast<int>(slot);
    RAIDDiskListPush(&raid->disks, member);
  }
  // This replaces the degraded status from the loop. A member being rebuilt doesn't count as
  // missing here, and a RAID 6 that lacks two, "a..d", stays degraded.
  if (raid->level == RAID_5 && std::count(members.begin(), members.end(), '.') > 1) raid->status = RAID_CRASHED;
  return raid;
}

// Takes the words in threes and numbers the arrays from md2 on, so a second one is md3. The caller
// frees the space.
SPACE_INFO *MakeSpace(const Case &each) {
  SPACE_INFO *space = TEBOSpaceInfoAlloc();
  space->deviceType = SPACE_DEV_VXR;
  space->protection = each.protection;
  const auto words = Split(each.arrays);
  for (size_t i = 0; i + 2 < words.size(); i += 3)
    RAIDListPush(&space->raids,
                 MakeRaid(static_cast<int>(2 + i / 3), words[i], std::string(words[i + 1]), words[i + 2]));
  return space;
}

SPACE_PARTITION_LIST *MakePlan(const char *text) {
  SPACE_PARTITION_LIST *plan = nullptr;
  for (const std::string_view word : Split(text)) {
    SPACE_PARTITION_LIST *node = TEBOSpacePartitionListAlloc();
    // The view isn't terminated, but atoi stops at the colon: "5:d 6:d" gives 5, then 6.
    node->number = atoi(word.data());
    // Decide expects this same size in each action.
    node->size = 1000;
    for (const char disk : word.substr(word.find(':') + 1))
      TLIBCSzListPush(&node->disks, Format("/dev/sd%c", disk).c_str());
    TEBOSpacePartitionListPush(&plan, node);
  }
  return plan;
}

// Writes each action as its number, array, level and devices, with the paths cut short: action 7,
// which gives /dev/sdb5 to /dev/md2 at level 2, reads "7 md2 2 b5".
std::string Decide(const Case &each, int task = SPACE_TASK_ADD_DISK) {
  SPACE_INFO *space = MakeSpace(each);
  SPACE_PARTITION_LIST *plan = MakePlan(each.plan);
  SPACE_RAID_ACTION *actions = nullptr;
  std::string text = "refused";
  // Only success clears the word. Actions that came with a refusal would follow it in the text,
  // and the row would fail.
  if (TEBOSpaceRAIDActionDecide(task, space, plan, &actions) == 0) text.clear();
  for (const SPACE_RAID_ACTION *action = actions; action; action = action->next) {
    EQUAL(action->size, 1000);
    text += Format("%s%d %s %d", text.empty() ? "" : ", ", action->action, action->mdPath + 5, action->level);
    for (int i = 0; i < action->devices->count; i++) text += Format(" %s", action->devices->items[i] + 7);
  }
  TEBOSpaceRAIDActionFree(actions);
  TEBOSpacePartitionListFree(plan);
  TEBOSpaceInfoFree(space);
  return text;
}

}  // namespace

// The levels read 2 for RAID 1, 4 for RAID 5 and 8 for RAID 6. Gaps are filled before an array
// grows: "a.c" with the disks d and e uses d5 for the gap and e5 for growth. In "aBc" the member
// being rebuilt already holds its slot, so d5 is for growth.
TEST("new partitions become members of the arrays that they fit, or arrays of their own") {
  Put("/etc.defaults/teboinfo.conf", "supportraid=\"yes\"\n");
  const Case cases[] = {
      {"one disk gets a mirror", 1, "raid1 5 a", "5:b", "7 md2 2 b5"},
      {"one disk gets three more", 1, "raid1 5 a", "5:bcd", "8 md2 2 b5, 5 md2 2 c5 d5"},
      {"a mirror becomes a RAID 5", 1, "raid1 5 ab", "5:c", "8 md2 2 b5, 5 md2 2 c5"},
      {"a mirror gets back its half", 1, "raid1 5 .b", "5:c", "4 md2 2 c5"},
      {"a new disk is the half that a mirror lacks", 1, "raid1 5 .b", "5:cd", "8 md2 2 c5, 5 md2 2 d5"},
      {"a larger mirror", 1, "raid1 5 abc", "5:d", "refused"},
      {"RAID 5 grows", 1, "raid5 5 abc", "5:de", "5 md2 4 d5 e5"},
      {"RAID 5 lacks one", 1, "raid5 5 a.c", "5:de", "4 md2 4 d5, 5 md2 4 e5"},
      {"RAID 5 lacks two", 1, "raid5 5 a..", "5:de", "refused"},
      {"RAID 5 gets one back already", 1, "raid5 5 aBc", "5:d", "5 md2 4 d5"},
      {"RAID 6 lacks both that it can", 2, "raid6 5 a..d", "5:efg", "4 md2 8 e5 f5, 5 md2 8 g5"},
      {"RAID 6 lacks two and gets one", 2, "raid6 5 a..d", "5:e", "4 md2 8 e5"},
      {"RAID 0", 1, "raid0 5 ab", "5:c", "refused"},
      {"one disk alone protects nothing", 1, "raid5 5 abc", "6:d", ""},
      {"a new mirror", 1, "raid5 5 abc", "6:de", "1 md2 2 d6 e6"},
      {"a new RAID 5", 1, "raid5 5 abc", "6:def", "1 md2 4 d6 e6 f6"},
      {"a new RAID 6", 2, "raid6 5 abcd", "6:abcd", "1 md2 8 a6 b6 c6 d6"},
      {"too few for a RAID 6", 2, "raid6 5 abcd", "6:abc", ""},
      {"an unknown protection", 3, "raid6 5 abcd", "6:abcd", "refused"},
      {"two new arrays have names of their own", 1, "raid5 5 abc", "6:ab 7:ab", "1 md3 2 a6 b6, 1 md2 2 a7 b7"},
      {"each layer for itself", 1, "raid5 5 abc raid1 6 bc", "5:d 6:d 7:bd",
       "5 md2 4 d5, 1 md2 2 b7 d7, 5 md3 2 d6, 8 md3 2 c6"},
  };
  for (const Case &each : cases)
    if (const std::string actions = Decide(each); actions != each.actions)
      TestFailed(__FILE__, __LINE__, std::string(each.name) + ": " + actions);
  // The first row is accepted when a disk is added, so the refusal here comes from the task alone.
  // Keep a row there that is accepted.
  EQUAL(Decide(cases[0], SPACE_TASK_EXPAND_UNALLOCATED), "refused");
}
