#include "common/common.h"

#include "iscsi/iscsi_internal.h"

int TEBOiSCSITargetMaskingGet(int tid, ISCSI_TARGET_MASKING *masking) {
  if (!IsIscsiTid(tid) || !masking) return FAIL(kErrBadParameter, "Bad parameters");
  *masking = {0, {&masking->acls, &masking->acls}};
  return TEBOiSCSIConfACLLoad(tid, masking);
}

void TEBOiSCSITargetMaskingFree(ISCSI_TARGET_MASKING *masking) {
  if (!masking) return;
  for (ISCSI_ACL_STRUCT &acl : IscsiRing<ISCSI_ACL_STRUCT>(masking->acls)) IscsiRingFree(acl);
  masking->count = 0;
}
