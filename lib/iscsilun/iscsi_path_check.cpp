#include "common/common.h"

#include <sys/statvfs.h>
#include <tebosdk/volume.h>

#include "iscsilun/iscsilun_internal.h"

int TEBOiSCSIPathCheck(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old, uint32_t changes) {
  if (!lun || !old || !(changes & (ISCSI_LUN_MOVED | ISCSI_LUN_GROWN))) return 0;
  if (lun->pre_alloc != old->pre_alloc)
    return FAIL(kErrBadParameter, "lid:%d blPreAlloc between old and new are NOT The same", lun->lid), 0;
  if (TEBOMountVolInfoGet(lun->rootpath, nullptr) < 0) return 0;
  struct statvfs volume;
  if (statvfs(lun->rootpath, &volume) != 0)
    return FAIL(errno == ENOENT ? kErrNotFound : kErrQuery, "Failed to statfs %s: errno=%m", lun->rootpath), 0;
  if (!(changes & ISCSI_LUN_MOVED) && !lun->pre_alloc) return 1;
  const uint64_t needed = changes & ISCSI_LUN_MOVED ? lun->bytes : lun->bytes - old->bytes,
                 free = static_cast<uint64_t>(volume.f_frsize) * volume.f_bavail;
  return free >= needed ? 1 : (RECORD(kErrNoSpace), 0);
}
