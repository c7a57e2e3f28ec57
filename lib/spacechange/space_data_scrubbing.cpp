/*
 * Starts, stops and detects the scrubbing of arrays by way of the driver's sync_action attribute,
 * along with the marker that says an array still owes one. Starting writes "repair" and then drops
 * the marker; cancelling writes "idle".
 */
#include "common/common.h"

#include "common/kernel/raid_attribute.h"
#include "common/settings.h"
#include "spacechange/spacechange_internal.h"

namespace {

constexpr int kParity = RAID_5 | RAID_6;

std::string SyncAction(const RAID_INFO &raid) { return RaidAttribute(raid.number, "sync_action"); }

// The driver reads all stripes and mends the parity that doesn't fit. What the markers say changes only when it has begun.
int StartRepair(const RAID_INFO &raid) {
  if (!WriteInto(SyncAction(raid), "repair"))
    return FAIL(kErrOpen, "failed to trigger RAID rebuild of [%s], errno=%m", raid.path);
  RAIDRemoveDataScrubbing(raid.path);
  if (RAIDAllowRMWSet(raid.path) < 0) LOG(LOG_ERR, "failed to set allow RMW of [%s]", raid.path);
  return 0;
}

bool OwesScrubbing(const RAID_INFO &raid) {
  char marker[256], uuid[sizeof raid.uuid];
  if (RAIDGenDataScrubbingFilePath(raid.path, marker, sizeof marker) < 0 || !TLIBCFileExist(marker)) return false;
  // The marker is found by the array's path, which another array may have had before, so it counts
  // only if it names this array's UUID.
  return RAIDUUIDGet(raid.path, uuid, sizeof uuid) == 1 && *uuid && KeyValue(marker, "UUID") == uuid;
}

}  // namespace

int TEBODoDataScrubbing(const RAID_LIST *raids) {
  const AsRoot root;
  if (!raids) return RECORD(kErrBadParameter), 0;
  bool areStarted = true;
  for (const RAID_LIST &node : Each(raids))
    if (node.info->level & kParity) areStarted &= StartRepair(*node.info) == 0;
  return areStarted;
}

int TEBOCancelDataScrubbing(const RAID_LIST *raids) {
  const AsRoot root;
  if (!raids) return RECORD(kErrBadParameter), 0;
  bool areIdle = true;
  for (const RAID_LIST &node : Each(raids)) {
    const RAID_INFO &raid = *node.info;
    // Has to be read before "idle" is written, as the attribute no longer tells afterwards what
    // was running.
    const bool isScrubbing = ReadFirstLine(SyncAction(raid)) == "repair";
    if (!WriteInto(SyncAction(raid), "idle")) {
      FAIL(kErrOpen, "Failed to stop the scrubbing of %s, errno=%m", raid.path);
      areIdle = false;
    } else if (isScrubbing) {
      RAIDAllowRMWRemove(raid.path);  // nobody knows whether all of the parity fits
    }
  }
  return areIdle;
}

int TEBOSpaceIsNeedDataScrubbing(const SPACE_INFO *space) {
  const AsRoot root;
  for (const RAID_LIST &node : Each(space ? space->raids : nullptr))
    if (OwesScrubbing(*node.info)) return 1;
  return 0;
}

int TEBOSpaceRebuildTrigger(const SPACE_INFO *space) {
  const AsRoot root;
  if (!space) return RECORD(kErrBadParameter);
  // Takes arrays of every level, and a failed start is logged without changing the result.
  for (const RAID_LIST &node : Each(space->raids)) StartRepair(*node.info);
  return 0;
}
