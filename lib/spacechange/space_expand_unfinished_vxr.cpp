/*
 * Finishes an expansion of a space that still has unused partitions: it adds them to the space,
 * dumps the record and then grows the upper layers through TEBOSpaceExpandUnalloc.
 */
#include "common/common.h"

#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

int TEBOSpaceExpandUnfinishedVXR(const SPACE_ADD_DISK_INPUT *request, int) {
  if (!request || !request->space) return FAIL(kErrBadParameter, "bad parameters");
  const SpaceInfo space = ReadSpace(*request->space);
  if (!space) return -1;
  SPACE_ADD_DISK_INPUT copy = *request;
  copy.space = space.get();
  PartitionList plan;
  const int found = FindUnusedPartitions(*space, plan);
  if (found < 0) return -1;
  // Finding nothing is an error here, so a caller should look first, as Finish does before it
  // comes here.
  if (found == 0) return FAIL(kErrBadParameter, "space %s has no unused partitions", space->path);
  if (TEBOSpaceVXRAddPartition(&copy, plan.get()) < 0)
    return FAILED_BY("failed to add partition to space: %s", space->path);
  if (Dump(*space) < 0) return -1;
  if (TEBOSpaceExpandUnalloc(&copy) == 0) return 0;
  return FAIL(kErrStep, "Failed to check and expand '%s'", space->path);
}
