#include "common/common.h"

#include <sys/stat.h>
#include <tebosdk/fs.h>

#include "iscsilun/iscsilun_internal.h"

int IscsiLunCheckFiles(const ISCSI_LUN_STRUCT *lun, Place caller) {
  if (!lun || lun->type != ISCSI_LUN_FILE || lun->rootpath[0] != '/' || !IsIscsiLunName(lun->name) || lun->bytes == 0)
    return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  return 0;
}

int IscsiLunVolumeType(const ISCSI_LUN_STRUCT &lun, Place caller) {
  constexpr uint64_t kTera = 1ULL << 40;
  const int type = TEBOFSTypeGetFromDisk(lun.rootpath);
  if (type < 0) return FAILED("Failed to get the file system of %s", lun.rootpath);
  if (lun.vaai && type == FS_EXT3)
    return FAIL_AT(caller, kErrNotSupported, "VAAI LUN do not support in ext3 filesystem type.");
  const uint64_t most = lun.vaai                              ? 4096 * kTera
                        : type == FS_EXT3                     ? 20 * kTera
                        : type == FS_EXT4 || type == FS_BTRFS ? 1000 * kTera
                                                              : UINT64_MAX;
  return lun.bytes > most ? FAIL_AT(caller, kErrNoRoom, "Not enough space.") : type;
}

std::optional<std::vector<int>> IscsiLunPieces(const ISCSI_LUN_STRUCT &lun, Place caller) {
  const std::string path = IscsiLunFolder(lun.rootpath);
  std::vector<int> pieces;
  const AsRoot root;
  if (lun.vaai) {  // a map, perhaps without a head yet
    struct stat map;
    if (lstat(IscsiLunFile(lun).c_str(), &map) == 0) return std::vector<int>{0};
    return errno == ENOENT ? std::optional(pieces)
                           : FAIL_AT(caller, kErrStat, "Failed to find the map of %s, errno=%m", lun.name);
  }
  const Dir folder(opendir(path.c_str()));
  if (!folder && errno == ENOENT) return pieces;
  if (!folder) return FAIL_AT(caller, kErrOpen, "Failed to opendir %s, errno=%m", path.c_str()), std::nullopt;
  errno = 0;
  while (const dirent *entry = readdir(folder.get())) {
    const auto file = IscsiLunFileNameOf(path, entry->d_name);
    if (file && file->lid == lun.lid && file->name == lun.name && !file->isMap &&
        file->isOfBackup == (lun.bkp_obj != 0))
      pieces.push_back(file->piece);
    errno = 0;
  }
  if (errno) return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", path.c_str()), std::nullopt;
  std::sort(pieces.begin(), pieces.end());
  return pieces;
}

std::vector<int> IscsiLunAllPieces(const ISCSI_LUN_STRUCT &lun, Place caller) {
  if (!IsIscsiVolumeMounted(lun.rootpath))
    return FAIL_AT(caller, kErrNotFound, "%s isn't mounted", lun.rootpath), std::vector<int>();
  const auto pieces = IscsiLunPieces(lun, caller);
  if (!pieces) return {};
  const int shift = IscsiPieceShift(lun);
  struct stat first {};
  const AsRoot root;
  // A map is alone, and so is a first piece that is too long: it has taken all the data.
  const bool isAlone = lun.vaai || (lstat(IscsiLunFile(lun).c_str(), &first) == 0 && (first.st_size - 1) >> shift > 0);
  const uint64_t needed = isAlone ? 1 : ((lun.bytes - 1) >> shift) + 1;
  if (pieces->size() < needed || pieces->back() + 1 != static_cast<int>(pieces->size()))
    return FAIL_AT(caller, kErrNotFound, "Files of LUN %s are missing on %s", lun.name, lun.rootpath),
           std::vector<int>();
  return *pieces;
}

int TEBOiSCSIEnumIndexNumber(const ISCSI_LUN_STRUCT *lun, int indexes[]) {
  constexpr size_t kMost = 1000;
  if (!lun || !indexes) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  const auto pieces = IscsiLunPieces(*lun);
  if (!pieces) return 0;
  const size_t count = std::min(pieces->size(), kMost);
  std::copy_n(pieces->begin(), count, indexes);
  return static_cast<int>(count);
}

int TEBOiSCSIMkdir(const char *volume) {
  if (!volume) return -1;
  const std::string path = IscsiLunFolder(volume);
  const AsRoot root;
  struct stat status;
  if (mkdir(path.c_str(), 0700) == 0 ||
      (errno == EEXIST && lstat(path.c_str(), &status) == 0 && S_ISDIR(status.st_mode)))
    return 0;
  return FAIL(kErrMakeRoot, "failed to mkdir %s, errno=%m", path.c_str());
}
