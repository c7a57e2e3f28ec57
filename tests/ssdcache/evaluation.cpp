/*
 * Checks three decisions about SSD caches: how large a cache the memory allows, whether a space
 * may be used while blocks may be on its SSDs, and what a pool's store keeps about a cache. The
 * machine is played by files at fixed paths, some of them mounted over /proc and /dev, so the
 * tests need the right to mount. Each test writes its settings or store first, calls the SDK, then
 * compares the result with the table or reads the store back. Expected cache sizes and cache
 * configurations go through the cache library itself, by way of ENTRY.
 */
#include <tebosdk/ssdcache.h>

#include "tests/faults.h"
#include "tests/ssdcache/library.h"

namespace {

void PutMemory(int total, int free) {
  // Buffers and Cached add 1024 kB each, so 2 MiB are taken off MemFree to make the three sum up
  // to the wanted figure: for 600 it is 598 << 10 = 612352 kB, and with the other 2048 kB exactly
  // 600 MiB. A free below 2 would give a negative number.
  Put("/tmp/meminfo",
      Format("MemTotal: %d kB\nMemFree: %d kB\nBuffers: 1024 kB\nCached: 1024 kB\n", total << 10, (free - 2) << 10));
  Shell("mount --bind /tmp/meminfo /proc/meminfo");
}

constexpr char kStore[] = "/dev/vg1/tebo_vg_reserved_area";

// A pool's store, and a tool that has the only volume, "volume_1" at first.
void PlayPool() {
  // The new /dev is filled before it is moved into place, because the shell and its tools need
  // /dev/null from the first moment.
  Shell("mkdir -p /tmp/dev && mount -t tmpfs dev /tmp/dev && cp -a /dev/null /tmp/dev/ && mount --move /tmp/dev /dev");
  std::string header = "TEBOMARK_POOL_META_SUPER_BLOCK";
  header.resize(64);
  // The explicit length 8 keeps the zero bytes, at the first of which a plain literal would end.
  // 64 + 8 = 72 bytes come before the filling, so the store is exactly 12 MiB.
  Put(kStore, header + std::string("\0\0\0\1\0\0\0\0", 8) + std::string((12 << 20) - 72, '\0'));
  Shell("rm -f /sbin/lvm");
  // A rename only notes its fourth argument, the new name, in /tmp/volume. Every other command
  // succeeds and does nothing.
  Put("/sbin/lvm", "#!/bin/sh\n[ \"$1\" != lvrename ] || echo $4 > /tmp/volume\n");
  Put("/tmp/volume", "volume_1\n");
}

// The number goes into two spellings: "1" gives the device /dev/vg1/volume_1 and the reference
// /volume1. The store's keys follow the device, as in volume_1_cache_mode.
SPACE_INFO Volume(const std::string &number) {
  SPACE_INFO space = {};
  CopyText(space.path, sizeof space.path, "/dev/vg1/volume_" + number);
  CopyText(space.reference, sizeof space.reference, "/volume" + number);
  CopyText(space.poolPath, sizeof space.poolPath, "/dev/vg1");
  space.referenceType = SPACE_REF_VOLUME;
  space.deviceType = SPACE_DEV_RAID;
  return space;
}

// A key that isn't there has to read as success with an empty value, so the tests can join several
// values and compare them at once.
std::string Stored(const std::string &key) {
  char value[64] = "";
  const SPACE_POOL_META_QUERY query = {key.c_str(), nullptr};
  EQUAL(TEBOSpacePoolMetaGet("/dev/vg1", &query, value, sizeof value), 0);
  return value;
}

}  // namespace

