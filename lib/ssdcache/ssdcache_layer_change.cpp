#include "common/common.h"

#include "common/spaces/space_block_lock.h"
#include "ssdcache/ssdcache_internal.h"

// The SSDs name the space that they serve. A failure is mended at the next boot, which trusts the space.
static void TellCache(const char *device, const char *spaceUuid) {
  const SSD_CACHE_QUERY query = {nullptr, nullptr, device};
  SpaceInfo cache;
  const Block block(TEBOSpaceBlockAlloc());
  if (!device || TEBOSpaceSSDCacheInfoGet(&query, Out(cache)) < 0)
    return LOG(LOG_ERR, "failed to get SSD Space by space path [%s]", device ? device : "");
  const SpaceBlockLock lock(*cache);
  if (!lock || !block || TEBOSpaceBlockGet(cache.get(), block.get()) != 1)
    return LOG(LOG_ERR, "failed to get SSD teboblock of SSD space path [%s]", device);
  CopyText(block->reference, sizeof block->reference, spaceUuid);
  if (TEBOSpaceBlockSet(cache.get(), block.get()) < 0)
    LOG(LOG_ERR, "failed to set SSD teboblock of SSD space path [%s]", device);
}

int ChangeCacheLayer(VSPACE_CHANGE_CTX *context) {
  if (!context || !context->space || !context->what) return FAIL(kErrBadParameter, "bad parameters");
  const bool isMoved = context->what & VSPACE_CHANGE_REF_PATH, isNew = context->what & VSPACE_CHANGE_RAID_UUID;
  if (!isMoved && !isNew) return 0;
  if (isMoved && !context->reference)
    return FAIL(kErrBadParameter, "bad parameters, please provide szNewReferencePath");
  if (isNew && (!context->oldUuid || !context->newUuid))
    return FAIL(kErrBadParameter, "bad parameters, please provide RAID UUID (old: %s, new: %s)",
                context->oldUuid ? context->oldUuid : "", context->newUuid ? context->newUuid : "");
  CacheLibrary library;
  CacheConfigs config;
  const FLASHCACHE_QUERY old = OfSpace(context->oldUuid);
  const int found = CALL(library, ConfigGet, &old, Out(config));
  if (found < 0) return FAILED("Failed to get cache config");
  if (found == 0) return LOG(LOG_DEBUG, "No SSD cache conf of space [%s] found", context->space->path), 0;
  if (isMoved) SetConfigText(config->reference, context->reference);
  if (isMoved) SetConfigText(config->spaceDevice, context->space->path);  // it follows the name in a pool
  const bool isChanged = isNew && strcmp(context->oldUuid, context->newUuid) != 0;
  if (isNew) TellCache(config->cacheDevice, context->newUuid);
  if (isChanged) SetConfigText(config->spaceUuid, context->newUuid);
  if (CALL(library, ConfigSet, config.get()) < 0)
    return FAILED("Fail to set cache config of [%s]", context->space->path);
  if (isChanged && CALL(library, ConfigDelete, &old) < 0)
    LOG(LOG_ERR, "failed to remove cache config by space UUID [%s]", context->oldUuid);
  return 0;
}
