/* Lists the storage spaces with the arrays and disks that they are made of. */
#include <string.h>
#include <tebosdk/space.h>

#include "example.h"

/* Fetches all spaces as a linked list and prints a row for each, followed by a line for every
   array beneath it with its member disks. Kind, Level and ShowState turn codes into words, and
   their last branch takes whatever the others don't name. The arrays are reached through their
   space, so the list is freed only at the end. */
static const char *Kind(const SPACE_INFO *space) {
  switch (space->deviceType) {
    case SPACE_DEV_VXR:
      return space->protection == 2 ? "flexible, two disks may fail" : "flexible, one disk may fail";
    case SPACE_DEV_DISK:
      return "single disk";
    case SPACE_DEV_RAID_GROUP:
      return "disk groups";
    default:
      return "RAID";
  }
}

static const char *Level(int level) {
  switch (level) {
    case RAID_0:
      return "RAID 0";
    case RAID_1:
      return "RAID 1";
    case RAID_5:
      return "RAID 5";
    case RAID_6:
      return "RAID 6";
    case RAID_10:
      return "RAID 10";
    default:
      return "linear";
  }
}

static void ShowState(const SPACE_INFO *space) {
  /* Crashed is tested first, then normal; what is neither counts as degraded. */
  printf("%s", TEBOSpaceIsCrashed(space) ? "crashed" : TEBOSpaceIsNormal(space) ? "normal" : "degraded");
  /* The progress follows on the same line: done 1 of total 4 prints "syncing: 25 %". */
  if (space->action == SPACE_ACTION_SYNCING)
    printf(", syncing: %.0f %%", 100.0 * (double)space->done / (double)space->total);
  printf("\n");
}

static void ShowArray(const RAID_INFO *array) {
  printf("    %-9s %-8s %9s  ", array->path, Level(array->level), Size(array->size));
  for (const RAID_DISK *member = array->disks; member; member = member->next) {
    const int isLost = member->status == RAID_DISK_FAULTY || member->status == RAID_DISK_ERROR;
    /* Shows the part after the last slash, "/dev/sda3" as "sda3", so each member path must contain
       a slash. */
    printf(" %s%s", strrchr(member->path, '/') + 1, isLost ? " (lost)" : "");
  }
  printf("\n");
}

int main(void) {
  SPACE_INFO *spaces = NULL;
  if (TEBOSpaceInfoEnum(SPACE_REF_ALL, &spaces) < 0) return Fail("The spaces can't be listed");
  /* Ends without a line break, because the state completes the line. */
  const char *row = "%-14s  %-14s  %-28s  %8s  ";
  printf(row, "SPACE", "HOLDS", "KIND", "SIZE");
  printf("STATE\n");
  for (const SPACE_INFO *space = spaces; space; space = space->next) {
    printf(row, space->path, space->reference, Kind(space), Size(space->size));
    ShowState(space);
    for (const RAID_LIST *each = space->raids; each; each = each->next) ShowArray(each->info);
  }
  TEBOSpaceInfoFree(spaces);
  return 0;
}
