/*
 * Gives a space a new reference path, a new RAID UUID, or both. DoChangeAll works on the layers
 * first; then the entry is read afresh, adjusted and stored, and the SPACE_INFO in memory follows.
 * The result is that of the store, while a failed refill is just logged.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceChangeAll(const VSPACE_CHANGE_REQ *request) {
  if (!request || !request->space || !request->what) return RECORD(kErrBadParameter);
  SPACE_INFO *space = request->space;
  const bool isRenamed = request->what & VSPACE_CHANGE_REF_PATH, isRebuilt = request->what & VSPACE_CHANGE_RAID_UUID;
  if ((isRenamed && !request->reference) || (isRebuilt && !request->raidUuid)) return RECORD(kErrBadParameter);
  LayerWork work(space);
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_CHANGE_ALL, VSPACE_ALL, nullptr)) return -1;
  DoChangeAll(space, request->what, request->reference, work.Uuid(), request->raidUuid);
  // Copied before the second LayerWork, whose constructor fills this same space again from the
  // stored record.
  const std::string originPath = space->originPath;
  LayerWork now(space);  // others may have changed its layers meanwhile
  if (!now) return -1;
  if (isRenamed) now.entry.Set(kReference, request->reference);
  const char *origin = GetStrSpaceType(VSPACE_SNAPSHOT_ORG);
  if (now.entry[origin]) now.entry.Set(origin, originPath);  // it bears the volume's number
  // Uuid() keeps its first answer, obtained before DoChangeAll ran, so a new RAID UUID has to be
  // named here.
  const int result = StoreEntry(isRebuilt ? request->raidUuid : work.Uuid(), now.entry.get, true);
  if (FillVSpace(now.entry.get, space) < 0) FAILED("Failed to check space info of [%s]", space->reference);
  if (isRebuilt && !space->raids)
    LOG(LOG_ERR, "Not found RAID. Failed to change RAID UUID [%s] of space [%s]", request->raidUuid, space->path);
  else if (isRebuilt)
    CopyText(space->raids->info->uuid, sizeof space->raids->info->uuid, request->raidUuid);
  if (isRenamed && !CopyText(space->reference, sizeof space->reference, request->reference))
    return RECORD(kErrNameTooLong);
  return result;
}
