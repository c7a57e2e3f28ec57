#include <tebosdk/iscsikernel.h>

#include "iscsi/iscsi_internal.h"

namespace {

// Whether the target is started with the machine.
int StoreEnabled(int tid, bool enabled, Place caller = Here()) {
  const IscsiLock lock(kIscsiTargets, caller);
  const AsRoot root;
  if (lock && TLIBCFileSetSectionValue(kIscsiTargets.path, Format("iSCSI_T%d", tid).c_str(), "enabled",
                                       IscsiYesNo(enabled), nullptr) >= 0)
    return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to update Enabled feature, tid:%d", tid);
  return -1;
}

}  // namespace

int TEBOiSCSITargetEnable(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  const int type = TEBOiSCSIIETLIOSupport();
  if (type == ISCSI_NONE) return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  if (type != ISCSI_LIO)
    return FAIL(kErrNotSupported, "Failed to enable tid:%d in iscsitrg type %d", target->tid, type);
  IscsiMasking masking(target->tid);
  if (!masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
  if (TEBOiSCSILIOTargetEnable(target, &masking.get) < 0) return -1;
  target->enabled = 1;
  return StoreEnabled(target->tid, true);
}

int TEBOiSCSITargetLoad(ISCSI_TARGET_STRUCT *target) { return TEBOiSCSITargetEnable(target); }

int TEBOiSCSITargetUnload(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOiSCSITargetStatusGet(target->tid, target) == 0) return 0;
  return TEBOiSCSILIOTargetDisallow(target) < 0 ? -1 : TEBOiSCSILIOTargetIQNRemove(target->iqn);
}

int TEBOiSCSITargetDisable(ISCSI_TARGET_STRUCT *target) {
  if (TEBOiSCSITargetUnload(target) < 0) return -1;
  target->enabled = 0;
  return StoreEnabled(target->tid, false);
}
