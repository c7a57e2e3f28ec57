#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/space.h>

#include "base/change.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "common/kernel/mounts.h"
#include "common/spaces/space_records.h"
#include "iscsi/iscsi_internal.h"

namespace {

// How an initiator that partitioned a LUN saw its blocks: the table's header is the second one.
int BlockSizeOf(const std::string &path) {
  constexpr int kSmall = 512, kLarge = 4096;
  constexpr std::string_view kHeader = "EFI PART";
  const AsRoot root;
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW);
  const auto isAt = [&](off_t place) {
    char bytes[kHeader.size()];
    return file && pread(file.Get(), bytes, sizeof bytes, place) == sizeof bytes &&
           std::string_view(bytes, sizeof bytes) == kHeader;
  };
  return !isAt(kSmall) && isAt(kLarge) ? kLarge : kSmall;
}

// Whether another volume has the same file, written to later: a LUN that moved may have left its old one, on a volume that
// could only be read.
bool HasLaterCopy(const std::string &volume, const char *file, const struct stat &status) {
  const auto isBefore = [](const timespec &a, const timespec &b) {
    return std::pair(a.tv_sec, a.tv_nsec) < std::pair(b.tv_sec, b.tv_nsec);
  };
  const auto mounts = ReadMounts();
  if (!mounts) return true;  // nobody knows
  for (const Mount &mount : *mounts) {
    struct stat other;
    if (!mount.path.starts_with("/volume") || mount.path == volume ||
        lstat((IscsiLunFolder(mount.path) + "/" + file).c_str(), &other) != 0 || !S_ISREG(other.st_mode))
      continue;
    if (isBefore(status.st_mtim, other.st_mtim) ||
        (!isBefore(other.st_mtim, status.st_mtim) && isBefore(status.st_ctim, other.st_ctim)))
      return true;
  }
  return false;
}

// The record of a LUN whose first file was found; nothing when there is one of its number, or the file tells too little.
std::optional<ISCSI_LUN_STRUCT> RecordOf(const IscsiLunFileName &file, const char *volume, IscsiConf &known) {
  for (const ISCSI_LUN_STRUCT &lun : known.Luns()) {
    if (lun.lid != file.lid) continue;
    if (file.name != lun.name)
      LOG(LOG_ERR, "lid:%d found, but name:%s NOT match in config. Abort restore.", lun.lid, file.name.c_str());
    else if (strcmp(lun.rootpath, volume) != 0)
      LOG(LOG_ERR, "lid:%d found, but path:%s NOT match in config. Abort restore.", lun.lid, volume);
    return std::nullopt;
  }
  ISCSI_LUN_STRUCT lun{};
  lun.lid = file.lid;
  lun.type = ISCSI_LUN_FILE;
  lun.vaai = file.isMap;
  lun.pre_alloc = !file.isMap;
  struct stat status;
  if (!CopyText(lun.name, sizeof lun.name, file.name) || !CopyText(lun.rootpath, sizeof lun.rootpath, volume) ||
      lstat(IscsiLunFile(lun).c_str(), &status) != 0 || !S_ISREG(status.st_mode))
    return std::nullopt;
  if (TEBOiSCSILunSizeGet(&lun, &lun.bytes) < 0)
    return FAILED("Failed to get lun size, lid:%d name:%s path:%s", lun.lid, lun.name, volume), std::nullopt;
  if (lun.bytes == 0) return std::nullopt;  // one that was never made
  lun.blocksize = file.isMap ? 512 : BlockSizeOf(IscsiLunFile(lun));
  return lun;
}

// Initiators know a disk by its serial number, which follows from the LUN's name: another one of that name gets a new one.
int Add(ISCSI_LUN_STRUCT &lun) {
  const int others = TEBOiSCSIIsLunNameExist(lun.name);
  if (IscsiLunForgetMappings(lun.lid) < 0) return -1;
  if (others <= 0) return others < 0 ? -1 : TEBOiSCSIConfLunAdd(&lun);
  ISCSI_LUN_STRUCT renamed = lun;
  if (TEBOiSCSIUnusedLunNameFind(lun.name, renamed.name, sizeof renamed.name) < 0 ||
      TEBOiSCSIFileRename(&renamed, &lun) < 0)
    return -1;
  const int result = TEBOiSCSIConfLunAdd(&renamed);
  const KeepRecord record;
  TEBOiSCSIFileRemove(result == 0 ? &lun : &renamed);  // the other name of its files
  return result;
}

}  // namespace

