// The configuration file: a section for each cached space, named by its UUID.
#include "base/change.h"
#include "flashcache/flashcache_internal.h"

namespace {

constexpr char kConfig[] = "/usr/tebo/etc/flashcache.conf",
               kFormat[] = "\t%s=\"%s\"\n";  // names of LUNs may begin or end with blanks or quotes

using Config = FLASHCACHE_CONFIG;

// Reading, writing and freeing all go through this table, so a new text field needs a row here and
// nothing else in them. The space's UUID has no row: it is the section's name, and is handled
// apart.
constexpr struct {
  const char *key;
  char *Config::*text;
} kTexts[] = {{"cache_uuid", &Config::cacheUuid},
              {"cache_device", &Config::cacheDevice},
              {"space_device", &Config::spaceDevice},
              {"reference", &Config::reference},
              {"id", &Config::id},
              {"disks", &Config::disks}};
constexpr struct {
  const char *key;
  int Config::*number;
} kNumbers[] = {{"mode", &Config::mode},
                {"cache_missing", &Config::isCacheMissing},
                {"space_missing", &Config::isSpaceMissing},
                {"loadable", &Config::isLoadable},
                {"parameter", &Config::parameter}};

// Owns the table for one read or write. The pointer is open to change because the calls that fill
// the table take its address.
struct Pairs {
  PTLIBSZHASH get = TLIBCSzHashAlloc(0);
  ~Pairs() { TLIBCSzHashFree(get); }
};

struct Names {
  PTLIBSZLIST get = TLIBCSzListAlloc(0);
  ~Names() { TLIBCSzListFree(get); }
};

struct FreeConfigs {
  void operator()(Config *list) const { TEBOFlashCacheConfigFree(list); }
};
using Configs = std::unique_ptr<Config, FreeConfigs>;

// A key that is absent or doesn't parse reads as 0, so a section that lacks some keys still gives
// a record.
template <class Number = int>
Number NumberOf(const Pairs &pairs, const std::string &key) {
  const char *value = TLIBCSzHashGetValue(pairs.get, key.c_str());
  return value ? ParseNumber<Number>(value).value_or(0) : 0;
}

// Keys count from 1: parameters[0] is stored as "parameter1".
std::string ParameterKey(size_t index) { return Format("parameter%zu", index + 1); }

// 1 with the record; 0 when there is none by now; -1.
int ReadConfig(const char *spaceUuid, Configs &config) {
  Pairs pairs;
  const int count = TLIBCFileGetSection(kConfig, spaceUuid, &pairs.get);
  if (count < 1) return count;
  // Zeroed memory leaves absent texts and the link to the next record null, which matching and
  // freeing rely on.
  config.reset(static_cast<Config *>(calloc(1, sizeof(Config))));
  if (!config) return RECORD(TLIBC_ERR_NO_MEMORY);
  config->spaceUuid = strdup(spaceUuid);
  for (const auto &[key, text] : kTexts)
    if (const char *value = TLIBCSzHashGetValue(pairs.get, key)) config.get()->*text = strdup(value);
  for (const auto &[key, number] : kNumbers) config.get()->*number = NumberOf(pairs, key);
  for (size_t i = 0; i < std::size(config->parameters); i++) config->parameters[i] = NumberOf(pairs, ParameterKey(i));
  config->size = NumberOf<uint64_t>(pairs, "size");
  return 1;
}

}  // namespace

// No query matches every record, an unknown kind matches none. A text that is null on either side
// doesn't match, not even another null.
bool Matches(const FLASHCACHE_QUERY *query, const FLASHCACHE_CONFIG &config) {
  const auto equals = [](const char *wanted, const char *text) { return wanted && text && strcmp(wanted, text) == 0; };
  if (!query) return true;
  switch (query->kind) {
    case FLASHCACHE_QUERY_SPACE_UUID:
      return equals(query->spaceOrLayer, config.spaceUuid);
    case FLASHCACHE_QUERY_CACHE_DEV:
      return equals(query->cacheDevice, config.cacheDevice);
    case FLASHCACHE_QUERY_REFERENCE:
      return equals(query->reference, config.reference);
    case FLASHCACHE_QUERY_LAYER_DEV:
      // The layer isn't stored in the record; its path is derived from the cache device each time.
      return config.cacheDevice && equals(query->spaceOrLayer, LayerOf(config.cacheDevice).c_str());
    default:
      return false;
  }
}

