#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_targets.h"
#include "common/last_will.h"
#include "iscsi/iscsi_internal.h"

namespace {

// Two targets of one name would be one to initiators, with the disks of both: only one process at a time gives a name.
int Store(ISCSI_TARGET_STRUCT *target, int (*store)(ISCSI_TARGET_STRUCT *), Place caller = Here()) {
  constexpr int kPatience = 30;
  const AsRoot root;
  const ChangeLock names(Format("%s.names", kIscsiTargets.path), kPatience);
  if (names.Code()) return FAIL_AT(caller, names.Code(), "Failed to lock the names of targets, errno=%m");
  IscsiConf conf({.flags = ISCSI_LOAD_TARGETS});
  if (!conf) return FAILED("Failed to get config");
  for (const ISCSI_TARGET_STRUCT &other : conf.Targets())
    if (other.tid != target->tid && strcasecmp(other.iqn, target->iqn) == 0)
      return FAIL_AT(caller, kErrExists, "Another target has the name %s, tid:%d", target->iqn, other.tid);
  return store(target);
}

}  // namespace

int TEBOiSCSITargetCreate(ISCSI_TARGET_STRUCT *target) {
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  for (const int size : {target->recv_seg_bytes, target->send_seg_bytes})
    if (size < 512 || size >= 1 << 24) return FAIL(kErrBadParameter, "No target serves segments of %d bytes", size);
  target->tid = 0;
  if (Store(target, TEBOiSCSIConfTargetAdd) < 0)
    return FAILED("Failed to add target configuration, tid:%d", target->tid);
  return target->enabled ? TEBOiSCSITargetLoad(target) : 0;
}

int TEBOiSCSITargetUpdate(ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  LoadIscsiLunsOf(target->tid);
  std::optional<IscsiHeldTarget> held(std::in_place, target->tid);
  if (!held->IsRead()) return FAILED("Failed to get config");
  if (!held->Get()) return FAIL(kErrNotFound, "Failed to find the target, tid:%d", target->tid);
  ISCSI_TARGET_STRUCT old = *held->Get();
  const int state = TEBOiSCSITargetStatusGet(old.tid, &old);
  // Killed on the way, it would stay closed until the machine starts.
  LastWill will;
  const auto finish = [&](const LastWill::Maker &maker) {
    held.reset();  // inherited from the caller, and taken anew below
    if (!maker.WasKilled()) return;
    IscsiHeldTarget now(old.tid);
    if (IscsiTargetClose(old) < 0) return;
    TEBOiSCSIiSNSTargetDeregister(&old);
    if (now.Get() && now.Get()->enabled) TEBOiSCSITargetEnable(now.Get());
  };
  if (state != 0) will.Make(finish);
  if (Store(target, TEBOiSCSIConfTargetUpdate) < 0)
    return FAILED("Failed to update target config, tid:%d name:%s", target->tid, target->name);
  if (IscsiTargetClose(old) == 0) {
    TEBOiSCSIiSNSTargetDeregister(&old);
    if (!target->enabled || TEBOiSCSITargetEnable(target) == 0) return 0;
  }
  // It serves as before rather than not at all.
  const KeepRecord keep;
  LOG(LOG_ERR, "Failed to Enable target, tid:%d name:%s", target->tid, target->name);
  IscsiTargetClose(*target);
  if (TEBOiSCSIConfTargetUpdate(&old) == 0 && state != 0) TEBOiSCSITargetEnable(&old);
  return -1;
}
