#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "ssdcache/ssdcache_internal.h"

static constexpr char kLibrary[] = "libteboflashcache.so";

void *CacheLibrary::Find(const char *name, Place caller) {
  void *function = MyDlOpen(&handle_, kLibrary, name);
  if (!function) LogLine(LOG_ERR, caller.file, caller.line, "Failed to dlopen [%s] of [%s]", name, kLibrary);
  return function;
}

void FreeCacheConfigs(FLASHCACHE_CONFIG *list) {
  CacheLibrary library;
  const auto release = reinterpret_cast<decltype(&TEBOFlashCacheConfigFree)>(library.Find("TEBOFlashCacheConfigFree"));
  if (release) release(list);
}

void FreeCacheStats(FLASHCACHE_STAT *list) {
  CacheLibrary library;
  const auto release = reinterpret_cast<decltype(&TEBOFlashCacheStatFree)>(library.Find("TEBOFlashCacheStatFree"));
  if (release) release(&list);
}
