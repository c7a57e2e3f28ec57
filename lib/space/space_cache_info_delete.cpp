/*
 * Clears the cache settings of a volume, LUN or SSD cache, and returns 0 at once for other kinds.
 * Where path and pool path differ, they are two keys in the pool's metadata; otherwise they are
 * fields of the TEBO block.
 */
#include "common/common.h"

#include "space/space_internal.h"

int TLIBSpaceCacheInfoDelete(const SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  if (!(space->referenceType & (SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_SSD_CACHE))) return 0;
  if (strcmp(space->path, space->poolPath) != 0) {
    for (const char *key : {"cache_mode", "cache_uuid"}) {
      const std::string name = Format("%s_%s", BaseName(space->path), key);
      if (TEBOSpacePoolMetaDelete(space->poolPath, name.c_str()) < 0)
        return FAILED_BY("Fail to delete space meta [%s] of [%s].", name.c_str(), space->poolPath);
    }
    return 0;
  }
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || TEBOSpaceBlockGet(space, block.get()) != 1)
    return FAILED("Failed to get TEBO-block of '%s'", space->path);
  // The block was read first, so its other fields are written back unchanged.
  block->cacheMode = kNoCacheMode;
  *block->cache = '\0';
  return TEBOSpaceBlockSet(space, block.get());
}
