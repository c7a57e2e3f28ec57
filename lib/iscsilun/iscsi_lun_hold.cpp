#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "iscsilun/iscsilun_internal.h"

namespace {

std::string ClosedBy(int lid) { return kIscsiClosedTargets + std::to_string(lid); }

int NoteClosed(int lid, const int (&states)[ISCSI_MAX_TID + 1]) {
  std::string text;
  for (int tid = 1; tid <= ISCSI_MAX_TID; tid++)
    if (states[tid] == 1) text += std::to_string(tid) + "\n";
  const int code = text.empty() ? 0 : ReplaceFile(ClosedBy(lid), text);
  return code ? FAIL(code, "Failed to write %s, errno=%m", ClosedBy(lid).c_str()) : 0;
}

int OpenAgain(int lid, int (&states)[ISCSI_MAX_TID + 1]) {
  return TEBOiSCSIIETLIOSupport() == ISCSI_IET ? IscsiLunOpenClosedTargets(lid)
                                               : TEBOiSCSILunAssociateTargetEnable(states, lid);
}

}  // namespace

std::vector<int> IscsiLunsWithClosedTargets() {
  std::vector<int> lids;
  for (const std::string &note : Glob(Format("%s*", kIscsiClosedTargets)).value_or(std::vector<std::string>()))
    if (const auto lid = ParseNumber(note.substr(strlen(kIscsiClosedTargets)))) lids.push_back(*lid);
  return lids;
}

int IscsiLunOpenClosedTargets(int lid) {
  const AsRoot root;
  const std::string text = ReadFile(ClosedBy(lid)).value_or("");
  int states[ISCSI_MAX_TID + 1] = {};
  for (const std::string_view line : Split(text, "\n"))
    if (const int tid = ParseNumber(line).value_or(0); tid >= 1 && tid <= ISCSI_MAX_TID) states[tid] = 1;
  const int result = TEBOiSCSILunAssociateTargetEnable(states, lid);
  if (result == 0 || IscsiConf({.flags = ISCSI_LOAD_TARGETS})) unlink(ClosedBy(lid).c_str());  // else nobody has tried
  return result;
}

IscsiLunHold::IscsiLunHold(int lid, Place caller) : lid_(lid) {
  constexpr int kPatience = 10;
  const AsRoot root;
  IscsiLunForgetDeadProgress();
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
    if (maker.WasKilled()) OpenAgain(lid_, states_);
  };
  if (TEBOiSCSIIETLIOSupport() == ISCSI_IET && NoteClosed(lid_, states_) < 0) return -1;
  if (will_.Make(watch) < 0) return -1;
  isAway_ = true;
  if (TEBOiSCSILunAssociateTargetDisable(states_, lid_) < 0)
    return FAILED("Failed to Disable Target before Lun :%d update", lid_);
  return IscsiLunTakeDown(stored) < 0 ? FAILED("Failed to Unload Lun, lid:%d", lid_) : 0;
}

int IscsiLunHold::BringBack() {
  if (!std::exchange(isAway_, false)) return 0;
  const int result = OpenAgain(lid_, states_);
  if (result == 0) return will_.Revoke(), 0;
  LOG(LOG_ERR, "Failed to Re-Enable Target before Lun :%d update", lid_);
  will_.Execute();  // it may succeed where this process has no file or lock left
  return -1;
}
