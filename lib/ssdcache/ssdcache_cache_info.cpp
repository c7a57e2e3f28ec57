// What a space knows of its cache: in the store of its pool, or in its own super block.
#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "common/spaces/space_block_lock.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

constexpr struct {
  int mode;
  const char *text;
} kModes[] = {{SSD_CACHE_MODE_BACK, "back"},
              {SSD_CACHE_MODE_AROUND, "around"},
              {SSD_CACHE_MODE_BACK_BYPASS, "back_bypass"},
              {SSD_CACHE_MODE_BACK_CRASH, "back_crash"}};

bool HasCacheInfo(const SPACE_INFO &space) {
  return space.referenceType & (SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_SSD_CACHE);
}

int SetInPool(const SPACE_INFO &space, const char *name, const char *value) {
  const std::string key = Format("%s_%s", BaseName(space.path), name);
  if (TEBOSpacePoolMetaAdd(space.poolPath, key.c_str(), value) == 0) return 0;
  if (TLIBCErrGet() == kErrKeyExists && TEBOSpacePoolMetaSet(space.poolPath, key.c_str(), value) == 0) return 0;
  return FAILED_BY("Fail to set pool meta [%s] of space [%s].", key.c_str(), space.path);
}

int SetInBlock(const SPACE_INFO &space, int mode, const char *uuid) {
  const SpaceBlockLock lock(space);
  if (!lock) return -1;
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || TEBOSpaceBlockGet(&space, block.get()) != 1)
    return FAILED("Fail to get teboblock of space [%s]", space.path);
  block->cacheMode = mode;
  if (!CopyText(block->cache, sizeof block->cache, uuid ? uuid : "")) return RECORD(kErrNameTooLong);
  return TEBOSpaceBlockSet(&space, block.get()) == 0 ? 0 : FAILED("Fail to set teboblock of space [%s]", space.path);
}

}  // namespace

int CacheModeOf(std::string_view text) {
  for (const auto &known : kModes)
    if (text == known.text) return known.mode;
  return SSD_CACHE_MODE_NONE;
}

int TLIBSpaceCacheInfoSet(const SPACE_INFO *space, const FLASHCACHE_CONFIG *config) {
  if (!space || !config) return FAIL(kErrBadParameter, "Bad parameters");
  if (!HasCacheInfo(*space)) return 0;
  if (!IsInPool(*space)) return SetInBlock(*space, config->mode, config->cacheUuid);
  for (const auto &known : kModes) {
    if (config->mode != known.mode) continue;
    // The mode comes last: without it the UUID means nothing.
    return SetInPool(*space, "cache_uuid", config->cacheUuid ? config->cacheUuid : "") < 0
               ? -1
               : SetInPool(*space, "cache_mode", known.text);
  }
  return FAIL(kErrBadParameter, "Invalid cache mode [%d] of SSD cache [%s]", config->mode,
              config->cacheUuid ? config->cacheUuid : "");
}

int TLIBSpaceCacheInfoDelete(const SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  if (!HasCacheInfo(*space)) return 0;
  if (!IsInPool(*space)) return SetInBlock(*space, SSD_CACHE_MODE_NONE, nullptr);
  for (const char *name : {"cache_mode", "cache_uuid"}) {
    const std::string key = Format("%s_%s", BaseName(space->path), name);
    if (TEBOSpacePoolMetaDelete(space->poolPath, key.c_str()) < 0)
      return FAILED_BY("Fail to delete space meta [%s] of [%s].", key.c_str(), space->poolPath);
  }
  return 0;
}
