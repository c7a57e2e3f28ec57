// Initiators that a target knows, and how they and it prove who they are.
#include "common/common.h"

#include "iscsikernel/iscsikernel_internal.h"

namespace {

// The kernel takes "NULL", and whatever begins with it, for none, and an empty text for no change.
int SetChap(const std::string &folder, const char *suffix, const char *user, const char *password, Place caller) {
  const std::pair<const char *, std::string> values[] = {{"userid", user}, {"password", password}};
  // With the suffix "_mutual" the files are "userid_mutual" and "password_mutual". The check sees
  // the caller's text, before an empty value becomes "NULL". The name is written first, so it may
  // have changed even when the password fails.
  for (const auto &[name, value] : values) {
    if (value.starts_with("NULL"))
      return FAIL_AT(caller, kErrNotSupported, "A CHAP name or password can't begin with NULL: %s", folder.c_str());
    if (LioWrite(folder + "/" + name + suffix, value.empty() ? "NULL" : value, caller) < 0) return -1;
  }
  return 0;
}

// What initiators say, and what the target answers when it proves itself, too.
int SetTargetsChap(const std::string &folder, const ISCSI_TARGET_STRUCT &target, Place caller) {
  // Without mutual authentication the second pair is written as empty, which SetChap turns into
  // "NULL": names from an earlier mutual setting don't stay behind.
  const bool mutual = target.authen == ISCSI_AUTHEN_MUTUAL;
  return SetChap(folder, "", target.username, target.password, caller) < 0
             ? -1
             : SetChap(folder, "_mutual", mutual ? target.mutual_username : "", mutual ? target.mutual_password : "",
                       caller);
}

}  // namespace

int TEBOiSCSILIOTargetNodeACLRemove(const char *iqn, int group, const char *initiator) {
  const AsRoot root;
  if (!IsLioNode(iqn, group, initiator)) return FAIL(kErrBadParameter, "Bad parameters");
  const std::string node = LioNode(iqn, group, initiator);
  const LioLock lock(iqn);
  if (!lock) return -1;
  // The folders of the LUNs lie inside the node's and must go before it. The lock is held over
  // both steps, so that no LUN is linked in between by others that take it.
  return TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(node.c_str()) < 0 ? -1 : LioRemove(node);
}

int TEBOiSCSILIOTargetACLAdd(const ISCSI_TARGET_STRUCT *target) {
  const AsRoot root;
  if (!target) return FAIL(kErrBadParameter, "Bad parameters");
  // Everybody's folder comes first, and doesn't depend on the list. A failure further on leaves
  // the folders made so far; a repeated call passes over them, since adding one that exists
  // returns 0.
  if (TEBOiSCSILIOTargetNodeACLAdd(target->iqn, 0, LioEverybody().c_str()) < 0) return -1;
  IscsiMasking masking(target->tid);
  if (!masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
  for (const ISCSI_ACL_STRUCT &acl : IscsiRing<ISCSI_ACL_STRUCT>(masking.get.acls))
    if (TEBOiSCSILIOTargetNodeACLAdd(target->iqn, 0, acl.initiator) < 0) return -1;
  return 0;
}

// Sets just one of the two pairs and leaves the other as it was: ISCSI_AUTHEN_CHAP writes "userid"
// and "password", ISCSI_AUTHEN_MUTUAL only the files with "_mutual". Each goes to everybody's
// folder and then to the group's own.
int TEBOiSCSILIOTargetChapAuthAdd(int type, const char *iqn, int group, const char *user, const char *password) {
  const AsRoot root;
  if (!IsLioGroup(iqn, group) || !user || !password) return FAIL(kErrBadParameter, "Bad parameters");
  if (type != ISCSI_AUTHEN_CHAP && type != ISCSI_AUTHEN_MUTUAL)
    return FAIL(
        kErrBadParameter,
        "Unable to set CHAP for iSCSI Initaitor ACL for iSCSI Target Portal Group: %s %d, Un-supported CHAP type %x",
        iqn, group, static_cast<unsigned int>(type));
  const std::string node = LioNode(iqn, group, LioEverybody().c_str());
  const char *suffix = type == ISCSI_AUTHEN_MUTUAL ? "_mutual" : "";
  if (LioMake(node) < 0 || SetChap(node + "/auth", suffix, user, password, Here()) < 0) return -1;
  return SetChap(LioGroup(iqn, group) + "/auth", suffix, user, password, Here());  // of initiators without a folder
}

int TEBOiSCSILIOTargetMaskingsChapAuthAdd(const ISCSI_TARGET_STRUCT *target, int group) {
  if (!target || !IsLioGroup(target->iqn, group)) return FAIL(kErrBadParameter, "Bad parameters");
  // Nothing is cleared here: names and passwords that the folders already have stay.
  if (target->authen == ISCSI_AUTHEN_NONE) return 0;
  IscsiMasking masking(target->tid);
  if (!masking) return FAILED("Failed to load ACL list of tid:%d iqn:%s", target->tid, target->iqn);
  for (const ISCSI_ACL_STRUCT &acl : IscsiRing<ISCSI_ACL_STRUCT>(masking.get.acls)) {
    const std::string node = LioNode(target->iqn, group, acl.initiator);
    // The "auth" folder lies in the initiator's, so that one must exist before anything is
    // written. The list is found by the target's tid but the folders by its iqn, so both must
    // belong to the same target.
    if (TEBOiSCSILIOTargetNodeACLAdd(target->iqn, group, acl.initiator) < 0 ||
        SetTargetsChap(node + "/auth", *target, Here()) < 0)
      return -1;
  }
  return 0;
}
