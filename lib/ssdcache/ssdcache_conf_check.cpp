// The configuration of the caches is made anew at each boot from what spaces and SSDs say of each other. The file adds only
// what these don't know.
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/log.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/sysnotify.h>

#include "common/numbers.h"
#include "ssdcache/ssdcache_internal.h"

namespace {

constexpr char kConfig[] = "/usr/tebo/etc/flashcache.conf", kRemoveAll[] = "/.remove_ro_ssd_cache";

// Run gathers one record per cache in configs_, from the spaces first and the arrays of SSDs after
// them, completes the records from the stored configuration, and saves them. Notify reads the same
// records, so it makes sense only after a successful Run.
class ConfigCheck {
 public:
  explicit ConfigCheck(bool removesAll) : removesAll_(removesAll) {}
  int Run();
  void Notify() const;

 private:
  CacheConfigs NewRecord(const CacheOfSpace &cache, const char *spaceUuid) const;
  void AddSpace(const SPACE_INFO &space);
  void AddCache(const SPACE_INFO &cache);
  FLASHCACHE_CONFIG *AddUnnamed(const SPACE_INFO &cache, const char *uuid);
  int Bind(const SPACE_INFO &cache, const SPACE_INFO &space, FLASHCACHE_CONFIG &config);
  FLASHCACHE_CONFIG *Find(char *FLASHCACHE_CONFIG::*field, const char *text) const;
  void CopyKnown(const FLASHCACHE_CONFIG *known);
  void NumberCaches();
  int Save(FLASHCACHE_CONFIG &config);
  int Forget(const char *spaceUuid);

