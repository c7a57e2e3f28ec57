// The layer that an SSD cache is over its space; loading, deleting and changing it have files of their own.
#include "common/common.h"

#include "ssdcache/ssdcache_internal.h"

// What only another cache has would be forgotten, and the space be used without it.
static int RefuseSecond(const SPACE_INFO &space, const FLASHCACHE_CONFIG &config) {
  const auto known = ReadCacheOf(space);
  if (!known) return -1;
  const bool isOther = !config.cacheUuid || known->uuid != config.cacheUuid;
  if (!isOther || !KeepsBlocks(known->mode)) return 0;
  return FAIL(kErrNotReady, "[%s] lacks what is on its SSD cache [%s]", space.path, known->uuid.c_str());
}

// A cache must be known to its space before it takes the first block: at the next boot the space says what belongs to it.
// So the configuration, by which it is loaded, comes after that, and goes before it.
int CreateCacheLayer(VSPACE_LAYER_CTX *context, char *layer) {
  if (!context || !context->space || !context->device || !layer) return RECORD(kErrBadParameter);
  const auto *config = static_cast<const FLASHCACHE_CONFIG *>(context->config);
  if (!config) return FAIL(kErrKeyAbsent, "No configuration specified [%s]", context->space->path);
  if (RefuseSecond(*context->space, *config) < 0) return -1;
  CacheLibrary library;
  if (CreateCache(library, context->device, *config, layer) < 0) return -1;
  if (TLIBSpaceCacheInfoSet(context->space, config) == 0 && CALL(library, ConfigSet, config) == 0) return 0;
  FAILED("Fail to set cache config of [%s]", context->space->path);
  const KeepRecord keep;
  const FLASHCACHE_QUERY ofSpace = OfSpace(config->spaceUuid);
  if (CALL(library, Unload, layer) < 0 || CALL(library, ConfigDelete, &ofSpace) < 0 ||
      TLIBSpaceCacheInfoDelete(context->space) < 0)
    LOG(LOG_ERR, "[%s] still has a part of its cache", context->space->path);
  return *layer = '\0', -1;
}

int UnloadCacheLayer(VSPACE_UNLOAD_CTX *context) {
  if (!context || !context->layer) return FAIL(kErrBadParameter, "bad parameters");
  CacheLibrary library;
  return CALL(library, Unload, context->layer) < 0 ? FAILED_BY("failed to unload flashcache %s", context->layer) : 0;
}

int IsCacheLayerAlive(VSPACE_ALIVE_CTX *context, int *alive) {
  if (!context || !context->layer || !alive) return FAIL(kErrBadParameter, "bad parameters");
  CacheLibrary library;
  CacheStats running;
  const FLASHCACHE_QUERY query = OfLayer(context->layer);
  const int found = CALL(library, StatGet, &query, Out(running));
  if (found < 1) return FAIL(kErrQuery, "no flashcache found for [%s], ret=%d", context->layer, found);
  // The kernel notices dead SSDs only when it needs them.
  RaidInfo raid;
  if (RAIDInfoGet(running->cacheDevice, Out(raid)) < 0) return -1;
  return *alive = !running->hasFailed && !(raid && raid->status == RAID_CRASHED), 0;
}

int InitCacheLayer(int) { return 0; }

int IsCacheLayerNeeded(VSPACE_NEED_CTX *context) {
  if (!context) return LOG(LOG_ERR, "bad parameters"), 0;
  if (context->referenceType != SPACE_REF_VOLUME && context->referenceType != SPACE_REF_ISCSI) return 0;
  const bool isForNewLayer = context->action == VSPACE_ACT_CREATE || context->action == VSPACE_ACT_LOAD ||
                             context->action == VSPACE_ACT_RELOAD;
  return context->force || !isForNewLayer || context->config;
}

int IsCacheLayerSupported() { return TLIBCSupportGet("support_ssd_cache"); }

void *GetCacheLayerConfigs() {
  CacheLibrary library;
  FLASHCACHE_CONFIG *configs = nullptr;
  if (CALL(library, ConfigGet, nullptr, &configs) < 0) LOG(LOG_ERR, "Failed to get cache config");
  return configs;
}

int FindCacheLayerConfig(VSPACE_SEARCH_CTX *context, void **config) {
  if (!context || !context->space || !config) return LOG(LOG_ERR, "bad parameters"), 0;
  const Heap<char> uuid(TEBOSpaceUUIDGet(context->space));
  const FLASHCACHE_QUERY query = OfSpace(uuid.get());
  FLASHCACHE_CONFIG *found = nullptr;
  CacheLibrary library;
  if (!context->configs || !uuid ||
      CALL(library, ConfSearch, &query, static_cast<FLASHCACHE_CONFIG *>(context->configs), &found, 2) != 1)
    return 0;
  return *config = found, 1;
}

void FreeCacheLayerConfigs(void *configs) { FreeCacheConfigs(static_cast<FLASHCACHE_CONFIG *>(configs)); }

int CheckCacheLayerConfigs() { return 1; }

int DeleteCacheLayerConfig(VSPACE_CONFDEL_CTX *context) {
  if (!context || !context->uuid) return FAIL(kErrBadParameter, "Bad parameters");
  CacheLibrary library;
  const FLASHCACHE_QUERY query = OfSpace(context->uuid);
  CacheConfigs config;
  if (CALL(library, ConfigGet, &query, Out(config)) < 0 ||
      (config && config->cacheUuid && GiveUp(library, config->cacheUuid) < 0) ||
      CALL(library, ConfigDelete, &query) < 0)
    return FAILED("Fail to delete SSD cache config");
  return 0;
}
