#include "common/common.h"

#include "ssdcache/ssdcache_internal.h"

// All blocks that only the SSDs have are written back before anything goes. While that lasts the cache takes no new ones, and
// somebody may begin to use it: then it goes on as before.
static int TakeOut(CacheLibrary &library, const char *layer, const FLASHCACHE_STAT &cache, const char *device) {
  const auto setFastRemove = [&](int value) {
    return CALL(library, DoSysctlSet, int{FLASHCACHE_SYSCTL_FAST_REMOVE}, value, cache.cacheDevice, device);
  };
  const FLASHCACHE_QUERY query = OfLayer(layer);
  const bool keepsBlocks = cache.mode == SSD_CACHE_MODE_BACK;
  if (keepsBlocks && setFastRemove(0) < 0) return FAILED_BY("failed to set fast_remove to 0 of cache [%s].", layer);
  CacheStats after;
  if (keepsBlocks && (CALL(library, StatGet, &query, Out(after)) < 1 || after->dirty || after->hasFailed))
    FAIL(kErrStep, "cache [%s] could not be written back", layer);
  else if (CALL(library, Unload, layer) < 0)
    FAILED_BY("failed to unload cache [%s].", layer);
  else
    return 0;
  const KeepRecord keep;
  if (keepsBlocks) setFastRemove(1);
  return -1;
}

int DeleteCacheLayer(VSPACE_DELETE_CTX *context) {
  if (!context || !context->layer || !context->space || !context->device)
    return FAIL(kErrBadParameter, "bad parameters");
  const char *layer = context->layer;
  CacheLibrary library;
  const FLASHCACHE_QUERY query = OfLayer(layer), ofSpace = OfReference(context->space->reference);
  CacheStats cache;
  const int found = CALL(library, StatGet, &query, Out(cache));
  if (found < 1) return FAIL(kErrQuery, "failed to get statistic of flashcache [%s], ret=%d", layer, found);
  if (TakeOut(library, layer, *cache, context->device) < 0) return -1;
  // From here on the space is whole without its cache. Nobody may load it again, and the space must know that it has none
  // before the SSDs are emptied.
  if (CALL(library, ConfigDelete, &ofSpace) < 0)
    return FAILED("failed to remove cache config of %s", context->space->reference);
  if (TLIBSpaceCacheInfoDelete(context->space) < 0) return -1;
  if (cache->mode == SSD_CACHE_MODE_BACK && CALL(library, Destroy, cache->cacheDevice) < 0)
    return FAILED_BY("failed to destory cache [%s].", layer);
  if (TEBOSpaceSSDCacheDelete(cache->cacheDevice) == 0) return 0;
  if (RAIDIsDetected(cache->cacheDevice) != 0) return FAILED_BY("Fail to delete SSD cache space.");
  return TEBOSpaceMapFileDump() < 0 ? -1 : 0;  // the array of dead SSDs has ended with its last user
}
