#include "common/common.h"

#include "base/change.h"
#include "common/folders.h"
#include "common/tree.h"
#include "iscsipool/iscsipool_internal.h"

namespace {

constexpr uint64_t kTableSize = (4ULL << 40) + kPoolHead, kFreeSize = (4ULL << 30) + kPoolHead;
constexpr char kTable[] = "EP_TBL", kFreeList[] = "EP_FRI", kData[] = "EP_DAT_00000", kBuffer[] = "EP_BUF",
               kRod[] = "EP_ROD";

int Make(const std::string &path, uint64_t size, int kind, const char *id, const std::vector<PlacedBlock> &blocks,
         Place caller = Here()) {
  uint64_t reached;
  if (unlink(path.c_str()) != 0 && errno != ENOENT)
    return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", path.c_str());
  if (TEBOiSCSIFileTrunc(path.c_str(), size, &reached, ISCSI_GROW_SPARSE) < 0) return -1;
  return PoolFillFile(path, kind, reinterpret_cast<const uint8_t *>(id), blocks, caller);
}

// The table comes last: it tells the extent size, without which nobody uses the pool.
int MakePool(const std::string &volume, uint32_t extentSize) {
  char id[16];
  if (TEBOiSCSIVAAIUUIDGen(id, sizeof id) < 0) return -1;
  PoolBlock freeHead, freeCounters, tableHead;
  freeHead.Put(4, 8U).Put(8, 0x1F800000U);
  freeCounters.Put(8, 504U);
  tableHead.Put(4, extentSize).Put(8, 2U).Put(16, 504U);
  if (Make(PoolFile(volume, kFreeList), kFreeSize, ISCSI_POOL_FREE, id,
           {{kPoolBlockAt, freeHead}, {kPoolCountersAt, freeCounters}}) < 0 ||
      Make(PoolFile(volume, kData), kPoolHead, ISCSI_POOL_DATA, id, {{kPoolBlockAt, {}}}) < 0 ||
      Make(PoolFile(volume, kTable), kTableSize, ISCSI_POOL_TABLE, id, {{kPoolBlockAt, tableHead}}) < 0)
    return -1;
  return IsSynced(PoolFile(volume, ""))
             ? 0
             : FAIL(kErrWrite, "Failed to sync the extent pool of %s, errno=%m", volume.c_str());
}

// A map tells where its LUN lies in a pool: in another one that would be the data of others. What was deleted went with
// the pool.
int ForgetOldPool(const std::string &volume, Place caller) {
  if (IsPoolInKernel(IscsiPoolNumber(volume)))
    return FAIL_AT(caller, kErrNotReady, "The kernel still uses the old extent pool of %s", volume.c_str());
  const std::string folder = IscsiLunFolder(volume);
  const Fd open = Open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  const auto files = open ? ListFolder(open.Get()) : std::nullopt;
  if (!files && errno != ENOENT) return FAIL_AT(caller, kErrOpen, "Failed to read %s, errno=%m", folder.c_str());
  if (files)
    for (const FolderEntry &file : *files) {
      const std::string path = folder + "/" + file.name;
      // What can't be read may be one.
      if (!IsPoolBodyEmpty(path) && (IsPoolFile(path, ISCSI_POOL_MAP) || !ReadPoolNumber(path, 0, 1)))
        return FAIL_AT(caller, kErrMalformed, "The extent pool of %s is gone", path.c_str());
    }
  for (const char *name : {kBuffer, kRod})
    if (unlink(PoolFile(volume, name).c_str()) != 0 && errno != ENOENT)
      return FAIL_AT(caller, kErrUnlink, "Failed to remove %s of %s, errno=%m", name, volume.c_str());
  return RemoveTree(volume + "/@EP_trash", caller);
}

// The map of a LUN that is larger than any.
int MakeLargestMap(const char *volume, const char *name, const char *purpose, Place caller = Here()) {
  constexpr uint64_t kLargest = 1ULL << 52, kNeeded = 1 << 30;
  if (!volume) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  const std::string path = PoolFile(volume, name);
  const AsRoot root;
  if (IsPoolFile(path, ISCSI_POOL_MAP)) return 0;
  const PoolFs mounted = PoolFsGet(volume, caller);
  if (!mounted) return -1;
  if (mounted->free < kNeeded)
    return FAIL_AT(caller, kErrBufferTooSmall, "No enough space %llu for %s on %s",
                   static_cast<unsigned long long>(mounted->free), purpose, volume);
  uint64_t reached;
  if (TEBOiSCSIVAAIMAPFileTrunc(path.c_str(), volume, kLargest, &reached, 0) == 0) return 0;
  const KeepRecord record;
  if (IsPoolBodyEmpty(path)) unlink(path.c_str());
  return -1;
}

}  // namespace

