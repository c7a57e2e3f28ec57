#include "common/common.h"

#include <tebosdk/vspace.h>

#include "common/spaces/space_block_lock.h"
#include "space/space_internal.h"

namespace {

int RenameOnDisks(const SPACE_INFO &space, const char *reference) {
  const Block block(TEBOSpaceBlockAlloc());
  if (!block) return FAILED("Failed to alloc space block");
  const SpaceBlockLock lock(space);
  if (!lock) return -1;
  SPACE_BLOCK_INIT_IN source = {};
  source.kind = SPACE_BLOCK_FROM_SPACE;
  source.space = &space;
  const bool isRead = TEBOSpaceBlockInit(&source, block.get()) == 0;
  if (isRead && CopyText(block->reference, sizeof block->reference, reference) &&
      TEBOSpaceBlockSet(&space, block.get()) == 0) {
    LOG(LOG_ERR, "[Info] Success to set TEBO-block space: '%s' ", space.path);
    return 0;
  }
  return FAILED("Failed to set TEBO-block for space: '%s' ", space.path);
}

// In a pool a volume's name is that of its logical volume; a LUN's is in the pool's store.
int RenameInPool(const SPACE_INFO &space, const char *reference) {
  const char *name = BaseName(space.path);
  if (space.referenceType == SPACE_REF_ISCSI) {
    if (StorePoolMeta(space.poolPath, name, reference) == 0) return 0;
    return FAILED("failed to update pool meta (%s,%s) of pool: %s", name, reference, space.poolPath);
  }
  if (space.referenceType != SPACE_REF_VOLUME)
    return FAIL(kErrBadParameter, "bad space type for doing lv rename: %d", space.referenceType);
  char newName[sizeof(LVM_LV::name)], description[1024];
  const SPACE_POOL_LV_NAME_IN wanted = {reference, space.poolPath, nullptr};
  if (strncmp(reference, "/volume", strlen("/volume")) != 0 ||
      TEBOSpacePoolLvNameGet(&wanted, newName, sizeof newName) < 0)
    return FAILED("failed to get lv name by %s", reference);
  if (strcmp(name, newName) == 0) return 0;
  // The description has the volume's name for a key.
  const SPACE_POOL_META_QUERY query = {name, nullptr};
  if (TEBOSpacePoolMetaGet(space.poolPath, &query, description, sizeof description) < 0) return -1;
  if (*description && StorePoolMeta(space.poolPath, newName, description) < 0) return -1;
  const bool isRenamed = LVMLvRename(space.poolPath, name, newName) == 0;
  if (*description) TEBOSpacePoolMetaDelete(space.poolPath, isRenamed ? name : newName);
  return isRenamed ? 0 : FAILED("failed to rename lv: (%s, %s, %s)", space.poolPath, name, newName);
}

}  // namespace

int TEBOSpaceReferencePathChg(SPACE_INFO *space, const char *reference, int dump) {
  if (!space || !reference || !*reference) return FAIL(kErrBadParameter, "Bad parameters");
  if (space->referenceType == SPACE_REF_POOL)
    return FAIL(kErrBadParameter, "Storage Pool can not rename reference path");
  if (IsReservedName(space->referenceType, reference))
    return FAIL(kErrBadParameter, "No name for a LUN: %s", reference);
  const bool isInPool = strcmp(space->path, space->poolPath) != 0;
  if ((isInPool ? RenameInPool(*space, reference) : RenameOnDisks(*space, reference)) < 0) return -1;
  VSPACE_CHANGE_REQ change = {};
  change.what = VSPACE_CHANGE_REF_PATH;
  change.space = space;
  change.reference = reference;
  if (TEBOVSpaceChangeAll(&change) < 0) {
    LOG(LOG_ERR, "failed to change new reference path [%s] of all virtual spaces on space [%s]", reference,
        space->path);
  }
  return !dump || TEBOSpaceMapFileDump() >= 0 ? 0 : FAILED("Failed to dump map file for space: '%s' ", space->path);
}

int TEBOSpaceReferencePathUpdate(SPACE_INFO *space, int referenceType, const char *reference) {
  if (!space || !reference || IsReservedName(referenceType, reference)) return RECORD(kErrBadParameter);
  std::optional<SpaceBlockLock> lock(std::in_place, *space);
  const Block block(*lock ? TEBOSpaceBlockAlloc() : nullptr);
  const int found = block ? TEBOSpaceBlockGet(space, block.get()) : -1;
  if (found < 0) return FAILED_BY("Failed to get tebo-block of space [%s/%s] ", space->path, space->reference);
  if (found == 1 && space->referenceType == SPACE_REF_UNUSED && block->referenceType != SPACE_REF_UNUSED)
    return FAIL(kErrConflict, "%s isn't unused any more, but %s", space->path, block->reference);
  const bool isStored = found == 0 || CopyText(block->reference, sizeof block->reference, reference);
  if (!isStored || !CopyText(space->reference, sizeof space->reference, reference)) return RECORD(kErrNameTooLong);
  space->referenceType = block->referenceType = referenceType;
  if (found == 0) return 0;
  if (TEBOSpaceBlockSet(space, block.get()) < 0)
    return FAILED_BY("Failed to set tebo-block of space [%s,%s] ", space->path, space->reference);
  lock.reset();
  return TEBOSpaceMapFileDump() >= 0 ? 0 : FAILED_BY("Failed to dump mapping file ");
}
