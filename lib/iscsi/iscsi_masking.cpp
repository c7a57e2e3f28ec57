/*
 * Creates, removes and changes the rights of initiators on a target, in the settings and in the
 * kernel's LIO tree. The public calls become root and go through Apply, which holds the target,
 * checks the whole array against the stored initiators and then runs Create, Remove or Update for
 * each entry in turn. These order their two writes so that a failure halfway leaves no initiator
 * with more access than the settings give. An entry that fails ends the run, and the entries
 * before it stay changed.
 */
#include "common/common.h"

#include <tebosdk/iscsikernel.h>

#include "common/iscsi/iscsi_targets.h"
#include "iscsi/iscsi_internal.h"

namespace {

enum class Change { kCreate, kRemove, kUpdate };

// The directory of an initiator in the kernel's tree. The name is lowered because the path must
// match the kernel's spelling: "iqn.x:PC" is found under acls/iqn.x:pc.
std::string NodeOf(const ISCSI_TARGET_STRUCT &target, const ISCSI_ACL_STRUCT &acl) {
  return IscsiGroup(target.iqn) + "/acls/" + IscsiLower(acl.initiator);
}

// An initiator of a loaded target: its LUNs with their rights, then what it must know to get in.
int CreateInKernel(ISCSI_TARGET_STRUCT *target, ISCSI_ACL_STRUCT *acl) {
  if (TEBOiSCSILIOTargetNodeACLAdd(target->iqn, 0, acl->initiator) < 0) return FAILED("Failed to add ACL node");
  IscsiConf conf({.flags = 0x7201, .tid = target->tid});
  if (!conf) return FAILED("Failed to get config");
  for (const ISCSI_MAPPING_OBJECT &mapping : conf.Mappings()) {
    // A mapping that is only in the settings has no LUN in the kernel to which a right could be
    // tied, so it is passed over.
    if (TEBOiSCSIMappingStatusGet(mapping.tid, mapping.lid, &mapping) == 0) continue;
    if (TEBOiSCSILIOTargetLunACLInitiatorAdd(target->iqn, 0, acl->initiator, mapping.lun) < 0 ||
        TEBOiSCSILIOTargetLunInitiatorRW(target->iqn, 0, acl, mapping.lun) < 0)
      return FAILED("Failed to add ACL initiator");
  }
  return TEBOiSCSILIOTargetMaskingsChapAuthAdd(target, 0);
}

// The settings come first. If the kernel then refuses, both are undone, so that the same initiator
// can be created again without being reported as existing.
int Create(ISCSI_TARGET_STRUCT *target, ISCSI_ACL_STRUCT *acl) {
  if (TEBOiSCSIConfACLAdd(acl->tid, acl->initiator, acl->authority) < 0) return FAILED("Failed to add config of ACL");
  // Without a target, or with one that is not loaded, there is nothing to do in the kernel and the
  // settings are enough.
  if (!target || TEBOiSCSITargetStatusGet(target->tid, target) == 0 || CreateInKernel(target, acl) == 0) return 0;
  const KeepRecord keep;
  TEBOiSCSILIOTargetNodeACLRemove(target->iqn, 0, acl->initiator);
  TEBOiSCSIConfACLRemove(acl->tid, acl->initiator);
  return -1;
}

// The initiator is shut out before the settings forget it: if the kernel refuses, the entry stays
// and the removal can be repeated. The look for the node makes the second shutOut do nothing when
// the first one was enough.
int Remove(ISCSI_TARGET_STRUCT *target, ISCSI_ACL_STRUCT *acl) {
  const auto shutOut = [&] {
    return target && access(NodeOf(*target, *acl).c_str(), F_OK) == 0
               ? TEBOiSCSILIOTargetNodeACLRemove(target->iqn, 0, acl->initiator)
               : 0;
  };
  // A process that was opening the target may have let the initiator in again.
  return shutOut() < 0 || TEBOiSCSIConfACLRemove(acl->tid, acl->initiator) < 0 ? -1 : shutOut();
}

// Brings the initiator's node in the kernel to the right in acl, whatever it was before. Update
// also uses it to go back to the old right.
int UpdateInKernel(const ISCSI_TARGET_STRUCT &target, const ISCSI_ACL_STRUCT &acl) {
  const std::string node = NodeOf(target, acl);
  if (TEBOiSCSITargetStatusGet(target.tid, &target) == 0) return 0;
  // Whoever created it may have been killed before the kernel knew of it.
  if (access(node.c_str(), F_OK) != 0 && (TEBOiSCSILIOTargetNodeACLAdd(target.iqn, 0, acl.initiator) < 0 ||
                                          TEBOiSCSILIOTargetMaskingsChapAuthAdd(&target, 0) < 0))
    return -1;
  // No right means that the node stays, but without any LUN under it.
  if (acl.authority == ISCSI_TARGET_AUTH_NONE)
    return TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(node.c_str()) == 0
               ? 0
               : FAILED("Failed to Remove Luns under %s", node.c_str());
  // The LUNs are linked under the node first, since the read or write right is then set on these
  // links.
  return (acl.authority == ISCSI_TARGET_AUTH_READ || acl.authority == ISCSI_TARGET_AUTH_RW) &&
                 (TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsSoftLink(target.iqn, 0, acl.initiator) < 0 ||
                  TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRWSet(target.iqn, 0, acl.initiator, acl.authority) < 0)
             ? -1
             : 0;
}

// No initiator has a larger right than the settings say: a larger one is stored first, a smaller one last.
int Update(ISCSI_TARGET_STRUCT *target, ISCSI_ACL_STRUCT *acl) {
  IscsiMasking stored(acl->tid);
  if (!stored) return FAILED("Failed to get config");
  // Stays at no right if the initiator is not found below, so a new right then counts as larger.
  int before = ISCSI_TARGET_AUTH_NONE;
  for (const ISCSI_ACL_STRUCT &each : IscsiRing<ISCSI_ACL_STRUCT>(stored.get.acls))
    if (strcmp(each.initiator, acl->initiator) == 0) before = each.authority;
  const auto store = [acl](int authority) { return TEBOiSCSIConfACLUpdate(acl->tid, acl->initiator, authority); };
  // Compares the authorities as numbers, so a larger number must mean a larger right. From
  // read-write to read the kernel is changed first and a failure there leaves the settings alone;
  // from read to read-write the settings are changed first. An equal right takes the first way and
  // is set in the kernel again.
  if (acl->authority <= before) return UpdateInKernel(*target, *acl) < 0 ? -1 : store(acl->authority);
  if (store(acl->authority) < 0) return -1;
  if (UpdateInKernel(*target, *acl) == 0) return 0;
  const KeepRecord keep;
  // A copy, so that the caller keeps the right it asked for. On the way back the kernel is lowered
  // before the settings, by the same rule.
  ISCSI_ACL_STRUCT old = *acl;
  old.authority = before;
  UpdateInKernel(*target, old);
  store(before);
  return -1;
}

// To the kernel, which has names in small letters, "...:PC" and "...:pc" are one initiator with the rights of the last.
bool IsKnown(ISCSI_TARGET_MASKING &stored, const ISCSI_ACL_STRUCT &acl, Change change) {
  // Only a new initiator is compared without regard to case here; for the other changes
  // TEBOiSCSIACLIsIncluded decides.
  if (change != Change::kCreate) return TEBOiSCSIACLIsIncluded(&stored, &acl) == 1;
  for (const ISCSI_ACL_STRUCT &each : IscsiRing<ISCSI_ACL_STRUCT>(stored.acls))
    if (strcasecmp(each.initiator, acl.initiator) == 0) return true;
  return false;
}

int Apply(Change change, ISCSI_ACL_STRUCT *acls, int count, Place caller = Here()) {
  if (!acls || count < 1) return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  const int tid = acls->tid;
  // One target is held for the whole array, so entries of different targets are refused before
  // anything is read.
  if (std::any_of(acls, acls + count, [tid](const ISCSI_ACL_STRUCT &acl) { return acl.tid != tid; }))
    return FAIL_AT(caller, kErrBadParameter, "Failed to add maskings to tid %d, NOT All tid the same in ACL array",
                   tid);
  // Yields 0: where the kernel target has no masking, the request is logged and counts as done.
  if (TEBOiSCSIIETLIOSupport() != ISCSI_LIO)
    return LogLine(LOG_ERR, caller.file, caller.line, "iSCSI target is NOT ISCSI_LIO, doesn't support Masking"), 0;
  // Held before the initiators are read, so that the list checked below is still true when the
  // changes are made.
  IscsiHeldTarget held(tid);  // a process that opens it sees the initiators before, or those after
  IscsiMasking stored(tid);
  if (!held.IsRead() || !stored) return FAILED("Failed to get config");
  // One initiator may be created or removed in the settings alone when its target is gone. Update
  // uses the target without looking, so it must not get that far.
  if (!held.Get() && (count > 1 || change == Change::kUpdate))
    return FAIL_AT(caller, kErrNotFound, "Failed to get target config of tid:%d", tid);
  // Create wants each initiator unknown, the others want it known. All are checked before the
  // first change, so a wrong name in the last entry leaves everything as it was.
  for (int i = 0; i < count; i++)
    if (IsKnown(stored.get, acls[i], change) != (change != Change::kCreate))
      return FAIL_AT(caller, change == Change::kCreate ? kErrExists : kErrNotFound,
                     "Failed to Checking Masking Exist, tid:%d InitiatorIQN:%s", tid, acls[i].initiator);
  const auto apply = change == Change::kCreate ? Create : change == Change::kRemove ? Remove : Update;
  for (int i = 0; i < count; i++)
    if (apply(held.Get(), &acls[i]) < 0) return -1;
  return 0;
}

}  // namespace

int TEBOiSCSIMaskingCreate(ISCSI_ACL_STRUCT *acl) {
  const AsRoot root;
  return Apply(Change::kCreate, acl, 1);
}
int TEBOiSCSIMaskingRemove(ISCSI_ACL_STRUCT *acl) {
  const AsRoot root;
  return Apply(Change::kRemove, acl, 1);
}
int TEBOiSCSIMaskingUpdate(ISCSI_ACL_STRUCT *acl) {
  const AsRoot root;
  return Apply(Change::kUpdate, acl, 1);
}
int TEBOiSCSIMaskingsCreate(ISCSI_ACL_STRUCT *acls, int count) {
  const AsRoot root;
  return Apply(Change::kCreate, acls, count);
}
int TEBOiSCSIMaskingsRemove(ISCSI_ACL_STRUCT *acls, int count) {
  const AsRoot root;
  return Apply(Change::kRemove, acls, count);
}
int TEBOiSCSIMaskingsUpdate(ISCSI_ACL_STRUCT *acls, int count) {
  const AsRoot root;
  return Apply(Change::kUpdate, acls, count);
}
