#pragma once

#include <teboflashcache.h>
#include <tebosdk/disk.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/steps/vspace.h>
#include <tebosdk/vspace.h>

#include <optional>
#include <string>

#include "common/failure.h"
#include "common/spaces/flash_cache_layer.h"
#include "common/spaces/space_records.h"

// The library that runs the caches, open for one operation: CALL(library, ConfigGet, nullptr, Out(configs)) gives what the
// function gives, or -1, logged and recorded, when there is no such library or function.
class CacheLibrary {
 public:
  CacheLibrary() = default;
  ~CacheLibrary() { MyDlClose(handle_); }
  CacheLibrary(const CacheLibrary &) = delete;
  CacheLibrary &operator=(const CacheLibrary &) = delete;

  template <class Function, class... Arguments>
  int Call(const char *name, Place caller, Arguments... arguments) {
    Function *function = reinterpret_cast<Function *>(Find(name, caller));
    return function ? function(arguments...) : -1;
  }
  void *Find(const char *name, Place caller = Here());

 private:
  void *handle_ = nullptr;
};
#define CALL(library, name, ...) \
  (library).Call<decltype(TEBOFlashCache##name)>("TEBOFlashCache" #name, Here(), __VA_ARGS__)

void FreeCacheConfigs(FLASHCACHE_CONFIG *list);
void FreeCacheStats(FLASHCACHE_STAT *list);
using CacheConfigs = Owned<FLASHCACHE_CONFIG, FreeCacheConfigs>;
using CacheStats = Owned<FLASHCACHE_STAT, FreeCacheStats>;

inline FLASHCACHE_QUERY OfSpace(const char *uuid) {
  return {FLASHCACHE_QUERY_SPACE_UUID, nullptr, nullptr, uuid, nullptr};
}
inline FLASHCACHE_QUERY OfReference(const char *reference) {
  return {FLASHCACHE_QUERY_REFERENCE, nullptr, nullptr, nullptr, reference};
}
inline FLASHCACHE_QUERY OnDevice(const char *cacheDevice) {
  return {FLASHCACHE_QUERY_CACHE_DEV, cacheDevice, nullptr, nullptr, nullptr};
}
inline FLASHCACHE_QUERY OfLayer(const char *layer) {
  return {FLASHCACHE_QUERY_LAYER_DEV, nullptr, nullptr, layer, nullptr};
}

inline constexpr int kBays = DISK_CONTAINER_INTERNAL | DISK_CONTAINER_EUNIT | DISK_CONTAINER_CACHE;  // for SSDs

int RefuseCacheDisks(PTLIBSZLIST disks);  // 0 when nothing is lost with what they hold

// Whether written blocks may be on the SSDs alone, whatever has become of the cache.
inline bool KeepsBlocks(int mode) {
  return mode == SSD_CACHE_MODE_BACK || mode == SSD_CACHE_MODE_BACK_BYPASS || mode == SSD_CACHE_MODE_BACK_CRASH;
}

// The text of a configuration takes another one's place.
inline void SetConfigText(char *&field, const char *text) {
  free(field);
  field = text ? strdup(text) : nullptr;
}

// Where the members of a cache's array are, "0-5,0-6": container and slot; nothing, recorded, when one can't be told.
std::optional<std::string> CacheDisks(const RAID_INFO &raid);

// An array of SSDs whose space was deleted while they were away, or not in use: what only they have is nobody's. The
// configuration notes it in a record of the array's own UUID, which is no space's. 1 or 0, or -1.
int IsGivenUp(CacheLibrary &library, const char *cacheUuid);
int GiveUp(CacheLibrary &library, const char *cacheUuid);
int ForgetGivenUp(CacheLibrary &library, const char *cacheUuid);  // it is gone, or wanted again

// The id in the record of a space whose cache, clean, was deleted while it was away: it is to forget that cache.
inline constexpr char kDeletedId[] = "deleted";

// What a space says of its cache; nothing, recorded, when that can't be read.
struct CacheOfSpace {
  int mode = SSD_CACHE_MODE_NONE;
  std::string uuid;  // of the SSDs' array
};
std::optional<CacheOfSpace> ReadCacheOf(const SPACE_INFO &space);

inline constexpr int kLayerSize = 128;  // of a buffer for a device
int CreateCache(CacheLibrary &library, const char *device, const FLASHCACHE_CONFIG &config, char *layer);
