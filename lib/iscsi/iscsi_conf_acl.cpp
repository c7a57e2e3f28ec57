#include "common/common.h"

#include "iscsi/iscsi_internal.h"

namespace {

// The target and the initiator that an entry is for; nothing, recorded, when its name doesn't tell.
std::optional<IscsiAclName> NameOf(const Section &section, Place caller = Here()) {
  const auto acl = IscsiAclNameOf(section.name);
  if (!acl)
    FAIL_AT(caller, kErrMalformed, "Failed to get tid and InitiatorIQN form %s", std::string(section.name).c_str());
  return acl;
}

int Write(int tid, const char *initiator, int authority, Place caller = Here()) {
  if (!IsIscsiTid(tid) || !initiator || !IsIscsiName(initiator) || authority < 0 || authority > ISCSI_TARGET_AUTH_RW)
    return FAIL_AT(caller, kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiAcls, caller);
  return lock ? IscsiSectionWrite(kIscsiAcls.path, kIscsiAcls.mode, Format("iSCSI_ACL_T%d_%s", tid, initiator),
                                  {{"authority", std::to_string(authority)}}, caller)
              : -1;
}

}  // namespace

int TEBOiSCSIConfACLAdd(int tid, const char *initiator, int authority) { return Write(tid, initiator, authority); }

int TEBOiSCSIConfACLUpdate(int tid, const char *initiator, int authority) {
  return Write(tid, initiator, authority) == 0
             ? 0
             : FAILED("Failed to update ACL authority for tid: %d InitiatorIQN: %s, errno=0x%X", tid,
                      initiator ? initiator : "", static_cast<unsigned>(TLIBCErrGet()));
}

int TEBOiSCSIConfACLRemove(int tid, const char *initiator) {
  if (!IsIscsiTid(tid) || !initiator) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiAcls);
  if (!lock) return -1;
  const std::string name = Format("iSCSI_ACL_T%d_%s", tid, initiator);
  return IscsiSectionsRemove(kIscsiAcls.path, [&](const Section &section) { return section.name == name; });
}

int TEBOiSCSIConfTargetACLsRemove(int tid) {
  if (!IsIscsiTid(tid)) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiLock lock(kIscsiAcls);
  if (!lock) return -1;
  return IscsiSectionsRemove(kIscsiAcls.path, [tid](const Section &section) {
    const auto acl = IscsiAclNameOf(section.name);
    return acl && acl->tid == tid;
  });
}

int TEBOiSCSIConfACLIsExist(int tid, const char *initiator) {
  if (!IsIscsiTid(tid) || !initiator) return FAIL(kErrBadParameter, "Bad parameters");
  const IscsiSections sections(kIscsiAcls.path);
  if (!sections) return -1;
  for (const Section &section : sections) {
    const auto acl = NameOf(section);
    if (!acl) return -1;
    if (acl->tid == tid && acl->initiator == initiator) return 1;
  }
  return 0;
}

int TEBOiSCSIConfACLLoad(int tid, ISCSI_TARGET_MASKING *masking) {
  if (!IsIscsiTid(tid) || !masking) return FAIL(kErrBadParameter, "Bad parameters");
  const auto isWanted = [tid](const Section &section) {
    const auto acl = IscsiAclNameOf(section.name);
    return !acl || acl->tid == tid;
  };
  const auto create = [](const Section &section, PTLIBSZHASH keys, ISCSI_ACL_STRUCT **record) {
    const auto acl = NameOf(section);
    if (!acl || TEBOiSCSIACLStructCreate(keys, record) < 0) return -1;
    (*record)->tid = acl->tid;
    CopyText((*record)->initiator, sizeof(*record)->initiator, acl->initiator);
    return 0;
  };
  return IscsiLoad<ISCSI_ACL_STRUCT>(kIscsiAcls, masking->acls, masking->count, isWanted, create) < 0 ? -1 : 0;
}

int TEBOiSCSIACLIsIncluded(ISCSI_TARGET_MASKING *masking, const ISCSI_ACL_STRUCT *acl) {
  if (!masking || !acl) return -1;
  for (const ISCSI_ACL_STRUCT &each : IscsiRing<ISCSI_ACL_STRUCT>(masking->acls))
    if (strcmp(each.initiator, acl->initiator) == 0) return 1;
  return 0;
}
