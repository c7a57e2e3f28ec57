#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "ssdcache/ssdcache_internal.h"

int TEBOSpaceSSDCacheDelete(const char *path) {
  if (!path) return FAIL(kErrBadParameter, "Bad parameters");
  CacheLibrary library;
  const FLASHCACHE_QUERY query = OnDevice(path);
  CacheConfigs configs;
  if (CALL(library, ConfigGet, &query, Out(configs)) < 0) return -1;
  for (const FLASHCACHE_CONFIG &config : Each(configs))
    if (KeepsBlocks(config.mode) && CALL(library, Destroy, path) < 0)
      return FAILED_BY("[%s] may hold blocks that [%s] lacks.", path, config.reference);
  return TEBOSpaceDelete(path);
}