TEST("a new cache gets as much memory as the machine can spare") {
  constexpr int kFailure = -1, kNone = 0;
  const struct {
    const char *name;
    int standard, total, free;  // in MiB
    const char *settings;
    // With the default settings the figures fit a reserve of 200 MiB (600 - 200 = 400) and a
    // quarter of the standard memory: 1024 / 4 + 1024 = 1280. A machine with less than its
    // standard gets no additional gibibyte: 4096 / 4 = 1024.
    int isMax, expected;  // the memory to spend
  } cases[] = {
      {"free memory, but for a reserve", 1024, 1024, 600, "", 0, 400},
      {"the share of the standard memory and one more gibibyte", 1024, 1024, 4000, "", 0, 1280},
      {"less than the standard", 1024, 424, 4000, "", 0, 256},
      {"a little less than the standard", 4096, 4000, 4000, "", 0, 1024},
      {"another share", 1024, 1024, 4000, "ssd_cache_default_mem_percent=\"0.5\"\n", 0, 1536},
      {"another reserve", 1024, 1024, 600, "ssd_cache_free_reserved_mb=\"100\"\n", 0, 500},
      {"nothing is free", 1024, 1024, 200, "", 0, kNone},
      {"too little for a cache of the least size", 1024, 1024, 210, "", 0, kNone},
      {"a cache may be smaller", 1024, 1024, 210, "ssd_cache_min_cache_size_mb=\"100\"\n", 0, 10},
      {"all that the model takes", 1024, 1024, 600, "", 1, 400 + 8192 - 2048},
      {"more than the model takes", 8192, 8192, 600, "", 1, kFailure},
      {"a model without memory", 0, 1024, 600, "", 0, kFailure},
  };
  for (const auto &each : cases) {
    Put("/etc.defaults/teboinfo.conf", Format("mem_default_mb=\"%d\"\nmem_max_mb=\"8192\"\n", each.standard));
    // Written in every round, also when empty, so that no setting of one case reaches the next.
    Put("/etc/teboinfo.conf", each.settings);
    PutMemory(each.total, each.free);
    // Start values that no right answer leaves by chance: a failure must keep found at 2, and a
    // success must set it to 0 or 1.
    uint64_t size = 1, expected = 0;
    int found = 2;
    const int result =
        each.isMax ? TLIBSpaceSsdCacheMaxSizeGet(&size, &found) : TLIBSpaceSsdCacheSizeEvaluate(&size, &found);
    // The table has memory, but the functions give a cache size, so the library converts one to
    // the other. A failure's -1 is raised to 0, as it would become a huge unsigned number.
    ENTRY(TEBOFlashCacheCountByMemSize)(uint64_t(std::max(each.expected, 0)) << 20, 4096, 0, &expected);
    const bool isRight = each.expected == kFailure ? result == -1 && found == 2
                                                   : result == 0 && found == (each.expected > 0) && size == expected;
    if (!isRight)
      TestFailed(__FILE__, __LINE__,
                 Format("%s: %d, %d, %llu", each.name, result, found, static_cast<unsigned long long>(size)));
  }
}

