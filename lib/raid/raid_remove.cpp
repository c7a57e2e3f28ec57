/*
 * Removes arrays for good: RAIDRemove stops one that runs, then clears the superblocks that carry
 * its UUID. RAIDRemoveMultiple does so for a list of paths.
 */
#include "common/common.h"

#include "common/spaces/identity.h"
#include "raid/raid_internal.h"

static int StopPatiently(const char *mdPath) {
  for (int attempt = 0; attempt < 3; attempt++) {
    // There is a pause of one second before the second and the third try, none before the first.
    if (attempt > 0) Pause(1'000'000);
    if (RAIDStop(mdPath) == 0) return 0;
    LOG(LOG_ERR, "Fail to stop [%s], try again", mdPath);
  }
  return FAILED("Reach RAID stop retry limit");
}

int RAIDRemove(const RAID_INFO *info) {
  if (!info) return FAIL(kErrBadParameter, "Bad parameters");
  char uuid[sizeof info->uuid];
  const int number = RaidNumber(info->path);
  if (number < 0 || RefuseOtherRaid(*info) < 0) return -1;
  // This has to be asked before the stop, while the array still runs; if it gives no answer, the
  // UUID in the caller's record serves.
  if (RAIDUUIDGet(info->path, uuid, sizeof uuid) != 1) CopyText(uuid, sizeof uuid, info->uuid);
  // One that is gone has nothing to stop, but would come back with its disks.
  const bool isThere = access(RaidAttribute(number, "array_state").c_str(), F_OK) == 0;
  if (isThere && StopPatiently(info->path) < 0) return -1;
  if (!*uuid) return 0;
  LOG(LOG_ERR, "[Info] clean RAID superblock of %s", info->path);
  RAIDSBCleanByUUID(nullptr, uuid);
  return 0;
}

int RAIDRemoveMultiple(PTLIBSZLIST mdPaths) {
  if (!mdPaths) return FAIL(kErrBadParameter, "Bad parameters");
  int result = 0;
  for (int i = 0; i < mdPaths->count; i++) {
    const char *path = mdPaths->items[i];
    RaidInfo info;
    const int found = RAIDInfoGet(path, Out(info));
    if (found == 1) LOG(LOG_ERR, "Remove RAID: %s", path);
    // A failure is remembered but the loop goes on to the other arrays. One that does not run
    // gives 0 and is passed over.
    if (found < 0 || (found == 1 && RAIDRemove(info.get()) < 0)) result = FAILED("Failed to remove RAID: %s", path);
  }
  return result;
}
