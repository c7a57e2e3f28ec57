#include "group/group_internal.h"

int TEBOGroupDbGetFreeGid(GROUP_DB *db, uint32_t *gid) {
  if (INVALID(!db || !gid)) return -1;
  const auto found = FreeId(db->gid, kCurrentGid, kFirstGid, kLastGid, kErrNoFreeGid);
  if (!found) return -1;
  *gid = *found;
  return 0;
}

int TEBOGroupDbDump(GROUP_DB *db) {
  if (INVALID(!db)) return -1;
  const AsRoot root;
  if (!root) return FAIL(kErrPermission, "seteuid(0) failed (%m)");
  const AccountFilesLock lock;
  if (!lock) return -1;
  const auto gid = LastIdGet(db->gid, kCurrentGid);
  const auto groups = ReadFile(kGroup), descriptions = ReadFile(kGroupDesc);
  if (!gid) return FAILED_BY("Failed to dump group DB");
  if (!groups || !descriptions) return FAIL(kErrOpen, "Failed to open %s, errno=%m", groups ? kGroupDesc : kGroup);
  const LineChanges(&changes)[4] = db->changes->lines;
  if (ReplaceTogether(kGroupCaches.journal,
                      {{kGroup, WithIndex(changes[kGroupLines].Apply(*groups), kGidIndex, *gid), 0644},
                       {kGroupDesc, changes[kGroupDescLines].Apply(*descriptions), 0644}}) < 0)
    return FAILED_BY("Failed to dump group DB");
  *db->changes = {};
  if (TEBOGroupDbSyncTimeSet(db) < 0) LOG(LOG_ERR, "TEBOGroupDbSyncTimeSet failed");  // then they are built anew
  return 0;
}
