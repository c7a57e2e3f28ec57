/*
 * Writes a fresh TEBO block to the disks of an existing space, built from the space as it is now,
 * with one RAID UUID exchanged on request. The lock on the space is held from before the disks are
 * listed until the block is written.
 */
#include "common/common.h"

#include "common/spaces/space_block_lock.h"
#include "space/space_internal.h"

int TEBOSpaceBlockUpdate(const SPACE_BLOCK_UPDATE_IN *request) {
  if (!request || !request->space) return FAIL(kErrBadParameter, "Bad parameters");
  const Block block(TEBOSpaceBlockAlloc());
  if (!block) return FAILED("Failed to alloc for TEBO-Block");
  const SpaceBlockLock lock(*request->space);
  if (!lock) return -1;
  StringList disks;
  const int count = disks ? TEBOSpaceDiskEnum(request->space, &disks.get) : -1;
  if (count < 1) return FAILED("Failed to enum space disk: ret=%d", count);
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_SPACE;
  source.space = request->space;
  source.device = request->mdPath;
  if (TEBOSpaceBlockInit(&source, block.get()) < 0) return FAILED("Failed to init tebo block");
  // Extra disks join the list before the cross-unit flag is computed, so the flag describes the
  // same disks that get the block.
  if (request->disks && !TLIBCSzListOr(&disks.get, request->disks)) return RECORD(kErrNoMemory);
  block->crossesUnits = TEBOSpaceIsCrossEBox(disks.get);
  // An old UUID that isn't in the block leaves it as built; one that is found needs a new UUID.
  const int old = request->oldUuid ? TLIBCSzListFind(block->raidUuids, request->oldUuid) : -1;
  if (old >= 0 && (!request->newUuid || TLIBCSzListSet(&block->raidUuids, old, request->newUuid) < 0))
    return FAIL(kErrBadParameter, "Fail to update RAID UUID of teboblock");
  return TEBOSpaceDiskBlockSet(disks.get, block.get()) == 0 ? 0 : FAILED("Failed to set space tebo block");
}
