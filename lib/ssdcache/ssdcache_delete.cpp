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

// The volume or LUN that an array of SSDs serves; nothing when it isn't there.
static const SPACE_INFO *FindServed(const SpaceInfo &spaces, const SPACE_INFO &cache) {
  for (const SPACE_INFO &space : Each(spaces)) {
    const Heap<char> uuid(TEBOSpaceUUIDGet(&space));
    if (uuid && strcmp(uuid.get(), cache.reference) == 0) return &space;
  }
  return nullptr;
}

// Whether the configuration knows that an array of SSDs has no blocks of its own that anybody wants.
static bool IsSpared(CacheLibrary &library, const char *uuid) {
  CacheConfigs configs;
  if (IsGivenUp(library, uuid) == 1) return true;
  if (CALL(library, ConfigGet, nullptr, Out(configs)) < 0) return false;
  for (const FLASHCACHE_CONFIG &config : Each(configs))
    if (config.cacheUuid && strcmp(config.cacheUuid, uuid) == 0) return config.mode == SSD_CACHE_MODE_AROUND;
  return false;
}

// A space that is whole without its cache would wait for that, were it not told before the SSDs are deleted.
static int ForgetCache(CacheLibrary &library, const SPACE_INFO &served, const SPACE_INFO &cache) {
  const FLASHCACHE_QUERY ofSpace = OfSpace(cache.reference);
  return CALL(library, ConfigDelete, &ofSpace) < 0 ? -1 : TLIBSpaceCacheInfoDelete(&served);
}

// A space that is away would wait for the SSDs when it returns. One of these that is away, too, may have newer blocks for it.
static int NoteDeletion(CacheLibrary &library, const SPACE_INFO &cache, char *uuid) {
  RaidInfo raid;
  if (!*cache.reference || RAIDInfoGet(cache.path, Out(raid)) != 1 ||
      RAIDDiskCount(raid->disks, RAID_DISK_IN_SYNC) != raid->raidDisks)
    return 0;
  const FLASHCACHE_QUERY ofSpace = OfSpace(cache.reference);
  CacheConfigs known;
  if (CALL(library, ConfigGet, &ofSpace, Out(known)) < 0) return -1;
  if (known && (!known->cacheUuid || strcmp(known->cacheUuid, uuid) != 0)) return 0;  // it has another cache
  FLASHCACHE_CONFIG note = {};
  note.spaceUuid = const_cast<char *>(cache.reference);
  note.cacheUuid = uuid;
  note.mode = SSD_CACHE_MODE_NONE;
  note.id = const_cast<char *>(kDeletedId);
  return CALL(library, ConfigSet, &note);
}

int TEBOSpaceSSDCacheDelete(const char *path) {
  SpaceInfo cache, spaces;
  const int found = TEBOSpaceInfoGet(path, Out(cache));
  if (found < 1) return found;
  if (cache->referenceType != SPACE_REF_SSD_CACHE) return FAIL(kErrConflict, "%s is no SSD cache", path);
  const Heap<char> uuid(TEBOSpaceUUIDGet(cache.get()));
  if (!uuid || TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI, Out(spaces)) < 0) return -1;
  // The space knows best whether it needs what is on the SSDs, and when it isn't there, the configuration.
  const SPACE_INFO *served = FindServed(spaces, *cache);
  const auto known = served ? ReadCacheOf(*served) : std::optional(CacheOfSpace());
  if (!known) return -1;
  CacheLibrary library;
  const bool isServing = KeepsBlocks(known->mode) && (known->uuid.empty() || known->uuid == uuid.get());
  const bool mayBeNeeded = served ? isServing : !IsSpared(library, uuid.get());
  if (mayBeNeeded && CALL(library, Destroy, path) < 0)
    return FAILED_BY("[%s] may hold blocks that [%s] lacks.", path, cache->reference);
  if (isServing && ForgetCache(library, *served, *cache) < 0) return -1;
  if (!served && mayBeNeeded && NoteDeletion(library, *cache, uuid.get()) < 0) return -1;
  if (TEBOSpaceDeleteByInfo(cache.get()) < 0) return -1;
  if (ForgetGivenUp(library, uuid.get()) < 0) LOG(LOG_ERR, "[%s] is still noted as given up", uuid.get());
  return 0;
}