// Gives the number of matching records and a list that the caller frees with
// TEBOFlashCacheConfigFree. On failure the list is null, and what was read so far is freed.
int TEBOFlashCacheConfigGet(const FLASHCACHE_QUERY *query, FLASHCACHE_CONFIG **list) {
  if (!list) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  *list = nullptr;
  // No file yet means no caches, which is an empty result. Other errors go on to the read below,
  // which reports them.
  if (access(kConfig, F_OK) != 0 && errno == ENOENT) return 0;
  Names uuids;
  if (TLIBCFileEnumSection(kConfig, &uuids.get) < 0) return -1;
  Configs found;
  int count = 0;
  // Records are put in front of the list, so walking the names backwards leaves them in the order
  // of the names.
  for (int i = uuids.get->count - 1; i >= 0; i--) {
    Configs config;
    if (ReadConfig(uuids.get->items[i], config) < 0) return -1;
    // The section may have gone since the names were read; that is no failure.
    if (!config || !Matches(query, *config)) continue;
    // The chain is handed to the new record before that record becomes the head. Assigning first
    // would free the chain.
    config->next = found.release();
    found = std::move(config);
    count++;
  }
  *list = found.release();
  return count;
}

int TEBOFlashCacheConfigSet(const FLASHCACHE_CONFIG *config) {
  if (!config || !config->spaceUuid || !*config->spaceUuid) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  Pairs pairs;
  const auto set = [&pairs](const std::string &key, const std::string &value) {
    return TLIBCSzHashSetValue(&pairs.get, key.c_str(), value.c_str()) >= 0;
  };
  bool isSet = set("size", std::to_string(config->size));
  // Null texts are left out, while numbers are written even when they are 0.
  for (const auto &[key, text] : kTexts)
    if (config->*text) isSet = isSet && set(key, config->*text);
  for (const auto &[key, number] : kNumbers) isSet = isSet && set(key, std::to_string(config->*number));
  for (size_t i = 0; i < std::size(config->parameters); i++)
    isSet = isSet && set(ParameterKey(i), std::to_string(config->parameters[i]));
  // Nothing has been written so far, so a pair that could not be stored leaves the file as it was.
  if (!isSet) return RECORD(TLIBC_ERR_NO_MEMORY);
  const bool exists = access(kConfig, F_OK) == 0;
  // 0 stands for a section that wasn't there to replace, and the code goes on to add it. A missing
  // file takes the same way.
  const int replaced = exists ? TLIBCFileSetSection(kConfig, config->spaceUuid, nullptr, pairs.get, kFormat) : 0;
  // A count of replaced sections becomes 0 for success, a negative result stays: 1 gives 0, -1
  // gives -1.
  if (replaced != 0) return std::min(replaced, 0);
  return TLIBCFileAddSection(kConfig, config->spaceUuid, pairs.get, kFormat) == 1 ? 0 : -1;
}

// A null query deletes all sections. The matches are collected before the first removal, so the
// file doesn't change while it is being listed. A failure partway leaves the earlier ones removed.
int TEBOFlashCacheConfigDelete(const FLASHCACHE_QUERY *query) {
  Config *list = nullptr;
  if (TEBOFlashCacheConfigGet(query, &list) < 0) return -1;
  const Configs configs(list);
  for (const Config *config = list; config; config = config->next)
    if (TLIBCFileRemoveSection(kConfig, config->spaceUuid) < 0) return -1;
  return 0;
}

// A space that isn't there may still be written down with the device of another one's cache: all must be volumes.
bool ServesVolume(const char *cacheDevice) {
  const FLASHCACHE_QUERY query = {FLASHCACHE_QUERY_CACHE_DEV, cacheDevice, nullptr, nullptr, nullptr};
  Config *list = nullptr;
  // No record and a failed read both give false.
  bool isVolume = TEBOFlashCacheConfigGet(&query, &list) > 0;
  // Takes over the list, so it is freed on return.
  const Configs configs(list);
  for (const Config *config = list; config; config = config->next)
    isVolume = isVolume && config->reference && strncmp(config->reference, "/volume", strlen("/volume")) == 0;
  return isVolume;
}

void TEBOFlashCacheConfigFree(FLASHCACHE_CONFIG *list) {
  while (list) {
    // The list moves on before its old head is freed. The owner frees the record at the end of the
    // pass, after the texts it points to.
    const Heap<Config> config(std::exchange(list, list->next));
    free(config->spaceUuid);
    for (const auto &field : kTexts) free(config.get()->*field.text);
  }
}

// Searches a list the caller already has, without reading the file. The record found still belongs
// to that list and must not be freed by itself. Without a match the result is 0 and *found is left
// unchanged.
int TEBOFlashCacheConfSearch(const FLASHCACHE_QUERY *query, FLASHCACHE_CONFIG *list, FLASHCACHE_CONFIG **found, int) {
  if (!found) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  for (Config *config = list; config; config = config->next)
    if (Matches(query, *config)) return *found = config, 1;
  return 0;
}
