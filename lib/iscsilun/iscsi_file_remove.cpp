#include "common/common.h"

#include <sys/stat.h>

#include "iscsilun/iscsilun_internal.h"

// The first piece goes last: as long as anything is left, the LUN can be found.
int TEBOiSCSIFileRemove(const ISCSI_LUN_STRUCT *lun) {
  // Older releases made some whose names are refused today.
  if (!lun || lun->type != ISCSI_LUN_FILE || lun->rootpath[0] != '/' || !*lun->name || strchr(lun->name, '/'))
    return FAIL(kErrBadParameter, "Bad parameters");
  const AsRoot root;
  const auto pieces = IscsiLunPieces(*lun);
  if (!pieces) return -1;
  struct stat map;
  if (lun->vaai && lstat(IscsiLunFile(*lun).c_str(), &map) == 0 && map.st_nlink == 1 &&
      !IsPoolBodyEmpty(IscsiLunFile(*lun)))
    return FAIL(kErrNotSupported, "Only the map of LUN %s knows where its data is", lun->name);
  for (auto piece = pieces->rbegin(); piece != pieces->rend(); ++piece) {
    const std::string path = IscsiLunFile(*lun, *piece);
    struct stat file;
    const uint64_t size =
        lstat(path.c_str(), &file) == 0 && S_ISREG(file.st_mode) ? static_cast<uint64_t>(file.st_size) : 0;
    if (unlink(path.c_str()) != 0 && errno != ENOENT)
      return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", path.c_str());
    // The LUN is gone without it: a mark alone is nothing.
    const std::string mark = IscsiLunCopyMark(*lun, *piece);
    if (unlink(mark.c_str()) != 0 && errno != ENOENT) LOG(LOG_ERR, "Failed to remove %s, errno=%m", mark.c_str());
    TEBOiSCSIFileProgressUpdate(size, lun->lid);
  }
  return 0;
}
