#include "common/common.h"

#include "common/iscsi/iscsi_targets.h"
#include "iscsi/iscsi_internal.h"

int TEBOiSCSITargetRemove(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiHeldTarget held(target->tid);
  if (!held.IsRead()) return FAILED("Failed to get config");
  ISCSI_TARGET_STRUCT *stored = held.Get();
  if (!stored) return IscsiTargetForget(target->tid);  // an earlier removal may have left its mappings
  if (CheckIscsiName(*target, *stored) < 0) return -1;
  const int state = TEBOiSCSITargetStatusGet(stored->tid, stored);
  // Once its section is gone there is no such target. What it leaves behind goes now, or before the next of this id comes.
  if (IscsiTargetClose(*stored) == 0 && TEBOiSCSIConfTargetRemove(stored) == 0) return IscsiTargetForget(stored->tid);
  const KeepRecord keep;
  LOG(LOG_ERR, "Failed to remove target config, tid:%d name:%s", stored->tid, stored->name);
  const IscsiConf left({.flags = ISCSI_LOAD_TARGETS | ISCSI_BY_TID, .tid = stored->tid});
  if (left && left.target_count && (state & kIscsiOpen)) TEBOiSCSITargetEnable(stored);
  return -1;
}