  bool removesAll_;
  CacheLibrary library_;
  SpaceInfo spaces_;
  // Each record has its own allocation, so the pointers that Find and AddUnnamed return stay good
  // while the vector grows.
  std::vector<CacheConfigs> configs_;
  StringList uncached_, unread_;  // spaces that say that they have no cache, and those that said nothing
};

// calloc leaves all other fields null or zero, and later steps rely on it: a null id asks for a
// number, a null reference may be filled from the stored configuration, a null cacheDevice means
// that there is nothing to delete.
CacheConfigs ConfigCheck::NewRecord(const CacheOfSpace &cache, const char *spaceUuid) const {
  CacheConfigs config(static_cast<FLASHCACHE_CONFIG *>(calloc(1, sizeof(FLASHCACHE_CONFIG))));
  if (!config) return FAIL(kErrNoMemory, "Fail to alloc flashcache config");
  config->mode = cache.mode;
  SetConfigText(config->cacheUuid, cache.uuid.c_str());
  SetConfigText(config->spaceUuid, spaceUuid);
  return config;
}

// The field is a parameter, so one loop looks up both cache and space UUIDs. The first match wins,
// and Save depends on that: a later record with the same space UUID finds another record than
// itself and is a stranger.
FLASHCACHE_CONFIG *ConfigCheck::Find(char *FLASHCACHE_CONFIG::*field, const char *text) const {
  for (const CacheConfigs &config : configs_)
    if (config.get()->*field && strcmp(config.get()->*field, text) == 0) return config.get();
  return nullptr;
}

void ConfigCheck::AddSpace(const SPACE_INFO &space) {
  const auto cache = ReadCacheOf(space);
  const Heap<char> uuid(TEBOSpaceUUIDGet(&space));
  if (!uuid) return;
  // What can't be read must not pass for a space without a cache: Run forgets the configuration of
  // the spaces in uncached_, while Save leaves that of the spaces in unread_ as it is.
  if (!cache || cache->mode == SSD_CACHE_MODE_NONE) return void((cache ? uncached_ : unread_).Push(uuid.get()));
  CacheConfigs config = NewRecord(*cache, uuid.get());
  if (!config) return;
  ForgetGivenUp(library_, config->cacheUuid);  // the space was to be deleted, and is still there
  SetConfigText(config->reference, space.reference);
  SetConfigText(config->spaceDevice, space.path);
  // Presumed until AddCache meets an array with this UUID and clears it.
  config->isCacheMissing = 1;
  configs_.push_back(std::move(config));
}

// The fields of the space are filled in only when both sides have been written. After a failure
// the record still has isSpaceMissing set, as AddUnnamed made it, which is why that can ignore the
// result.
int ConfigCheck::Bind(const SPACE_INFO &cache, const SPACE_INFO &space, FLASHCACHE_CONFIG &config) {
  if (TLIBSpaceCacheInfoSet(&cache, &config) < 0) return FAILED("Fail to set teboblock of [%s]", cache.path);
  if (TLIBSpaceCacheInfoSet(&space, &config) < 0) return FAILED("Fail to set space cache info");
  SetConfigText(config.reference, space.reference);
  SetConfigText(config.spaceDevice, space.path);
  config.isSpaceMissing = 0;
  return 0;
}

// An array that no space names. One that was never bound gets the space that it names itself, unless that has a cache.
FLASHCACHE_CONFIG *ConfigCheck::AddUnnamed(const SPACE_INFO &cache, const char *uuid) {
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || TEBOSpaceBlockGet(&cache, block.get()) != 1)
    return FAILED("Fail to get SSD config from teboblock of space [%s]", cache.path);
  const bool isBound = *block->cache, keepsBlocks = KeepsBlocks(block->cacheMode);
  // Only a clear yes drops the array. If the library can't tell, the array gets its record like
  // any other.
  if (keepsBlocks && IsGivenUp(library_, uuid) == 1) return nullptr;  // whoever wants the SSDs deletes it
  if (isBound && !keepsBlocks && block->cacheMode != SSD_CACHE_MODE_AROUND)
    return FAIL(kErrMalformed, "Invalid cache mode [%d] from SSD cache teboblock", block->cacheMode);
  // A block that names no cache and keeps no blocks is taken as around, whatever mode it has. The
  // space UUID of the record is the one that the array refers to.
  CacheConfigs config = NewRecord({keepsBlocks ? block->cacheMode : int{SSD_CACHE_MODE_AROUND}, uuid}, cache.reference);
  if (!config) return nullptr;
  config->isSpaceMissing = 1;
  // Binding would overwrite what the space says of its cache. So the array must be unbound, no
  // record may have that space yet, and the space must not be among the unread, for it may have a
  // cache that it couldn't tell of. If one of these fails, the loop compares nothing and the
  // record stays without a space.
  const bool isFree =
      !isBound && !Find(&FLASHCACHE_CONFIG::spaceUuid, cache.reference) && !unread_.Has(cache.reference);
  for (const SPACE_INFO &space : Each(spaces_)) {
    const Heap<char> other(isFree ? TEBOSpaceUUIDGet(&space) : nullptr);
    if (!other || strcmp(other.get(), cache.reference) != 0) continue;
    Bind(cache, space, *config);
    break;
  }
  return configs_.emplace_back(std::move(config)).get();
}

// Must run after AddSpace has seen all spaces; otherwise an array that a space does name would be
// taken for an unnamed one. Failing to find the places of the disks costs only the text for them,
// not the record.
void ConfigCheck::AddCache(const SPACE_INFO &cache) {
  const Heap<char> uuid(TEBOSpaceUUIDGet(&cache));
  FLASHCACHE_CONFIG *config = uuid ? Find(&FLASHCACHE_CONFIG::cacheUuid, uuid.get()) : nullptr;
  if (uuid && !config) config = AddUnnamed(cache, uuid.get());
  if (!config) return;
  config->isCacheMissing = 0;
  SetConfigText(config->cacheDevice, cache.path);
  const auto disks = cache.raids ? CacheDisks(*cache.raids->info) : std::nullopt;
  if (disks)
    SetConfigText(config->disks, disks->c_str());
  else
    LOG(LOG_ERR, "Fail to get SSD disk location");
}

