#pragma once

#include "base/failure.h"
#include "base/system.h"
#include "tebocore.h"
#include "teboflashcache.h"

template <class... Arguments>
int Dmsetup(Arguments... arguments) {
  return TLIBCExec("/sbin/dmsetup", arguments..., nullptr) == 0 ? 0 : RECORD(TLIBC_ERR_EXEC);
}

// ---- The devices of caches: that of the cache on "/dev/md3" is "/dev/mapper/cachedev_md3", and its parts are named after
//      it: "cachedev_md3-cache" is the kernel's cache, which tells its state and takes messages, "cachedev_md3-meta" a
//      piece of the SSDs ----

std::string LayerOf(const std::string &cacheDevice);  // empty when the path has another form
std::string NameOf(const char *layerDevice);          // the same

inline std::string PathOf(const std::string &name) { return "/dev/mapper/" + name; }
inline std::string CacheName(const std::string &name) { return name + "-cache"; }
std::string RunningCache(const std::string &name);  // the same, or the device itself where an older version has made it

std::vector<std::string> RunningDevices();  // sorted: each cache, then its parts
bool RunsOver(const std::string &name, const char *device);
int MakeDevice(const std::string &name, uint64_t length, const std::string &target);
int TakeDown(const std::string &name);  // with its parts; 0, also when nothing runs

// Over the kernel's cache.
int MakeLayer(const std::string &name, const char *spaceDevice, uint64_t length, bool isVolume);

// ---- What the SSDs hold ----

inline constexpr size_t kBlock = 4096;  // of a "back" cache

// The blocks that are nowhere else. kNone: no "back" cache.
enum class Contents { kNone, kClean, kDirty };
std::optional<Contents> ReadContents(const char *cacheDevice);    // of one that does not run
std::optional<uint64_t> LaidOutSectors(const char *cacheDevice);  // which one has of the SSDs: the first ones
int ForgetContents(const char *cacheDevice);

std::optional<uint64_t> SectorsOf(const char *device);  // of 512 bytes
uint64_t Little(const uint8_t *bytes, int size);        // a number of so many bytes, the lowest first

// ---- The configuration ----

bool Matches(const FLASHCACHE_QUERY *query, const FLASHCACHE_CONFIG &config);
bool ServesVolume(const char *cacheDevice);  // false also when that isn't known
