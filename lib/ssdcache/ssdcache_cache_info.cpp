// What a space knows of its cache: in the store of its pool, or in its own super block.
#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "common/spaces/space_block_lock.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

// The table is read both ways: TLIBSpaceCacheInfoSet turns a mode into the text for the pool,
// CacheModeOf turns the text back. SSD_CACHE_MODE_NONE isn't in it, so that CacheModeOf can use it
// for a text that nobody knows, and setting it on a space in a pool is refused.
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

// Add comes first, and Set is tried only when the key is there already; any other error of Add is
// final. The key is the last part of the path with the kind appended, so that the spaces of one
// pool keep apart.
int SetInPool(const SPACE_INFO &space, const char *kind, const char *value) {
  const std::string key = std::string(BaseName(space.path)) + kind;
  if (TEBOSpacePoolMetaAdd(space.poolPath, key.c_str(), value) == 0) return 0;
  if (TLIBCErrGet() == kErrKeyExists && TEBOSpacePoolMetaSet(space.poolPath, key.c_str(), value) == 0) return 0;
  return FAILED_BY("Fail to set pool meta [%s] of space [%s].", key.c_str(), space.path);
}

// The block is read, changed in two fields and written back whole, under the lock up to the
// return. Without the lock, a change made by another writer between the read and the write would
// be lost.
int SetInBlock(const SPACE_INFO &space, int mode, const char *uuid) {
  const SpaceBlockLock lock(space);
  if (!lock) return -1;
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || TEBOSpaceBlockGet(&space, block.get()) != 1)
    return FAILED("Fail to get teboblock of space [%s]", space.path);
  block->cacheMode = mode;
  // A UUID that doesn't fit ends this before the write, so the stored block keeps its old mode and
  // UUID.
  if (!CopyText(block->cache, sizeof block->cache, uuid ? uuid : "")) return RECORD(kErrNameTooLong);
  return TEBOSpaceBlockSet(&space, block.get()) == 0 ? 0 : FAILED("Fail to set teboblock of space [%s]", space.path);
}

int CacheModeOf(std::string_view text) {
  for (const auto &known : kModes)
    if (text == known.text) return known.mode;
  return SSD_CACHE_MODE_NONE;
}

std::optional<CacheOfSpace> ReadFromPool(const SPACE_INFO &space) {
  char mode[256] = "", uuid[256] = "";
  const std::string name = BaseName(space.path), modeKey = name + kCacheModeKey, uuidKey = name + kCacheUuidKey;
  for (const auto &[key, value] : {std::pair(&modeKey, mode), std::pair(&uuidKey, uuid)}) {
    const SPACE_POOL_META_QUERY query = {key->c_str(), nullptr};
    if (TEBOSpacePoolMetaGet(space.poolPath, &query, value, sizeof mode) < 0)
      return FAILED("Fail to get [%s] from pool meta of [%s]", key->c_str(), space.poolPath), std::nullopt;
  }
  if (!*mode || strcmp(mode, "none") == 0) return CacheOfSpace();
  const int known = CacheModeOf(mode);
  // An unknown text is an error, not a space without a cache: ConfigCheck deletes the
  // configuration of a space that says it has none, but leaves that of an unread one alone.
  if (known == SSD_CACHE_MODE_NONE) return FAIL(kErrMalformed, "unknow cache mode [%s]", mode), std::nullopt;
  return CacheOfSpace{known, uuid};
}

std::optional<CacheOfSpace> ReadFromBlock(const SPACE_INFO &space) {
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || TEBOSpaceBlockGet(&space, block.get()) != 1)
    return FAILED("Can't get teboblock of space [%s]", space.path), std::nullopt;
  // A mode without a UUID counts as a cache only if the mode keeps blocks, since the space may
  // then lack data even though the cache has no name.
  if (block->cacheMode == SSD_CACHE_MODE_NONE || (!*block->cache && !KeepsBlocks(block->cacheMode)))
    return CacheOfSpace();
  return CacheOfSpace{block->cacheMode, block->cache};
}

}  // namespace

// No value means that the answer couldn't be read, a default CacheOfSpace that there is no cache.
// Callers must keep these apart.
std::optional<CacheOfSpace> ReadCacheOf(const SPACE_INFO &space) {
  return IsInPool(space) ? ReadFromPool(space) : ReadFromBlock(space);
}

int TLIBSpaceCacheInfoSet(const SPACE_INFO *space, const FLASHCACHE_CONFIG *config) {
  if (!space || !config) return FAIL(kErrBadParameter, "Bad parameters");
  if (!HasCacheInfo(*space)) return 0;
  if (!IsInPool(*space)) return SetInBlock(*space, config->mode, config->cacheUuid);
  for (const auto &known : kModes) {
    if (config->mode != known.mode) continue;
    // The mode comes last: without it the UUID means nothing.
    return SetInPool(*space, kCacheUuidKey, config->cacheUuid ? config->cacheUuid : "") < 0
               ? -1
               : SetInPool(*space, kCacheModeKey, known.text);
  }
  return FAIL(kErrBadParameter, "Invalid cache mode [%d] of SSD cache [%s]", config->mode,
              config->cacheUuid ? config->cacheUuid : "");
}

int TLIBSpaceCacheInfoDelete(const SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  if (!HasCacheInfo(*space)) return 0;
  if (!IsInPool(*space)) return SetInBlock(*space, SSD_CACHE_MODE_NONE, nullptr);
  // The reverse of setting: the mode goes first, so that a failure between the two leaves a UUID
  // without a mode, not a mode without its UUID.
  for (const char *kind : {kCacheModeKey, kCacheUuidKey}) {
    const std::string key = std::string(BaseName(space->path)) + kind;
    if (TEBOSpacePoolMetaDelete(space->poolPath, key.c_str()) < 0)
      return FAILED_BY("Fail to delete space meta [%s] of [%s].", key.c_str(), space->poolPath);
  }
  return 0;
}