// Stored entries whose space has no record are passed over. From the others come the things that
// neither spaces nor SSDs tell: id, parameters and size.
void ConfigCheck::CopyKnown(const FLASHCACHE_CONFIG *known) {
  for (; known; known = known->next) {
    FLASHCACHE_CONFIG *config = Find(&FLASHCACHE_CONFIG::spaceUuid, known->spaceUuid);
    if (!config) continue;
    // The SSDs were deleted while the space was away. Any that are there again may have blocks of their own.
    if (config->isCacheMissing && known->id && strcmp(known->id, kDeletedId) == 0 && known->cacheUuid &&
        strcmp(known->cacheUuid, config->cacheUuid) == 0)
      config->mode = SSD_CACHE_MODE_NONE;
    SetConfigText(config->id, known->id);
    if (!config->reference) SetConfigText(config->reference, known->reference);  // it may turn up later
    std::copy(std::begin(known->parameters), std::end(known->parameters), config->parameters);
    config->size = known->size;
    config->parameter = known->parameter;
  }
}

// Keeps each id from ssd_1 to ssd_128 that is valid and not yet taken, and gives the lowest free
// number to the rest. With ssd_2, ssd_2 and no id in this order, the first keeps ssd_2, the second
// gets ssd_1 and the third ssd_3.
void ConfigCheck::NumberCaches() {
  constexpr int kMost = 128;
  StringList taken;
  for (const CacheConfigs &config : configs_) {
    const auto number = config->id ? NumberAfter("ssd_", config->id) : std::nullopt;
    if (!number || *number < 1 || *number > kMost || taken.Has(config->id)) {
      int free = 1;
      while (free <= kMost && taken.Has(Format("ssd_%d", free).c_str())) free++;
      // With all 128 numbers taken, the record keeps what it had, which may be null; hence the
      // test before the push.
      if (free <= kMost) SetConfigText(config->id, Format("ssd_%d", free).c_str());
    }
    if (config->id) taken.Push(config->id);
  }
}

int ConfigCheck::Save(FLASHCACHE_CONFIG &config) {
  if (unread_.Has(config.spaceUuid)) return 0;
  // A space that has no cache, or another one, is no concern of an old one that still names it.
  const bool isStranger =
      uncached_.Has(config.spaceUuid) || Find(&FLASHCACHE_CONFIG::spaceUuid, config.spaceUuid) != &config;
  if (!KeepsBlocks(config.mode)) {
    // A cache without blocks of its own can be dropped when its other half is gone. An around
    // cache whose space is missing loses its array; one whose SSDs are missing has its note
    // removed from the space. CopyKnown's change to SSD_CACHE_MODE_NONE ends here too, by way of
    // isCacheMissing.
    const bool losesCache = removesAll_ || config.isSpaceMissing, losesInfo = removesAll_ || config.isCacheMissing;
    if (losesCache && config.cacheDevice && TEBOSpaceSSDCacheDelete(config.cacheDevice) < 0)
      LOG(LOG_ERR, "Failed to delete SSD cache [%s]", config.cacheDevice);
    for (const SPACE_INFO &space : Each(spaces_))
      if (losesInfo && config.spaceDevice && strcmp(space.path, config.spaceDevice) == 0 &&
          TLIBSpaceCacheInfoDelete(&space) < 0) {
        LOG(LOG_ERR, "Fail to delete cache info of space [%s]", space.path);
        if (config.mode == SSD_CACHE_MODE_NONE) return -1;  // the next check needs the note again
      }
    // Forget goes by the space UUID, so for a stranger it would delete the entry of the cache that
    // the space has now.
    if (losesCache || losesInfo) return isStranger ? 0 : Forget(config.spaceUuid);
  }
  if (isStranger) return 0;
  config.parameter = std::max(config.parameter, 0);
  return CALL(library_, ConfigSet, &config);
}

