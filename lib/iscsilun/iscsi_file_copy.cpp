#include "common/common.h"

#include <sys/stat.h>
#include <tebosdk/copy.h>

#include "common/folders.h"
#include "common/iscsi/iscsi_luns.h"
#include "common/kernel/mounts.h"
#include "iscsilun/iscsilun_internal.h"

namespace {

bool IsSameFile(const std::string &a, const std::string &b) {
  struct stat one, other;
  return lstat(a.c_str(), &one) == 0 && lstat(b.c_str(), &other) == 0 && one.st_dev == other.st_dev &&
         one.st_ino == other.st_ino;
}

// Removes what a copy has made, or another name of the file that is given; what else stands there stays.
bool DropCopy(const ISCSI_LUN_STRUCT &lun, int piece, const std::string &original = "") {
  const std::string file = IscsiLunFile(lun, piece), mark = IscsiLunCopyMark(lun, piece);
  const bool isCopy = IsSameFile(file, mark) || IsSameFile(file, original);
  return (!isCopy || unlink(file.c_str()) == 0) && (unlink(mark.c_str()) == 0 || errno == ENOENT);
}

int CopyPiece(const ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, int piece, Place caller) {
  const std::string from = IscsiLunFile(old, piece), to = IscsiLunFile(lun, piece), copy = IscsiLunCopyMark(lun, piece);
  if (IsSameFile(from, to)) return FAIL_AT(caller, kErrBadParameter, "%s is the LUN itself", to.c_str());
  if (!DropCopy(lun, piece)) return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", copy.c_str());
  if (access(to.c_str(), F_OK) == 0) return FAIL_AT(caller, kErrExists, "%s holds another disk", to.c_str());
  TEBOCopyArgs options{};
  options.overwrite = -1;
  options.keepOwner = 1;
  options.progress = [](uint64_t step, uint64_t done) { TEBOiSCSI_FileProgressWrite(step, done); };
  const auto copied = [&] {
    if (TEBOFileCopy(from.c_str(), copy.c_str(), &options) < 0) return false;
    const Fd file = Open(copy.c_str(), O_RDWR | O_NOFOLLOW);
    struct stat status;
    if (!file || fstat(file.Get(), &status) != 0) return false;
    // Space that was reserved but never written isn't copied.
    if (lun.pre_alloc && (errno = posix_fallocate(file.Get(), 0, status.st_size)) != 0) return false;
    return fsync(file.Get()) == 0;
  };
  if (!copied())
    return FAIL_AT(caller, kErrCopy, "Failed to copy share to other volume:%s, szDestPath:%s, errno=%m", lun.rootpath,
                   to.c_str());
  if (link(copy.c_str(), to.c_str()) != 0)
    return FAIL_AT(caller, kErrRename, "failed to rename %s to %s, errno=%m", copy.c_str(), to.c_str());
  return 0;
}

}  // namespace

int IscsiLunSyncFolder(const ISCSI_LUN_STRUCT &lun, Place caller) {
  const std::string path = IscsiLunFolder(lun.rootpath);
  return IsSynced(path) ? 0 : FAIL_AT(caller, kErrWrite, "Failed to sync %s, errno=%m", path.c_str());
}

std::string IscsiLunCopyMark(const ISCSI_LUN_STRUCT &lun, int piece) {
  return Format("%s/.%s", IscsiLunFolder(lun.rootpath).c_str(), BaseName(IscsiLunFile(lun, piece).c_str()));
}

void IscsiLunMark(const ISCSI_LUN_STRUCT &lun) {
  const AsRoot root;
  for (const int piece : IscsiLunPieces(lun).value_or(std::vector<int>()))
    if (link(IscsiLunFile(lun, piece).c_str(), IscsiLunCopyMark(lun, piece).c_str()) != 0 && errno != EEXIST)
      LOG(LOG_WARNING, "Failed to mark %s, errno=%m", IscsiLunFile(lun, piece).c_str());
  IscsiLunSyncFolder(lun);
}

