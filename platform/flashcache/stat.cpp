// What the kernel tells about caches that run.
#include <linux/dm-ioctl.h>
#include <sys/ioctl.h>

#include "base/as_root.h"
#include "base/deadline.h"
#include "flashcache/flashcache_internal.h"

namespace {

struct Answer {
  std::string text;
  int users;  // how often the device is open
};

// As "dmsetup status" prints it, or "dmsetup table": whoever lists volumes asks, and can't start a program each time.
std::optional<Answer> Ask(const std::string &name, uint32_t flags = 0) {
  const AsRoot root;
  struct {
    dm_ioctl header;
    char answer[4096];
  } request = {};
  request.header.version[0] = DM_VERSION_MAJOR;
  request.header.data_size = sizeof request;
  request.header.data_start = sizeof request.header;
  request.header.flags = DM_NOFLUSH_FLAG | flags;
  const Fd control = Open("/dev/mapper/control", O_RDWR);
  if (!control || !CopyText(request.header.name, sizeof request.header.name, name) ||
      ioctl(control.Get(), DM_TABLE_STATUS, &request) != 0 || request.header.target_count != 1)
    return RECORD(TLIBC_ERR_READ);
  const char *answer = reinterpret_cast<const char *>(&request) + request.header.data_start;
  dm_target_spec target;
  memcpy(&target, answer, sizeof target);
  return Answer{Format("0 %llu %s %s", static_cast<unsigned long long>(target.length), target.target_type,
                       answer + sizeof target),
                request.header.open_count};
}

struct FreeStats {
  void operator()(FLASHCACHE_STAT *list) const { TEBOFlashCacheStatFree(&list); }
};
using Stats = std::unique_ptr<FLASHCACHE_STAT, FreeStats>;

// "0 2097152 writecache 0 261123 256003 ...": a failure, all blocks, the free ones.
// "0 2097152 cache 8 38/2048 128 213/16256 ...": the sectors of a block, used and all blocks.
void ReadStatus(std::string_view text, FLASHCACHE_STAT &stat) {
  const std::vector<std::string_view> words = Split(text);
  const auto number = [&words](size_t i) {
    return i < words.size() ? ParseNumber<uint64_t>(words[i].substr(words[i].find('/') + 1)).value_or(0) : 0;
  };
  const bool isBack = words.size() > 2 && words[2] == "writecache";
  stat.mode = isBack ? SSD_CACHE_MODE_BACK : SSD_CACHE_MODE_AROUND;
  // One that can't write down what it holds, "ro" at the end, refuses to write anything.
  const bool isReadOnly = std::find(words.begin(), words.end(), "ro") != words.end();
  stat.hasFailed = isBack ? number(3) != 0 : words.size() < 7 || isReadOnly;
  stat.size = isBack ? number(4) * kBlock : number(5) * 512 * number(6);
  stat.dirty = isBack ? (number(4) - number(5)) * kBlock : 0;
}

Stats ReadStat(const std::string &name) {
  Stats stat(static_cast<FLASHCACHE_STAT *>(calloc(1, sizeof(FLASHCACHE_STAT))));
  if (!stat) return RECORD(TLIBC_ERR_NO_MEMORY);
  stat->layerDevice = strdup(("/dev/mapper/" + name).c_str());
  stat->cacheDevice = strdup(("/dev/" + name.substr(name.find('_') + 1)).c_str());
  const auto status = Ask(RunningCache(name));
  if (!status) return nullptr;
  ReadStatus(status->text, *stat);
  return stat;
}

// The configuration knows caches by more than their devices.
std::optional<bool> IsMeant(const FLASHCACHE_QUERY *query, const std::string &name) {
  const std::string device = "/dev/" + name.substr(name.find('_') + 1);
  FLASHCACHE_CONFIG bare = {};
  bare.cacheDevice = const_cast<char *>(device.c_str());
  if (Matches(query, bare)) return true;
  FLASHCACHE_CONFIG *configs = nullptr, *found;
  if (TEBOFlashCacheConfigGet(query, &configs) < 0) return std::nullopt;
  const FLASHCACHE_QUERY byDevice = {FLASHCACHE_QUERY_CACHE_DEV, device.c_str(), nullptr, nullptr, nullptr};
  const bool isMeant = TEBOFlashCacheConfSearch(&byDevice, configs, &found, 0) == 1;
  TEBOFlashCacheConfigFree(configs);
  return isMeant;
}

// Others may be looking at it for a moment.
int RefuseInUse(const std::string &name) {
  for (Deadline end(5);;) {
    const auto answer = Ask(name);
    if (!answer || answer->users == 0) return answer ? 0 : -1;
    if (!end.Sleep()) return RECORD(TLIBC_ERR_LOCK);
  }
}

// The cache takes new blocks again: it gets its table anew, which it may also while it is used.
int GoOn(const std::string &cache) {
  const auto table = Ask(cache, DM_STATUS_TABLE_FLAG);
  if (!table || Dmsetup("reload", cache.c_str(), "--table", table->text.c_str()) < 0) return -1;
  return Dmsetup("resume", cache.c_str());
}

int WriteBack(const std::string &name, const std::string &cache) {
  // What was written has to reach the cache first.
  if (const Fd written = Open(PathOf(name).c_str(), O_RDONLY); !written || fsync(written.Get()) != 0)
    return RECORD(TLIBC_ERR_WRITE);
  if (RefuseInUse(name) < 0) return -1;
  // The first message keeps new blocks out, the second one waits for the last that is written back.
  if (Dmsetup("message", cache.c_str(), "0", "cleaner") < 0) return -1;
  return Dmsetup("message", cache.c_str(), "0", "flush") == 0 ? 0 : (GoOn(cache), RECORD(TLIBC_ERR_EXEC));
}

}  // namespace

