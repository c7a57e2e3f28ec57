#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "common/spaces/identity.h"
#include "common/spaces/space_block_lock.h"
#include "common/spaces/vg_lock.h"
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

// Before the volume gets its name: a kill leaves it with all that is kept under the name that it has then.
int CopyVolumeKeys(const char *vgPath, const std::string &from, const std::string &to) {
  for (const char *kind : kVolumeKeys) {
    char value[1024];
    const std::string key = from + kind, newKey = to + kind;
    const SPACE_POOL_META_QUERY query = {key.c_str(), nullptr};
    if (TEBOSpacePoolMetaGet(vgPath, &query, value, sizeof value) < 0) return -1;
    if ((*value ? StorePoolMeta(vgPath, newKey.c_str(), value) : TEBOSpacePoolMetaDelete(vgPath, newKey.c_str())) < 0)
      return -1;
  }
  return 0;
}

int RenameVolume(const char *vgPath, const char *name, const char *newName) {
  const VgLock lock;
  if (!lock) return -1;
  const int isTaken = LVMLvExist(vgPath, newName);
  if (isTaken != 0) return isTaken < 0 ? -1 : FAIL(kErrExists, "%s/%s exists", vgPath, newName);
  if (CopyVolumeKeys(vgPath, name, newName) < 0) return -1;
  if (LVMLvRename(vgPath, name, newName) == 0) return ForgetVolumeKeys(vgPath, name), 0;
  const KeepRecord keep;
  if (LVMLvExist(vgPath, newName) == 0) ForgetVolumeKeys(vgPath, newName);
  return -1;
}

// The layers over a volume are those of its path.
int MoveLayers(const char *path, const char *newPath) {
  StringHash entry;
  const VSPACE_KEY key = {nullptr, path};
  if (LayerConfGet(kLayerStatus, &key, &entry.get, nullptr) < 0) return TLIBCErrGet() == kErrKeyAbsent ? 0 : -1;
  const std::string uuid = entry["UUID"];
  return entry.Set("SPACE", newPath) ? LayerConfSet(uuid.c_str(), entry.get) : RECORD(kErrNoMemory);
}

// In a pool a volume's name is that of its logical volume; a LUN's is in the pool's store.
int RenameInPool(SPACE_INFO &space, const char *reference) {
  const std::string name = BaseName(space.path), path = space.path;
  if (space.referenceType == SPACE_REF_ISCSI) {
    if (StorePoolMeta(space.poolPath, name.c_str(), reference) == 0) return 0;
    return FAILED("failed to update pool meta (%s,%s) of pool: %s", name.c_str(), reference, space.poolPath);
  }
  if (space.referenceType != SPACE_REF_VOLUME)
    return FAIL(kErrBadParameter, "bad space type for doing lv rename: %d", space.referenceType);
  char newName[sizeof(LVM_LV::name)];
  const SPACE_POOL_LV_NAME_IN wanted = {reference, space.poolPath, nullptr};
  if (strncmp(reference, "/volume", strlen("/volume")) != 0 ||
      TEBOSpacePoolLvNameGet(&wanted, newName, sizeof newName) < 0)
    return FAILED("failed to get lv name by %s", reference);
  if (name == newName) return 0;
  const std::string newPath = Format("%s/%s", space.poolPath, newName);
  if (newPath.size() >= sizeof space.path) return RECORD(kErrNameTooLong);
  if (RenameVolume(space.poolPath, name.c_str(), newName) < 0)
    return FAILED("failed to rename lv: (%s, %s, %s)", space.poolPath, name.c_str(), newName);
  CopyText(space.path, sizeof space.path, newPath);
  if (MoveLayers(path.c_str(), space.path) < 0) FAILED_BY("failed to rename the layers of %s", space.path);
  return 0;
}

}  // namespace

int TEBOSpaceReferencePathChg(SPACE_INFO *space, const char *reference, int dump) {
  if (!space || !reference || !*reference) return FAIL(kErrBadParameter, "Bad parameters");
  if (space->referenceType == SPACE_REF_POOL)
    return FAIL(kErrBadParameter, "Storage Pool can not rename reference path");
  if (IsReservedName(space->referenceType, reference))
    return FAIL(kErrBadParameter, "No name for a LUN: %s", reference);
  // A record of a LUN that no LUN can be called by doesn't tell which one it means.
  if (!IsReservedName(space->referenceType, space->reference) && RefuseOtherSpace(*space) < 0) return -1;
  if ((IsInPool(*space) ? RenameInPool(*space, reference) : RenameOnDisks(*space, reference)) < 0) return -1;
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
