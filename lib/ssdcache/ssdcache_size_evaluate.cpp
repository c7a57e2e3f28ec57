#include "common/common.h"

#include <tebosdk/ssdcache.h>
#include <tebosdk/system.h>

#include "common/plain_locale.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

constexpr int64_t kMebibyte = 1 << 20, kGibibyte = 1 << 30;

int64_t Mebibytes(int64_t bytes) { return bytes / kMebibyte; }

// What the model's defaults give in MiB, in bytes; 0, recorded, when that is missing.
int64_t ModelMemory(const char *key) {
  const auto value = KeyValue(kDefaults, key);
  if (!value) return FAIL(kErrKeyAbsent, "Fail to get [%s] from [%s]", key, kDefaults), 0;
  const int64_t mebibytes = ParseNumber<int64_t>(*value).value_or(0);
  return mebibytes > 0 && mebibytes < INT32_MAX ? mebibytes * kMebibyte : (RECORD(kErrMalformed), 0);
}

int64_t Setting(const char *key, int64_t mebibytes) {
  const int64_t value = ParseNumber<int64_t>(KeyValue(kSettings, key).value_or("")).value_or(0);
  return (value > 0 && value < INT32_MAX ? value : mebibytes) * kMebibyte;
}

double DefaultShare() {
  const PlainLocale plain;
  const double share = strtod(KeyValue(kSettings, "ssd_cache_default_mem_percent").value_or("").c_str(), nullptr);
  return share > 0 ? share : 0.25;
}

int64_t UpToGibibyte(int64_t bytes) { return (bytes / kGibibyte + 1) * kGibibyte; }

// How much memory may go into a new cache; nothing, recorded, when that can't be told.
std::optional<int64_t> MemoryToSpend(CacheLibrary &library, bool isMax) {
  int64_t standard = ModelMemory("mem_default_mb");
  TEBO_MEM_INFO memory;
  if (!standard) return std::nullopt;
  if (TEBOSysMemInfoGet(&memory) < 0) return FAILED("Fail to get system momory info"), std::nullopt;
  const int64_t total = int64_t{1024} * memory.total, most = isMax ? ModelMemory("mem_max_mb") : 0;
  if (isMax && !most) return std::nullopt;
  // The kernel keeps some for itself.
  int64_t added = total < standard ? 0 : UpToGibibyte(total - standard);
  if (total - standard < -kGibibyte / 2) {
    LOG(LOG_DEBUG, "Get less memory than default detected=%lld default=%lld", static_cast<long long>(total),
        static_cast<long long>(standard));
    standard = UpToGibibyte(total);
  }
  uint64_t caches;
  if (CALL(library, CacheSizeGet, nullptr, &caches) < 0) return FAILED("Fail to get total cache size"), std::nullopt;
  const int64_t used = static_cast<int64_t>(caches >> 8), expandable = isMax ? most - standard - added : 0;
  if (expandable < 0)
    return FAIL(kErrTooSmall, "Expandable Memory %lld is less than zero", static_cast<long long>(expandable)),
           std::nullopt;
  const double share = DefaultShare();
  const int64_t remaining = static_cast<int64_t>(static_cast<double>(standard) * share + static_cast<double>(added) -
                                                 static_cast<double>(used));
  LOG(LOG_DEBUG, "Remaining memory=%lldMB default=%lldMB (percent=%f) expanded=%lldMB used for caches=%lldMB",
      static_cast<long long>(Mebibytes(remaining)), static_cast<long long>(Mebibytes(standard)), share,
      static_cast<long long>(Mebibytes(added)), static_cast<long long>(Mebibytes(used)));
  if (remaining < 0) return LOG(LOG_ERR, "Remaining memory is less than zero"), 0;
  const int64_t usable =
      int64_t{1024} * (memory.free + memory.buffers + memory.cached) - Setting("ssd_cache_free_reserved_mb", 200);
  return std::max<int64_t>(std::min(remaining, usable), 0) + expandable;
}

}  // namespace

int TLIBSpaceSsdCacheSizeEvaluateCommon(uint64_t *bytes, int *found, int isMax) {
  const AsRoot root;
  if (!bytes || !found) return RECORD(kErrBadParameter);
  CacheLibrary library;
  const auto memory = MemoryToSpend(library, isMax);
  uint64_t size = 0;
  if (!memory) return -1;
  if (*memory > 0 && CALL(library, CountByMemSize, static_cast<uint64_t>(*memory), uint64_t{4096}, 0, &size) < 0)
    return FAILED("TEBOFlashCacheCountByMemSize fail");
  const uint64_t least = static_cast<uint64_t>(Setting("ssd_cache_min_cache_size_mb", 10240));
  if (size < least) LOG(LOG_ERR, "Less than mininum cache size");
  *found = size >= least;
  *bytes = *found ? size : 0;
  return 0;
}

int TLIBSpaceSsdCacheSizeEvaluate(uint64_t *bytes, int *found) {
  return TLIBSpaceSsdCacheSizeEvaluateCommon(bytes, found, 0);
}

int TLIBSpaceSsdCacheMaxSizeGet(uint64_t *bytes, int *found) {
  return TLIBSpaceSsdCacheSizeEvaluateCommon(bytes, found, 1);
}
