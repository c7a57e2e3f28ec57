#include "common/common.h"

#include "ssdcache/ssdcache_internal.h"

namespace {

// The array of the SSDs, by its UUID: its path may have changed.
int FindCache(const FLASHCACHE_CONFIG &config, SpaceInfo &caches, const SPACE_INFO *&cache) {
  if (TEBOSpaceInfoEnum(SPACE_REF_SSD_CACHE, Out(caches)) < 1) return FAIL(kErrQuery, "No SSD Cache found");
  for (const SPACE_INFO &each : Each(caches)) {
    const Heap<char> uuid(TEBOSpaceUUIDGet(&each));
    if (uuid && config.cacheUuid && strcmp(uuid.get(), config.cacheUuid) == 0) return cache = &each, 0;
  }
  return FAIL(kErrQuery, "No SSD Cache space found, UUID: %s", config.cacheUuid ? config.cacheUuid : "");
}

int Save(CacheLibrary &library, const FLASHCACHE_CONFIG &config) {
  return CALL(library, ConfigSet, &config) < 0 ? FAILED("Fail to set cache config of [%s]", config.spaceDevice) : 0;
}

// In KiB; 0, recorded, when there is no room for one.
uint64_t SizeOfNew(const FLASHCACHE_CONFIG &config) {
  uint64_t ssds, space, memory;
  if (TEBOSpaceDevSizeGet(config.cacheDevice, &ssds) < 0 || TEBOSpaceDevSizeGet(config.spaceDevice, &space) < 0)
    return FAILED_BY("Failed to get size of [%s] or [%s]", config.cacheDevice, config.spaceDevice), 0;
  const auto most = ParseNumber<uint64_t>(KeyValue(kDefaults, "max_cache_gb").value_or(""));
  if (most && *most > 0 && *most <= space >> 30) space = *most << 30;
  uint64_t size = space == 0 ? ssds : std::min(ssds, space);
  int isFound = 0;
  if (TLIBSpaceSsdCacheSizeEvaluate(&memory, &isFound) < 0)
    LOG(LOG_ERR, "Fail to evaluate cache size");
  else if (!isFound)
    return FAIL(kErrNoMemory, "Failed to get max cache size"), 0;
  else
    size = std::min(size, memory);
  return size >> 10;
}

// One that passes on what is written has nothing to lose.
int MakeAnew(CacheLibrary &library, const VSPACE_LAYER_CTX &context, FLASHCACHE_CONFIG &config, char *layer) {
  const bool isSized = config.size > 0;
  const uint64_t kibibytes = isSized ? config.size >> 10 : SizeOfNew(config);
  if (!kibibytes) return -1;
  config.size = kibibytes << 10;
  if (CreateCache(library, context.device, config, layer) < 0) return -1;
  return isSized ? 0 : Save(library, config);
}

int LoadKept(CacheLibrary &library, const VSPACE_LAYER_CTX &context, FLASHCACHE_CONFIG &config, char *layer) {
  if (CALL(library, Load, config.cacheDevice, context.device, layer, kLayerSize) < 0)
    return FAILED_BY("Fail to load SSD cache");
  if (config.size > 0) return 0;
  const FLASHCACHE_QUERY query = OnDevice(config.cacheDevice);
  if (CALL(library, CacheSizeGet, &query, &config.size) < 0)
    LOG(LOG_ERR, "Fail to get size of SSD cache [%s]", config.cacheDevice);
  return Save(library, config);
}

int Load(const VSPACE_LAYER_CTX &context, FLASHCACHE_CONFIG &config, const SPACE_INFO &cache, char *layer) {
  RaidInfo raid;
  if (RAIDInfoGet(cache.path, Out(raid)) < 1) return FAIL(kErrQuery, "RAID info of [%s] not found", cache.path);
  const auto disks = CacheDisks(*raid);
  if (!disks) return -1;
  SetConfigText(config.disks, disks->c_str());
  SetConfigText(config.cacheDevice, cache.path);
  const bool isBypassed = config.mode == SSD_CACHE_MODE_BACK_BYPASS, isCrashed = raid->status & RAID_CRASHED;
  config.isLoadable = !isCrashed && !isBypassed && !config.isSpaceMissing;
  CacheLibrary library;
  if (Save(library, config) < 0) return -1;
  if (!config.isLoadable)
    return FAIL(kErrStep, "SSD cache crashed (RAID status [%s], cache mode [%s]), skip loading",
                isCrashed ? "crashed" : "other", isBypassed ? "bypass" : "other");
  return KeepsBlocks(config.mode) ? LoadKept(library, context, config, layer)
                                  : MakeAnew(library, context, config, layer);
}

}  // namespace

int CreateCache(CacheLibrary &library, const char *device, const FLASHCACHE_CONFIG &config, char *layer) {
  FLASHCACHE_CREATE_REQ request = {};
  request.cacheDevice = config.cacheDevice;
  request.spaceDevice = device;
  request.kibibytes = config.size >> 10;
  request.mode = config.mode;
  std::copy(std::begin(config.parameters), std::end(config.parameters), request.parameters);
  request.parameter = config.parameter;
  return CALL(library, Create, &request, layer, kLayerSize) < 0 ? FAILED_BY("Failed to create cache on [%s]", device)
                                                                : 0;
}

int LoadCacheLayer(VSPACE_LAYER_CTX *context, char *layer) {
  if (!context || !context->device || !context->config || !layer) return FAIL(kErrBadParameter, "bad parameters");
  FLASHCACHE_CONFIG &config = *static_cast<FLASHCACHE_CONFIG *>(context->config);
  SpaceInfo caches;
  const SPACE_INFO *cache = nullptr;
  const bool isPresent = FindCache(config, caches, cache) == 0;
  if (isPresent && Load(*context, config, *cache, layer) == 0) return 0;
  const bool isBypassed = isPresent && config.mode == SSD_CACHE_MODE_BACK_BYPASS;
  return KeepsBlocks(config.mode) && !isBypassed ? VSPACE_KEEP_OFF : -1;
}
