#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "iscsilun/iscsilun_internal.h"

IscsiLunHold::IscsiLunHold(int lid, Place caller) : lid_(lid) {
  constexpr int kPatience = 10;
  const AsRoot root;
  lock_.emplace(IscsiLunLock(lid), kPatience);
  if (lock_->Code()) FAIL_AT(caller, lock_->Code(), "Another operation works on lid:%d", lid);
}

int IscsiLunHold::TakeAway(IscsiStoredLun &stored) {
  if (!IscsiLunIsUp(stored)) return 0;
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    states_[mapping.tid] = (TEBOiSCSITargetStatusGet(mapping.tid, mapping.target_record) & kIscsiOpen) != 0;
  // Should this process be killed, another one opens the targets. It also does when the change takes longer than initiators
  // wait: then they miss this LUN alone.
  const auto watch = [&](const LastWill::Maker &maker) {
    constexpr int kPatience = 30'000;
    lock_.reset();
    if (TEBOiSCSIIETLIOSupport() == ISCSI_LIO && maker.IsAtWorkAfter(kPatience))
      for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
        if (states_[mapping.tid] == 1) TEBOiSCSILIOTargetAllow(mapping.target_record);
    if (maker.WasKilled()) TEBOiSCSILunAssociateTargetEnable(states_, lid_);
  };
  if (will_.Make(watch) < 0) return -1;
  isAway_ = true;
  if (TEBOiSCSILunAssociateTargetDisable(states_, lid_) < 0)
    return FAILED("Failed to Disable Target before Lun :%d update", lid_);
  return IscsiLunTakeDown(stored) < 0 ? FAILED("Failed to Unload Lun, lid:%d", lid_) : 0;
}

int IscsiLunHold::BringBack() {
  if (!std::exchange(isAway_, false)) return 0;
  const int result = TEBOiSCSILunAssociateTargetEnable(states_, lid_);
  if (result == 0) return will_.Revoke(), 0;
  LOG(LOG_ERR, "Failed to Re-Enable Target before Lun :%d update", lid_);
  will_.Execute();  // it may succeed where this process has no file or lock left
  return -1;
}
