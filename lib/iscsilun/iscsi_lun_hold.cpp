#include <poll.h>
#include <tebosdk/iscsikernel.h>

#include "iscsilun/iscsilun_internal.h"

IscsiLunHold::IscsiLunHold(int lid, Place caller) : lid_(lid) {
  constexpr int kPatience = 10;
  const AsRoot root;
  lock_.emplace(IscsiLunLock(lid), kPatience);
  if (lock_->Code()) FAIL_AT(caller, lock_->Code(), "Another operation works on lid:%d", lid);
}

// The process that watches over the targets: should the one that closed them be killed, it opens them. It also does when
// the change takes longer than initiators wait: then they miss this LUN alone.
void IscsiLunHold::Watch(int parent, IscsiStoredLun &stored) {
  constexpr int kPatience = 30'000;
  setsid();  // who kills the caller's group leaves it alone
  TLIBCFileCloseLock();
  lock_.reset();
  pollfd end = {.fd = parent, .events = POLLIN, .revents = 0};
  if (poll(&end, 1, TEBOiSCSIIETLIOSupport() == ISCSI_LIO ? kPatience : -1) == 0) {
    for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
      if (states_[mapping.tid] == 1) TEBOiSCSILIOTargetAllow(mapping.target_record);
    poll(&end, 1, -1);
  }
  char done;
  if (read(parent, &done, 1) == 0) TEBOiSCSILunAssociateTargetEnable(states_, lid_);
  _exit(0);
}

int IscsiLunHold::TakeAway(IscsiStoredLun &stored) {
  if (!IscsiLunIsUp(stored)) return 0;
  for (const ISCSI_MAPPING_OBJECT &mapping : stored.Mappings())
    states_[mapping.tid] = (TEBOiSCSITargetStatusGet(mapping.tid, mapping.target_record) & kIscsiOpen) != 0;
  int ends[2];
  if (pipe2(ends, O_CLOEXEC) != 0) return FAIL(kErrFork, "Failed to make a pipe, errno=%m");
  const Fd out(ends[0]);
  guard_.Reset(ends[1]);
  const pid_t child = TLIBCProcForkChildNoWait();
  if (child == 0) {
    guard_.Reset();
    Watch(out.Get(), stored);
  }
  if (child < 0) return FAILED("Failed to fork, errno=%m");
  isAway_ = true;
  if (TEBOiSCSILunAssociateTargetDisable(states_, lid_) < 0)
    return FAILED("Failed to Disable Target before Lun :%d update", lid_);
  return IscsiLunTakeDown(stored) < 0 ? FAILED("Failed to Unload Lun, lid:%d", lid_) : 0;
}

int IscsiLunHold::BringBack() {
  if (!std::exchange(isAway_, false)) return 0;
  const int result = TEBOiSCSILunAssociateTargetEnable(states_, lid_);
  if (result < 0) LOG(LOG_ERR, "Failed to Re-Enable Target before Lun :%d update", lid_);
  WriteAll(guard_.Get(), "\n");
  guard_.Reset();
  return result;
}
