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
  switch (TEBOiSCSIIETLIOSupport()) {
    case ISCSI_IET:
      if (TEBOiSCSIIETTargetEnable(target) < 0) return -1;
      break;
    case ISCSI_LIO: {
      IscsiMasking masking(target->tid);
      if (!masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
      if (TEBOiSCSILIOTargetEnable(target, &masking.get) < 0) return -1;
      break;
    }
    default:
      return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  }
  target->enabled = 1;
  TEBOiSCSIiSNSTargetRegister(target);
  return StoreEnabled(target->tid, true);
}

int TEBOiSCSITargetLoad(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  if (!TEBOiSCSIiSNSIsConnected()) TEBOiSCSIiSNSConnect();
  return TEBOiSCSITargetEnable(target);
}

int TEBOiSCSITargetUnload(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOiSCSITargetStatusGet(target->tid, target) == 0) return 0;
  if (TEBOiSCSIIETLIOSupport() == ISCSI_LIO)
    return TEBOiSCSILIOTargetDisallow(target) < 0 ? -1 : TEBOiSCSILIOTargetIQNRemove(target->iqn);
  ISCSI_TARGET_STRUCT copy = *target;
  copy.enabled = 0;  // as the kernel has it: the settings stay
  return TEBOiSCSIIETTargetDisable(&copy);
}

int TEBOiSCSITargetDisable(ISCSI_TARGET_STRUCT *target) {
  if (TEBOiSCSITargetUnload(target) < 0) return -1;
  target->enabled = 0;
  TEBOiSCSIiSNSTargetDeregister(target);
  return StoreEnabled(target->tid, false);
}
