#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "ssdcache/ssdcache_internal.h"

// Whether the cache of a space lets it be used. What could not be asked must not be taken for a yes: mounted without its
// cache, a file system would mend what it lacks, and be destroyed when the blocks come back.
static int AllowsUse(CacheLibrary &library, const FLASHCACHE_CONFIG &config) {
  if (!KeepsBlocks(config.mode)) return 1;
  if (config.isCacheMissing || config.isSpaceMissing) return 0;
  if (config.mode == SSD_CACHE_MODE_BACK_BYPASS) return 1;
  const FLASHCACHE_QUERY query = OnDevice(config.cacheDevice);
  CacheStats running;
  return CALL(library, StatGet, &query, Out(running)) > 0;
}

int TEBOSpaceCanEnable(const char *reference) {
  if (!reference) return FAIL(kErrBadParameter, "Bad parameters");
  CacheLibrary library;
  const FLASHCACHE_QUERY query = OfReference(reference);
  CacheConfigs configs;
  // A model that makes no such caches may have a volume of another one, but needn't have what tells of them.
  if (CALL(library, ConfigGet, &query, Out(configs)) < 0)
    return LOG(LOG_ERR, "Fail to get SSD cache config"), !TLIBCSupportGet("support_write_cache");
  for (const FLASHCACHE_CONFIG &config : Each(configs))
    if (!AllowsUse(library, config)) return 0;
  return 1;
}