void IscsiLunDropMarks(const ISCSI_LUN_STRUCT &lun) {
  const AsRoot root;
  for (const int piece : IscsiLunPieces(lun).value_or(std::vector<int>())) unlink(IscsiLunCopyMark(lun, piece).c_str());
}

void IscsiLunDropCopies(const ISCSI_LUN_STRUCT &lun) {
  const KeepRecord record;
  const AsRoot root;
  const auto mounts = ReadMounts();
  if (lun.type != ISCSI_LUN_FILE || !mounts) return;
  std::vector<std::string> names = NotedIscsiLunNames(lun.lid);
  names.emplace_back(lun.name);
  for (const Mount &mount : *mounts)
    for (const std::string &name : names) {
      ISCSI_LUN_STRUCT copy = lun;
      if (!mount.path.starts_with("/volume") || !CopyText(copy.rootpath, sizeof copy.rootpath, mount.path) ||
          !CopyText(copy.name, sizeof copy.name, name) || IscsiLunFile(copy) == IscsiLunFile(lun))
        continue;
      const auto isThere = [&copy](int piece) {
        return access(IscsiLunCopyMark(copy, piece).c_str(), F_OK) == 0 ||
               access(IscsiLunFile(copy, piece).c_str(), F_OK) == 0;
      };
      int piece = 0;
      while (isThere(piece)) piece++;
      while (piece-- > 0)
        DropCopy(copy, piece, IscsiLunFile(lun, piece));  // the first one last: it leads to the others
    }
}

int TEBOiSCSIFileCopy(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old) {
  if (IscsiLunCheckFiles(lun) < 0 || IscsiLunCheckFiles(old) < 0 || IscsiLunVolumeType(*lun) < 0) return -1;
  if (old->vaai) return FAIL(kErrNotSupported, "The data of LUN %s is in the pool of %s", old->name, old->rootpath);
  const AsRoot root;
  const std::vector<int> pieces = IscsiLunAllPieces(*old);
  if (pieces.empty()) return -1;
  if (TEBOiSCSIMkdir(lun->rootpath) < 0) return FAILED("failed to mkdir @iSCSI on %s", lun->rootpath);
  IscsiLunCountAnew(old->bytes);
  int piece = 0;
  while (piece < static_cast<int>(pieces.size()) && CopyPiece(*lun, *old, piece, Here()) == 0) piece++;
  if (piece == static_cast<int>(pieces.size()) && IscsiLunSyncFolder(*lun) == 0) return 0;
  const KeepRecord record;
  for (; piece >= 0; piece--) DropCopy(*lun, piece);
  return -1;
}

int TEBOiSCSIFileRename(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old) {
  if (IscsiLunCheckFiles(lun) < 0 || IscsiLunCheckFiles(old) < 0) return -1;
  if (IscsiLunFile(*lun) == IscsiLunFile(*old)) return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const std::vector<int> pieces = IscsiLunAllPieces(*old);
  if (pieces.empty()) return -1;
  const auto rename = [&](int piece) -> int {
    const std::string from = IscsiLunFile(*old, piece), to = IscsiLunFile(*lun, piece);
    // An interrupted try may have been here.
    if (link(from.c_str(), to.c_str()) == 0 || (errno == EEXIST && IsSameFile(from, to))) return 0;
    return FAIL(kErrRename, "failed to rename %s to %s, errno=%m", from.c_str(), to.c_str());
  };
  int piece = 0;
  while (piece < static_cast<int>(pieces.size()) && rename(piece) == 0) piece++;
  if (piece == static_cast<int>(pieces.size()) && IscsiLunSyncFolder(*lun) == 0) return 0;
  const KeepRecord record;
  while (piece-- > 0) unlink(IscsiLunFile(*lun, piece).c_str());
  return -1;
}
