#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "ssdcache/ssdcache_internal.h"

// Whether it is known that an array of SSDs has no blocks of its own that anybody wants. The space that it serves knows that
// best, and when it isn't there, the configuration.
static bool IsSpared(CacheLibrary &library, const SPACE_INFO &cache) {
  SpaceInfo spaces;
  CacheConfigs configs;
  const Heap<char> uuid(TEBOSpaceUUIDGet(&cache));
  if (!uuid || TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI, Out(spaces)) < 0) return false;
  for (const SPACE_INFO &space : Each(spaces)) {
    const Heap<char> served(TEBOSpaceUUIDGet(&space));
    if (!served || strcmp(served.get(), cache.reference) != 0) continue;
    const auto known = ReadCacheOf(space);
    return known && !(KeepsBlocks(known->mode) && (known->uuid.empty() || known->uuid == uuid.get()));
  }
  if (CALL(library, ConfigGet, nullptr, Out(configs)) < 0) return false;
  for (const FLASHCACHE_CONFIG &config : Each(configs))
    if (config.cacheUuid && strcmp(config.cacheUuid, uuid.get()) == 0) return !KeepsBlocks(config.mode);
  return false;
}

int TEBOSpaceSSDCacheDelete(const char *path) {
  SpaceInfo cache;
  const int found = TEBOSpaceInfoGet(path, Out(cache));
  if (found < 1) return found;
  if (cache->referenceType != SPACE_REF_SSD_CACHE) return FAIL(kErrConflict, "%s is no SSD cache", path);
  CacheLibrary library;
  if (!IsSpared(library, *cache) && CALL(library, Destroy, path) < 0)
    return FAILED_BY("[%s] may hold blocks that [%s] lacks.", path, cache->reference);
  return TEBOSpaceDeleteByInfo(cache.get());
}
