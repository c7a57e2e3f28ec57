#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "ssdcache/ssdcache_internal.h"

int IsGivenUp(CacheLibrary &library, const char *cacheUuid) {
  const FLASHCACHE_QUERY query = OfSpace(cacheUuid);
  CacheConfigs note;
  return CALL(library, ConfigGet, &query, Out(note));
}

int GiveUp(CacheLibrary &library, const char *cacheUuid) {
  FLASHCACHE_CONFIG note = {};
  note.spaceUuid = note.cacheUuid = const_cast<char *>(cacheUuid);
  note.mode = SSD_CACHE_MODE_NONE;
  return CALL(library, ConfigSet, &note);
}

int ForgetGivenUp(CacheLibrary &library, const char *cacheUuid) {
  const FLASHCACHE_QUERY query = OfSpace(cacheUuid);
  return CALL(library, ConfigDelete, &query);
}

// Whether it is known that an array of SSDs has no blocks of its own that anybody wants. The space that it serves knows that
// best, and when it isn't there, the configuration.
static bool IsSpared(CacheLibrary &library, const SPACE_INFO &cache, const char *uuid) {
  SpaceInfo spaces;
  CacheConfigs configs;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI, Out(spaces)) < 0) return false;
  for (const SPACE_INFO &space : Each(spaces)) {
    const Heap<char> served(TEBOSpaceUUIDGet(&space));
    if (!served || strcmp(served.get(), cache.reference) != 0) continue;
    const auto known = ReadCacheOf(space);
    return known && !(KeepsBlocks(known->mode) && (known->uuid.empty() || known->uuid == uuid));
  }
  if (IsGivenUp(library, uuid) == 1) return true;
  if (CALL(library, ConfigGet, nullptr, Out(configs)) < 0) return false;
  for (const FLASHCACHE_CONFIG &config : Each(configs))
    if (config.cacheUuid && strcmp(config.cacheUuid, uuid) == 0) return !KeepsBlocks(config.mode);
  return false;
}

int TEBOSpaceSSDCacheDelete(const char *path) {
  SpaceInfo cache;
  const int found = TEBOSpaceInfoGet(path, Out(cache));
  if (found < 1) return found;
  if (cache->referenceType != SPACE_REF_SSD_CACHE) return FAIL(kErrConflict, "%s is no SSD cache", path);
  CacheLibrary library;
  const Heap<char> uuid(TEBOSpaceUUIDGet(cache.get()));
  if (!(uuid && IsSpared(library, *cache, uuid.get())) && CALL(library, Destroy, path) < 0)
    return FAILED_BY("[%s] may hold blocks that [%s] lacks.", path, cache->reference);
  if (TEBOSpaceDeleteByInfo(cache.get()) < 0) return -1;
  if (uuid && ForgetGivenUp(library, uuid.get()) < 0) LOG(LOG_ERR, "[%s] is still noted as given up", uuid.get());
  return 0;
}
