// Making caches and taking them down. The "back" ones are the kernel's writecache, the others its cache target, which is
// made anew each time.
#include "base/change.h"
#include "flashcache/flashcache_internal.h"

namespace {

constexpr int kHoldsBlocks = 0x0800;
constexpr uint64_t kSectorsOfKibibyte = 2, kSectorsOfMebibyte = 2048;

// Another process would take what is half made for the rest of a killed one. Large ones take a while.
ChangeLock Turn(const std::string &name) { return ChangeLock("/run/" + name, 300); }

int HandOut(const std::string &layer, char *layerDevice, int size) {
  return CopyText(layerDevice, static_cast<size_t>(size), layer) ? 0 : RECORD(TLIBC_ERR_FAILURE);
}

// A part of the SSDs as a device of its own.
int MakePart(const std::string &name, const char *cacheDevice, uint64_t start, uint64_t length) {
  return MakeDevice(name, length, Format("linear %s ", cacheDevice) + std::to_string(start));
}

// The kernel takes memory for all that it is given of the SSDs, and lays a new cache out over it.
int MakeBack(const std::string &name, const char *cacheDevice, const char *spaceDevice, uint64_t length,
             uint64_t cacheLength) {
  const std::string part = name + "-part";
  const std::string target = Format("writecache s %s %s 4096 0", spaceDevice, PathOf(part).c_str());
  return MakePart(part, cacheDevice, 0, cacheLength) < 0 ? -1 : MakeDevice(CacheName(name), length, target);
}

int MakeAround(const std::string &name, const char *cacheDevice, const char *spaceDevice, uint64_t length,
               uint64_t cacheLength) {
  constexpr uint64_t kMostBlocks = 1'000'000;  // each takes memory
  uint64_t block = 128;
  while (cacheLength / block > kMostBlocks) block *= 2;
  const uint64_t records = 8 * kSectorsOfMebibyte + cacheLength / block / 16;  // 32 bytes for each block
  if (cacheLength < 2 * records) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::string meta = name + "-meta", data = name + "-data";
  const std::string target = Format("cache %s %s %s ", PathOf(meta).c_str(), PathOf(data).c_str(), spaceDevice) +
                             std::to_string(block) + " 1 writethrough smq 0";
  if (MakePart(meta, cacheDevice, 0, records) < 0 || MakePart(data, cacheDevice, records, cacheLength - records) < 0)
    return -1;
  return MakeDevice(CacheName(name), length, target);
}

}  // namespace

int TEBOFlashCacheCreate(const FLASHCACHE_CREATE_REQ *request, char *layerDevice, int size) {
  const bool isBack = request && request->mode == SSD_CACHE_MODE_BACK;
  if (!request || !request->cacheDevice || !request->spaceDevice || !layerDevice || size < 1 ||
      (!isBack && request->mode != SSD_CACHE_MODE_AROUND))
    return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::string layer = LayerOf(request->cacheDevice), name = NameOf(layer.c_str());
  if (name.empty()) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const ChangeLock turn = Turn(name);
  if (turn.Code()) return RECORD(turn.Code());
  // It may be there already: the process that made it was killed before it could report it.
  if (RunsOver(name, request->spaceDevice)) return HandOut(layer, layerDevice, size);
  const auto length = SectorsOf(request->spaceDevice), room = SectorsOf(request->cacheDevice);
  if (!length || !room || TakeDown(name) < 0) return -1;  // or half made
  const auto contents = ReadContents(request->cacheDevice);
  if (!contents) return -1;
  if (*contents == Contents::kDirty) return RECORD(kHoldsBlocks);
  if (ForgetContents(request->cacheDevice) < 0) return -1;
  const uint64_t wanted = request->kibibytes * kSectorsOfKibibyte;
  const uint64_t cacheLength = wanted && wanted < *room ? wanted : *room;
  if ((isBack ? MakeBack : MakeAround)(name, request->cacheDevice, request->spaceDevice, *length, cacheLength) == 0 &&
      MakeLayer(name, request->spaceDevice, *length, false) == 0)  // what it serves is not written down yet
    return HandOut(layer, layerDevice, size);
  return TakeDown(name), RECORD(TLIBC_ERR_EXEC);
}

int TEBOFlashCacheLoad(const char *cacheDevice, const char *spaceDevice, char *layerDevice, int size) {
  if (!cacheDevice || !spaceDevice || !layerDevice || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const std::string layer = LayerOf(cacheDevice), name = NameOf(layer.c_str());
  if (name.empty()) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const ChangeLock turn = Turn(name);
  if (turn.Code()) return RECORD(turn.Code());
  if (RunsOver(name, spaceDevice)) return HandOut(layer, layerDevice, size);
  const auto length = SectorsOf(spaceDevice);
  if (!length || TakeDown(name) < 0) return -1;
  const auto contents = ReadContents(cacheDevice);
  if (!contents) return -1;
  if (*contents == Contents::kNone) return RECORD(TLIBC_ERR_READ);  // the kernel would lay out an empty one
  const auto cacheLength = LaidOutSectors(cacheDevice);
  if (!cacheLength) return -1;
  // The tool of a process that was killed may still make one of the devices, and take its name.
  for (int attempt = 0; attempt < 2 && TakeDown(name) == 0; attempt++)
    if (MakeBack(name, cacheDevice, spaceDevice, *length, *cacheLength) == 0 &&
        MakeLayer(name, spaceDevice, *length, ServesVolume(cacheDevice)) == 0)
      return HandOut(layer, layerDevice, size);
  return TakeDown(name), RECORD(TLIBC_ERR_EXEC);
}

int TEBOFlashCacheUnload(const char *layerDevice) {
  const std::string name = NameOf(layerDevice);
  if (name.empty()) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const ChangeLock turn = Turn(name);
  if (turn.Code()) return RECORD(turn.Code());
  return TakeDown(name);
}

int TEBOFlashCacheDestroy(const char *cacheDevice) {
  if (!cacheDevice) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto contents = ReadContents(cacheDevice);
  if (!contents) return -1;
  return *contents == Contents::kDirty ? RECORD(kHoldsBlocks) : ForgetContents(cacheDevice);
}
