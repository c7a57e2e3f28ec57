#include "common/common.h"

#include <sys/stat.h>
#include <tebosdk/iscsipool.h>

#include "iscsilun/iscsilun_internal.h"

namespace {

int CreateMap(ISCSI_LUN_STRUCT &lun, Place caller) {
  const uint32_t extentSize = static_cast<uint32_t>(std::max(lun.extent_size, 0));  // of a pool that is to be made
  const std::string map = IscsiLunFile(lun);
  uint64_t reached;
  if (TEBOiSCSIVAAICreateExtentPoolFilesEx(lun.rootpath, &extentSize) < 0)
    return LogLine(LOG_ERR, caller.file, caller.line, "Failed to add pool file on '%s'", lun.rootpath), -1;
  if (TEBOiSCSIVAAIFileTrunc(map.c_str(), lun.bytes, &reached, &lun) == 0) return 0;
  return LogLine(LOG_ERR, caller.file, caller.line, "Failed to TRUNC %s(VAAI LUN)", map.c_str()), -1;
}

}  // namespace

int TEBOiSCSIFileCreate(ISCSI_LUN_STRUCT *lun) {
  int mode;
  if (IscsiLunCheckFiles(lun) < 0) return -1;
  const int type = IscsiLunVolumeType(*lun);
  if (type < 0) return -1;
  if (TEBOiSCSIFileTruncModeGet(lun->pre_alloc, type, &mode) < 0)
    return FAILED_BY("Failed to get iSCSI file truncate mode");
  if (TEBOiSCSIMkdir(lun->rootpath) < 0) return FAILED("Failed to mkdir %s", lun->rootpath);

  if (lun->vaai) return CreateMap(*lun, Here());

  const AsRoot root;
  const uint64_t piece = 1ULL << IscsiPieceShift(*lun);
  struct stat first;
  // A first piece that is too long has taken all the data: it goes on alone.
  const bool isAlone = lstat(IscsiLunFile(*lun).c_str(), &first) == 0 && static_cast<uint64_t>(first.st_size) > piece;
  uint64_t sum = 0;
  for (int i = 0; sum < lun->bytes; i++) {
    const std::string path = IscsiLunFile(*lun, i);
    const uint64_t rest = lun->bytes - sum, planned = isAlone ? rest : std::min(rest, piece);
    uint64_t reached = 0;
    struct stat there;
    const bool isNew = lstat(path.c_str(), &there) != 0 && errno == ENOENT;
    const int result = TEBOiSCSIFileTrunc(path.c_str(), planned, &reached, mode);
    sum += reached;
    if (result == 0) continue;
    LOG(LOG_ERR, "Failed to TRUNC %s, request size %llu, final size: %llu", path.c_str(),
        static_cast<unsigned long long>(lun->bytes), static_cast<unsigned long long>(reached));
    if (reached == 0 && isNew) {  // an old one that couldn't be opened has all the data
      const KeepRecord record;
      unlink(path.c_str());
    }
    if (sum == 0 || reached >= planned) return -1;
    LOG(LOG_WARNING, "Warning: not enough space, update size from 0x%llx to 0x%llx.",
        static_cast<unsigned long long>(lun->bytes), static_cast<unsigned long long>(sum));
    lun->bytes = sum;
    return TEBOiSCSIConfLunUpdate(lun);
  }
  return 0;
}
