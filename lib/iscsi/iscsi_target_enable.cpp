#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_targets.h"
#include "iscsi/iscsi_internal.h"

namespace {

int Open(ISCSI_TARGET_STRUCT &target) {
  switch (TEBOiSCSIIETLIOSupport()) {
    case ISCSI_IET:
      return TEBOiSCSIIETTargetEnable(&target);
    case ISCSI_LIO: {
      IscsiMasking masking(target.tid);
      if (!masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target.tid, target.iqn);
      return TEBOiSCSILIOTargetEnable(&target, &masking.get);
    }
    default:
      return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  }
}

// The target that a caller's record means; nothing, recorded, when there is none.
ISCSI_TARGET_STRUCT *Meant(const ISCSI_TARGET_STRUCT &target, IscsiHeldTarget &held, Place caller = Here()) {
  ISCSI_TARGET_STRUCT *stored = held.Get();
  if (!stored && held.IsRead()) FAIL_AT(caller, kErrNotFound, "Failed to find the target, tid:%d", target.tid);
  return stored && CheckIscsiName(target, *stored, caller) == 0 ? stored : nullptr;
}

}  // namespace

int TEBOiSCSITargetEnable(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  if (TEBOiSCSIIETLIOSupport() == ISCSI_NONE) return LOG(LOG_ERR, "Failed, None supported iscsitrg type"), 0;
  LoadIscsiLunsOf(target->tid);
  IscsiHeldTarget held(target->tid);
  ISCSI_TARGET_STRUCT *stored = Meant(*target, held);
  if (!stored || Open(*stored) < 0) return -1;
  target->enabled = 1;
  TEBOiSCSIiSNSTargetRegister(stored);
  return StoreIscsiTargetEnabled(target->tid, true);
}

int TEBOiSCSITargetLoad(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  if (!TEBOiSCSIiSNSIsConnected()) TEBOiSCSIiSNSConnect();
  return TEBOiSCSITargetEnable(target);
}

int IscsiTargetClose(ISCSI_TARGET_STRUCT &target) {
  if (TEBOiSCSITargetStatusGet(target.tid, &target) == 0) return 0;
  if (TEBOiSCSIIETLIOSupport() == ISCSI_LIO)
    return TEBOiSCSILIOTargetDisallow(&target) < 0 ? -1 : TEBOiSCSILIOTargetIQNRemove(target.iqn);
  ISCSI_TARGET_STRUCT copy = target;
  copy.enabled = 0;  // as the kernel has it: the settings stay
  return TEBOiSCSIIETTargetDisable(&copy);
}

int TEBOiSCSITargetUnload(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiHeldTarget held(target->tid);
  ISCSI_TARGET_STRUCT *stored = Meant(*target, held);
  return stored ? IscsiTargetClose(*stored) : -1;
}

int TEBOiSCSITargetDisable(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  IscsiHeldTarget held(target->tid);
  ISCSI_TARGET_STRUCT *stored = Meant(*target, held);
  if (!stored || IscsiTargetClose(*stored) < 0) return -1;
  target->enabled = 0;
  TEBOiSCSIiSNSTargetDeregister(stored);
  return StoreIscsiTargetEnabled(target->tid, false);
}
