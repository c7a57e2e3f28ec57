/*
 * Changes the description and reuse ID of a space in the store where they belong and in the file
 * for quick reading. TEBOSpaceMetaSet replaces both values, TEBOSpaceMetaUpdate merges new ones
 * into the old, and TEBOSpaceMetaRemove sets both to nothing. They all go through StoreMeta under
 * the space's block lock, and once it is released TellOther passes the path on if HA is active.
 */
#include "common/common.h"

#include <tebosdk/ha.h>

#include "common/spaces/space_block_lock.h"
#include "space/space_internal.h"

namespace {

bool MayHaveMeta(const SPACE_INFO &space, const SPACE_META &meta) {
  const bool isPlainDisk = space.deviceType == SPACE_DEV_DISK || space.deviceType == SPACE_DEV_EUNIT_RAID ||
                           space.deviceType == SPACE_DEV_MIXED_RAID;
  // Only a description is refused for such a LUN; with an empty one, a reuse ID can still be set
  // or everything removed.
  const bool isLunWithDescription = space.referenceType == SPACE_REF_ISCSI && space.vg && *meta.description;
  return !isPlainDisk && space.referenceType != SPACE_REF_SSD_CACHE && !isLunWithDescription;
}

// A volume's description is a record of its own in the pool's store. A LUN's record there is its name: it stays.
int StoreInPool(const SPACE_INFO &space, const SPACE_META &meta) {
  if (space.referenceType != SPACE_REF_VOLUME) return 0;
  const char *name = BaseName(space.path);
  if (*meta.description) {
    if (StorePoolMeta(space.poolPath, name, meta.description) == 0) return 0;
    return FAILED("failed to update pool meta (%s,%s) of pool: %s", name, meta.description, space.poolPath);
  }
  if (TEBOSpacePoolMetaDelete(space.poolPath, name) == 0) return 0;
  return FAILED("failed to delete pool meta (%s) of pool: %s", name, space.poolPath);
}

int StoreInBlock(const SPACE_INFO &space, const SPACE_META &meta) {
  const Block block(TEBOSpaceBlockAlloc());
  if (!block) return FAILED("failed to alloc teboblock for space path [%s]", space.path);
  // The block is read first so that the write below changes these two fields and keeps the others.
  // Anything but exactly 1 counts as failure.
  if (TEBOSpaceBlockGet(&space, block.get()) != 1)
    return FAIL(kErrRead, "failed to get teboblock of space path [%s]", space.path);
  CopyText(block->reuseId, sizeof block->reuseId, meta.reuseId);
  CopyText(block->description, sizeof block->description, meta.description);
  if (TEBOSpaceBlockSet(&space, block.get()) == 0) return 0;
  return FAILED("failed to set teboblock of space path [%s]", space.path);
}

// Where it belongs, and in the file for quick reading: under one lock, so that both say the same. The caller holds it.
int StoreMeta(const SPACE_INFO &space, const SPACE_META &meta) {
  if (!MayHaveMeta(space, meta)) return RECORD(kErrBadParameter);
  if (!IsMetaText(meta)) return -1;
  // A space that is its own pool has equal paths and keeps its values in its block.
  const bool isInPool = strcmp(space.path, space.poolPath) != 0;
  // The file is written last: if the first store fails, it still holds the old values.
  return (isInPool ? StoreInPool(space, meta) : StoreInBlock(space, meta)) < 0 ? -1 : WriteSpaceMeta(space.path, meta);
}

// Returns 0 in any case, so the outcome of the call to the other side doesn't change the result.
int TellOther(const SPACE_INFO &space) {
  if (TEBOHAIsActive()) TEBOHASpaceMetaSetDL(reinterpret_cast<intptr_t>(space.path));
  return 0;
}

}  // namespace

bool IsMetaText(const SPACE_META &meta) {
  if (IsLine(meta.description) && IsLine(meta.reuseId)) return true;
  return FAIL(kErrBadParameter, "Bad parameters"), false;
}

int TEBOSpaceMetaSet(const SPACE_INFO *space, const SPACE_META *meta) {
  const AsRoot root;
  if (!space || !meta) return RECORD(kErrBadParameter);
  {
    const SpaceBlockLock lock(*space);
    if (!lock || StoreMeta(*space, *meta) < 0) return -1;
  }
  return TellOther(*space);
}

int TEBOSpaceMetaRemove(const SPACE_INFO *space) {
  constexpr SPACE_META kNothing = {};
  // Empty strings make the stores delete or blank their values and WriteSpaceMeta drop the
  // section.
  return TEBOSpaceMetaSet(space, &kNothing);
}

int TEBOSpaceMetaUpdate(const SPACE_INFO *space, const SPACE_META *meta) {
  const AsRoot root;
  if (!space || !meta) return RECORD(kErrBadParameter);
  {
    const SpaceBlockLock lock(*space);
    Owned<SPACE_META, TEBOSpaceMetaFree> merged;
    // Read under the same lock as the write, so no other holder of the lock can change the values
    // in between. A space without a section in the file fails here.
    if (!lock || TEBOSpaceMetaGet(space->path, Out(merged)) < 0) return -1;
    // An empty field means "keep": "b" with no ID, merged into "a" with "reuse_1", gives "b" with
    // "reuse_1". Clearing a value takes TEBOSpaceMetaSet.
    if (*meta->description) memcpy(merged->description, meta->description, sizeof merged->description);
    if (*meta->reuseId) memcpy(merged->reuseId, meta->reuseId, sizeof merged->reuseId);
    if (StoreMeta(*space, *merged) < 0) return -1;
  }
  return TellOther(*space);
}