int TEBOFlashCacheStatGet(const FLASHCACHE_QUERY *query, FLASHCACHE_STAT **list) {
  if (!list) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  *list = nullptr;
  Stats found;
  int count = 0;
  for (const std::string &name : RunningDevices()) {
    if (name.find('-') != std::string::npos) continue;  // a part of one
    const auto isMeant = IsMeant(query, name);
    if (!isMeant) return -1;
    if (!*isMeant) continue;
    Stats stat = ReadStat(name);
    if (!stat) return -1;
    stat->next = found.release();
    found = std::move(stat);
    count++;
  }
  *list = found.release();
  return count;
}

void TEBOFlashCacheStatFree(FLASHCACHE_STAT **list) {
  while (list && *list) {
    const Heap<FLASHCACHE_STAT> stat(std::exchange(*list, (*list)->next));
    free(stat->cacheDevice);
    free(stat->layerDevice);
  }
}

int TEBOFlashCacheDoSysctlSet(int setting, int value, const char *cacheDevice, const char *) {
  if (setting != FLASHCACHE_SYSCTL_FAST_REMOVE || !cacheDevice) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::string name = NameOf(LayerOf(cacheDevice).c_str()), cache = RunningCache(name);
  return value ? GoOn(cache) : WriteBack(name, cache);
}

int TEBOFlashCacheCacheSizeGet(const FLASHCACHE_QUERY *query, uint64_t *bytes) {
  FLASHCACHE_STAT *list = nullptr;
  if (!bytes) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  if (TEBOFlashCacheStatGet(query, &list) < 0) return -1;
  *bytes = 0;
  for (const FLASHCACHE_STAT *stat = list; stat; stat = stat->next) *bytes += stat->size;
  TEBOFlashCacheStatFree(&list);
  return 0;
}

int TEBOFlashCacheCountByMemSize(uint64_t memory, uint64_t blockSize, int, uint64_t *bytes) {
  constexpr uint64_t kMemoryOfBlock = 96;  // what a "back" cache keeps in memory for each, which is the most
  if (!bytes || blockSize == 0) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  *bytes = memory / kMemoryOfBlock * blockSize;
  return 0;
}