TEST("a space whose blocks are on SSDs that are missing or not in use can't be enabled") {
  constexpr char kModel[] = "/etc.defaults/teboinfo.conf", kConfig[] = "/usr/tebo/etc/flashcache.conf";
  // Quotes and spaces in the LUN's name have to survive being written to the configuration and
  // read again.
  char cacheUuid[] = "1:2:3:4", device[] = "/dev/md3", uuid[] = "5:6:7:8", path[] = "/dev/md2", lun[] = " \"my\" LUN ";
  Put(kModel, "support_write_cache=\"yes\"\n");
  Shell("mkdir -p /usr/tebo/etc");
  EQUAL(TEBOSpaceCanEnable(lun), 1);  // no cache at all
  char otherUuid[] = "9:9:9:9", other[] = "/volume2";
  FLASHCACHE_CONFIG second = {};
  second.spaceUuid = otherUuid;
  second.reference = other;
  second.mode = SSD_CACHE_MODE_BACK;
  const struct {
    // Nothing is loaded here, so the write-back modes refuse even when the SSDs are present.
    // Bypass refuses only without them, and around never does.
    int mode, isCacheMissing, isSpaceMissing, expected;
  } cases[] = {
      {SSD_CACHE_MODE_BACK, 1, 0, 0},        {SSD_CACHE_MODE_BACK, 0, 0, 0},
      {SSD_CACHE_MODE_BACK_CRASH, 1, 0, 0},  {SSD_CACHE_MODE_BACK_CRASH, 0, 0, 0},
      {SSD_CACHE_MODE_BACK_BYPASS, 1, 0, 0}, {SSD_CACHE_MODE_BACK_BYPASS, 0, 0, 1},
      {SSD_CACHE_MODE_AROUND, 1, 0, 1},      {SSD_CACHE_MODE_AROUND, 0, 0, 1},
      {SSD_CACHE_MODE_BACK, 0, 1, 0},  // the space came after the check
  };
  for (const auto &each : cases) {
    FLASHCACHE_CONFIG config = {};
    config.cacheUuid = cacheUuid;
    config.cacheDevice = device;
    config.spaceUuid = uuid;
    config.spaceDevice = path;
    config.reference = lun;
    config.mode = each.mode;
    config.isCacheMissing = each.isCacheMissing;
    config.isSpaceMissing = each.isSpaceMissing;
    // The space's UUID is the same in all rounds, so each call has to replace the entry of the
    // round before.
    EQUAL(ENTRY(TEBOFlashCacheConfigSet)(&config), 0);
    if (TEBOSpaceCanEnable(lun) != each.expected)
      TestFailed(__FILE__, __LINE__,
                 Format("mode %d, missing %d %d", each.mode, each.isCacheMissing, each.isSpaceMissing));
    EQUAL(TEBOSpaceCanEnable("/volume1"), 1);
    EQUAL(ENTRY(TEBOFlashCacheConfigSet)(&second), 0);
    EQUAL(TEBOSpaceCanEnable(other), 0);
  }
  Put(kModel, "");  // one that makes no such caches may have a volume of another
  EQUAL(TEBOSpaceCanEnable(other), 0);
  Put(kModel, "support_write_cache=\"yes\"\n");
  // A directory in the file's place can't be read even by root. That has to differ from a missing
  // file, which above meant that there is no cache.
  Shell(Format("rm %s && mkdir %s", kConfig, kConfig));
  EQUAL(TEBOSpaceCanEnable("/volume1"), 0);  // nobody can tell
  Put(kModel, "");
  EQUAL(TEBOSpaceCanEnable("/volume1"), 1);
  EQUAL(TEBOSpaceCanEnable(nullptr), -1);
}

TEST("a space in a pool keeps what its cache is in the pool's store") {
  PlayPool();
  char uuid[] = "1:2:3:4";
  SPACE_INFO space = Volume("1");
  FLASHCACHE_CONFIG config = {};
  config.cacheUuid = uuid;
  constexpr std::pair<int, const char *> kModes[] = {{SSD_CACHE_MODE_BACK, "back"},
                                                     {SSD_CACHE_MODE_AROUND, "around"},
                                                     {SSD_CACHE_MODE_BACK_BYPASS, "back_bypass"},
                                                     {SSD_CACHE_MODE_BACK_CRASH, "back_crash"}};
  // back_crash has to stay last: the refused mode below must leave just this value in the store.
  for (const auto &[mode, text] : kModes) {
    config.mode = mode;
    EQUAL(TLIBSpaceCacheInfoSet(&space, &config), 0);
    EQUAL(Stored("volume_1_cache_mode"), text);
    EQUAL(Stored("volume_1_cache_uuid"), uuid);
  }
  config.mode = SSD_CACHE_MODE_NONE;
  EQUAL(TLIBSpaceCacheInfoSet(&space, &config), -1);
  EQUAL(Stored("volume_1_cache_mode"), "back_crash");
  EQUAL(TLIBSpaceCacheInfoDelete(&space), 0);
  EQUAL(Stored("volume_1_cache_mode") + Stored("volume_1_cache_uuid"), "");
}