PoolFs PoolFsGet(const char *volume, Place caller) {
  PoolFs mounted;
  return FSInfoGet(volume, Out(mounted)) == 1
             ? std::move(mounted)
             : PoolFs(FAIL_AT(caller, kErrNotFound, "Failed to get volumes %s info", volume));
}

std::string PoolFile(const std::string &volume, const char *name) { return volume + "/@EP/" + name; }

bool IsPoolWhole(const std::string &volume) {
  constexpr off_t kIdAt = 20, kHalf = sizeof(uint64_t);
  const std::pair<const char *, int> files[] = {
      {kTable, ISCSI_POOL_TABLE}, {kFreeList, ISCSI_POOL_FREE}, {kData, ISCSI_POOL_DATA}};
  return std::all_of(std::begin(files), std::end(files), [&volume](const auto &file) {
    const std::string path = PoolFile(volume, file.first), table = PoolFile(volume, kTable);
    return IsPoolFile(path, file.second) && ReadPoolNumber(path, kIdAt, kHalf) == ReadPoolNumber(table, kIdAt, kHalf) &&
           ReadPoolNumber(path, kIdAt + kHalf, kHalf) == ReadPoolNumber(table, kIdAt + kHalf, kHalf);
  });
}

int TEBOiSCSIVAAICreateExtentPoolUnmapBuffer(const char *volume) {
  return MakeLargestMap(volume, kBuffer, "unmap buffer");
}
int TEBOiSCSIVAAICreateExtentPoolRod(const char *volume) { return MakeLargestMap(volume, kRod, "ROD"); }

int TEBOiSCSIVAAICreateExtentPoolFiles(const char *volume) {
  return TEBOiSCSIVAAICreateExtentPoolFilesEx(volume, nullptr);
}

int TEBOiSCSIVAAICreateExtentPoolFilesEx(const char *volume, const uint32_t *extentSize) {
  constexpr uint32_t kUsual = 8192, kMin = 4096, kMax = 1 << 24;
  if (!volume) return FAIL(kErrBadParameter, "Bad parameters");
  const uint32_t size = extentSize && *extentSize ? *extentSize : kUsual;
  const std::string folder = std::string(volume) + "/@EP";
  if (IscsiPoolNumber(volume) <= 0) return FAIL(kErrBadPath, "The kernel knows no extent pool on %s", volume);
  if (!PoolFsGet(volume)) return -1;
  const AsRoot root;
  const ChangeLock lock(folder, 60);
  if (lock.Code()) return FAIL(lock.Code(), "Failed to lock %s, errno=%m", folder.c_str());
  if (!IsPoolWhole(volume)) {
    if (size < kMin || size > kMax || (size & (size - 1)) != 0)
      return FAIL(kErrBadParameter, "invalid extent size: %u", size);
    if (mkdir(folder.c_str(), 0700) != 0 && errno != EEXIST)
      return FAIL(kErrMakeFolder, "Failed to mkdir: %s , errno=%m", folder.c_str());
    struct stat status;
    if (lstat(folder.c_str(), &status) != 0 || !S_ISDIR(status.st_mode))
      return FAIL(kErrNotFolder, "%s is NOT a Directory", folder.c_str());
    // One that was never finished holds nothing; one that does has lost a part.
    for (const char *file : {kTable, kFreeList, kData})
      if (!IsPoolBodyEmpty(PoolFile(volume, file)))
        return FAIL(kErrMalformed, "The extent pool of %s has lost a file", volume);
    if (ForgetOldPool(volume, Here()) < 0) return -1;
    if (MakePool(volume, size) < 0) return FAILED("Failed to make the extent pool of %s", volume);
  }
  const KeepRecord record;
  TEBOiSCSIVAAICreateExtentPoolUnmapBuffer(volume);
  TEBOiSCSIVAAICreateExtentPoolRod(volume);
  return 0;
}