int ConfigCheck::Forget(const char *spaceUuid) {
  const FLASHCACHE_QUERY query = OfSpace(spaceUuid);
  return CALL(library_, ConfigDelete, &query);
}

// The order matters: AddCache searches the records that AddSpace made, CopyKnown needs them all,
// and NumberCaches must come after it or the stored ids would be lost. A record that can't be
// saved is logged and doesn't stop the others.
int ConfigCheck::Run() {
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_SSD_CACHE, Out(spaces_)) < 0)
    return FAILED_BY("Fail to enum spaces.");
  // Asked before the first record is made, so that without this function no space is changed and
  // no array deleted.
  if (!library_.Find("TEBOFlashCacheConfigSet")) return -1;
  if (access(kConfig, F_OK) != 0 && TLIBCFileTouch(kConfig) < 0) LOG(LOG_ERR, "Fail to touch [%s]", kConfig);
  for (const SPACE_INFO &space : Each(spaces_))
    if (space.referenceType != SPACE_REF_SSD_CACHE) AddSpace(space);
  for (const SPACE_INFO &space : Each(spaces_))
    if (space.referenceType == SPACE_REF_SSD_CACHE) AddCache(space);
  CacheConfigs known;
  if (CALL(library_, ConfigGet, nullptr, Out(known)) < 0) LOG(LOG_ERR, "Fail to get SSD cache config");
  CopyKnown(known.get());
  NumberCaches();
  for (const CacheConfigs &config : configs_)
    if (Save(*config) < 0)
      FAILED_BY("Fail to set flashcache [%s] [%s] config.", config->cacheDevice ? config->cacheDevice : "",
                config->cacheUuid);
  for (const char *uuid : uncached_)
    if (Forget(uuid) < 0) FAILED_BY("Fail to delete the config of [%s]", uuid);
  return 0;
}

// Tells only of caches whose absence leaves the space without blocks that it needs. A reference of
// /volume2 is shown as "Volume 2", one of another form as it is.
void ConfigCheck::Notify() const {
  if (!TLIBCSupportGet("support_write_cache")) return;
  for (const CacheConfigs &config : configs_) {
    if (!config->isCacheMissing || !KeepsBlocks(config->mode) || !config->reference) continue;
    const auto volume = NumberAfter("/volume", config->reference);
    const std::string name = volume ? Format("Volume %d", *volume) : config->reference;
    StringHash values;
    values.Set("%SPACE_ID%", name.c_str());
    TEBOLogSet1(1, 3, 0x116000B2, name.c_str(), nullptr, nullptr, nullptr);
    TEBOSysNotifySendNotifiction("SSDCacheMissing", &values.get);
  }
}

}  // namespace

// Gives container and slot of each member: disks in slots 3 and 4 of container 1 become "1-3,1-4".
// One member that can't be placed voids the whole answer, so a partial list never looks complete.
std::optional<std::string> CacheDisks(const RAID_INFO &raid) {
  std::string places;
  for (const RAID_DISK &member : Each(raid.disks)) {
    char disk[128];
    DISK_PATH path;
    int container, slot;
    if (DiskPartitionNumRemove(member.path, disk, sizeof disk) < 0 || DiskPathParse(disk, &path) < 0 ||
        DiskGetLocation(&path, disk, &container, &slot) < 0)
      return FAILED_BY("Failed to get the disk location of [%s].", member.path), std::nullopt;
    places += Format("%s%d-%d", places.empty() ? "" : ",", container, slot);
  }
  return places;
}

// Removal of all such caches needs both files. The request is unlinked before the check starts, so
// it holds for one run, even if that fails. The result is 0 in any case; failures are only logged.
int TLIBSpaceSsdCacheConfCheck(int notify) {
  const AsRoot root;
  const bool removesAll = access(kRemoveAll, F_OK) == 0 && access("/.WEBINST_OK", F_OK) == 0;
  unlink(kRemoveAll);
  ConfigCheck check(removesAll);
  if (check.Run() == 0 && notify) check.Notify();
  return 0;
}