int TEBOiSCSIConfRestoreFile(const char *volume) {
  if (!volume) return FAIL(kErrBadParameter, "Bad parameters");
  if (!IsIscsiVolumeMounted(volume)) return 0;
  const std::string folder = IscsiLunFolder(volume);
  const AsRoot root;
  const Dir entries(opendir(folder.c_str()));
  if (!entries)
    return errno == ENOENT || errno == ENOTDIR ? 0 : FAIL(kErrOpen, "Failed to opendir %s, errno=%m", folder.c_str());
  const ChangeLock ids(IscsiLunLock(0), 30);  // nobody else gives one to a new LUN meanwhile
  if (ids.Code()) return FAIL(ids.Code(), "Failed to lock the settings of LUNs, errno=%m");
  IscsiConf known({.flags = ISCSI_LOAD_LUNS});
  if (!known) return 0;
  std::vector<std::pair<time_t, IscsiLunFileName>> files;
  while (const dirent *entry = readdir(entries.get())) {
    auto file = IscsiLunFileNameOf(folder, entry->d_name);
    struct stat status;
    if (file && file->piece == 0 && !file->isOfBackup && IsIscsiLid(file->lid) &&
        fstatat(dirfd(entries.get()), entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0 &&
        !HasLaterCopy(volume, entry->d_name, status))
      files.emplace_back(status.st_mtime, std::move(*file));
  }
  // What an unfinished removal left may have the id of a later LUN, which was written to last.
  std::sort(files.begin(), files.end(), [](const auto &a, const auto &b) { return a.first > b.first; });
  std::vector<int> restored;
  for (const auto &[time, file] : files) {
    if (std::find(restored.begin(), restored.end(), file.lid) != restored.end()) {
      LOG(LOG_ERR, "lid:%d is restored already, not as %s", file.lid, file.name.c_str());
      continue;
    }
    if (!RecordOf(file, volume, known)) continue;
    // One that the settings don't have may be going this moment: its files would soon be gone, too.
    const ChangeLock held(IscsiLunLock(file.lid), 10);
    IscsiConf now({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = file.lid});
    auto lun = held.Code() == 0 && now ? RecordOf(file, volume, now) : std::nullopt;
    if (!lun) continue;
    if (Add(*lun) == 0)
      restored.push_back(lun->lid);
    else
      LOG(LOG_ERR, "Failed to add lun configuration, lid:%d", lun->lid);
  }
  return static_cast<int>(restored.size());
}

int TEBOiSCSIConfRestoreBlock(SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  const char *device = *space->topPath ? space->topPath : space->path;
  ISCSI_LUN_STRUCT lun{};
  lun.type = ISCSI_LUN_BLOCK;
  lun.pre_alloc = 1;
  CopyText(lun.rootpath, sizeof lun.rootpath, device);
  const AsRoot root;
  const ChangeLock ids(IscsiLunLock(0), 30);  // nobody else gives one to a new LUN meanwhile
  if (ids.Code()) return FAIL(ids.Code(), "Failed to lock the settings of LUNs, errno=%m");
  // A LUN that lies there keeps its disk, whatever its name: its space may be getting another one, or wait for its own. Two
  // would write over each other.
  IscsiConf known({.flags = ISCSI_LOAD_LUNS});
  if (!known) return FAILED("Failed to get lun config.");
  for (const ISCSI_LUN_STRUCT &other : known.Luns())
    if (strcmp(other.rootpath, device) == 0 || strcmp(other.rootpath, space->path) == 0) return 0;
  SpaceInfo now;  // it may have got another name since the spaces were listed, or be going after its LUN
  if (TEBOSpaceInfoGet(space->path, Out(now)) == 1 &&
      (strcmp(now->reference, space->reference) != 0 || now->status & SPACE_STATUS_TASK_LOCKED))
    return 0;
  const int isTaken = TEBOiSCSIIsLunNameExist(space->reference);
  if (isTaken < 0) return -1;
  if (!isTaken)
    CopyText(lun.name, sizeof lun.name, space->reference);
  else if (TEBOiSCSIUnusedLunNameFind(space->reference, lun.name, sizeof lun.name) < 0)
    return FAILED("Failed to find unused name for [%s]", space->reference);
  uint64_t sectors = 0;
  const int result = DiskSizeGet(device, &sectors);
  if (result <= 0) return FAILED("Failed to get [%s] size. ret = %d", device, result);
  lun.bytes = sectors * 512;
  lun.blocksize = BlockSizeOf(device);
  if (TEBOiSCSIConfLunAdd(&lun) < 0) return FAILED("Failed to add lun configuration, lid:%d", lun.lid);
  if (!isTaken || TEBOSpaceReferencePathChg(space, lun.name, 1) == 0) return 1;
  const KeepRecord keep;
  LOG(LOG_ERR, "Failed to change reference path to lun:%s of space path %s", lun.name, device);
  if (TEBOiSCSIConfLunRemove(&lun) < 0)
    LOG(LOG_ERR, "Failed to rollback lid:%d name:%s from Lun configuration", lun.lid, lun.name);
  return -1;
}
