#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "ssdcache/ssdcache_internal.h"

int TEBOSpaceSSDCacheInfoGet(const SSD_CACHE_QUERY *query, SPACE_INFO **space) {
  if (!query || !space || (!query->reference && !query->path && !query->cacheDevice))
    return FAIL(kErrBadParameter, "bad parameters");
  const char *device = query->cacheDevice;
  CacheLibrary library;
  CacheStats running;
  if (query->reference || query->path) {
    char layer[128];
    const VSPACE_PATH_KEY key = {query->reference, query->path};
    const char *name = query->path ? query->path : query->reference;
    if (TEBOVSpaceLayerPathGet(VSPACE_FCACHE, &key, layer, sizeof layer) < 0)
      return FAILED_BY("failed to get layer path of [%s]", name);
    const FLASHCACHE_QUERY ofLayer = OfLayer(layer);
    if (CALL(library, StatGet, &ofLayer, Out(running)) < 1)
      return FAIL(kErrQuery, "failed to get status of flashcache [%s]", layer);
    device = running->cacheDevice;
  }
  SPACE_FILTER filter = {};
  filter.path = device;
  const int found = TEBOSpaceInfoFilter(&filter, space);
  return found > 0 ? 0 : FAIL(kErrQuery, "failed to get SSD space [%s] of flashcache, ret=%d", device, found);
}