// The next boot believes the store, and until then the uppermost layer is the device to use: without them the volume would be
// used without the blocks that only the SSDs have.
TEST("a volume in a pool keeps its SSD cache when it gets a new name, or its old name when that is cut off") {
  constexpr char kLayers[] = "/tmp/vspace_layer.status";
  PlayPool();
  char uuid[] = "1:2:3:4";
  FLASHCACHE_CONFIG config = {};
  config.cacheUuid = uuid;
  config.mode = SSD_CACHE_MODE_BACK;
  SPACE_INFO volume = Volume("1");
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_1", "Photos"), 0);
  EQUAL(TLIBSpaceCacheInfoSet(&volume, &config), 0);
  // Taken once the name and both cache keys are in, so that each spoiled attempt can start from
  // the same bytes.
  const std::string store = Text(kStore);
  const auto rename = [&] { return TEBOSpaceReferencePathChg(&volume, "/volume7", 0) == 0; };
  const auto prepare = [&] {
    Put(kStore, store);
    Put("/tmp/volume", "volume_1\n");
    Put(kLayers, "lv-uuid=\"SPACE:/dev/vg1/volume_1,FCACHE:/dev/mapper/cachedev_md3,REFERENCE:/volume1\"\n");
  };
  for (const Fault fault : {kKilled, kRefused}) {
    prepare();
    SpoilEachWrite(fault, rename, [&](bool, bool isDone) {
      // The tool's file tells which name the volume really has after the fault. All three values
      // must be whole under that one, old or new: "Photos", "back" and the UUID.
      const std::string name(Trim(Text("/tmp/volume")));
      EQUAL(Stored(name) + Stored(name + "_cache_mode") + Stored(name + "_cache_uuid"), "Photosback1:2:3:4");
      CHECK(!isDone || name == "volume_7");
      prepare();
    });
  }
  CHECK(rename());
  EQUAL(volume.path, "/dev/vg1/volume_7");
  EQUAL(Stored("volume_1") + Stored("volume_1_cache_mode") + Stored("volume_1_cache_uuid"), "");
  // A fresh record has no topPath, so the one checked below can only come from the layers' status,
  // found under the new name.
  volume = Volume("7");
  EQUAL(TEBOVSpaceInfoCheck(&volume), 0);
  EQUAL(volume.topPath, "/dev/mapper/cachedev_md3");

  // What an earlier volume has left under the new name isn't its own, and a refused change leaves nothing there.
  EQUAL(TLIBSpaceCacheInfoDelete(&volume), 0);
  // This plants a stale mode under the next name. The volume's own cache keys were deleted just
  // before, so only "Photos" may arrive there.
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "volume_8_cache_mode", "back"), 0);
  EQUAL(TEBOSpaceReferencePathChg(&volume, "/volume8", 0), 0);
  EQUAL(Stored("volume_8") + Stored("volume_8_cache_mode"), "Photos");
  // Now lvrename ends with status 1, while all other commands still succeed, which the deletion at
  // the end needs.
  Put("/sbin/lvm", "#!/bin/sh\n[ \"$1\" != lvrename ]\n");
  EQUAL(TEBOSpaceReferencePathChg(&volume, "/volume9", 0), -1);
  EQUAL(Stored("volume_8") + Stored("volume_9"), "Photos");

  // An old record of a LUN renames none that has its place now. What is deleted leaves no name, whatever it is called.
  SPACE_INFO lun = {"/dev/vg1/lv", "LUN-1", "/dev/vg1"};
  lun.referenceType = SPACE_REF_ISCSI;
  // The store says LUN-2 where the record says LUN-1, and this mismatch has to stop the change.
  EQUAL(TEBOSpacePoolMetaAdd("/dev/vg1", "lv", "LUN-2"), 0);
  EQUAL(TEBOSpaceReferencePathChg(&lun, "LUN-3", 0), -1);
  EQUAL(Stored("lv"), "LUN-2");
  EQUAL(TEBOSpacePoolLvDelete("/dev/vg1", "lv"), 0);
  EQUAL(Stored("lv"), "");
}
