/*
 * Reads a user's hard limit and used space on a device, by number or by name; the lookup by name
 * ends in the one by number.
 */
#include "common/common.h"

#include <sys/quota.h>

#include "quota/quota_internal.h"

int TEBOQuotaGetByUID(uint32_t uid, const char *device, TEBO_QUOTA *quota) {
  const AsRoot root;
  if (INVALID(!device) || INVALID(!quota)) return -1;
  dqblk record{};
  if (QuotaControl(QCMD(Q_GETQUOTA, USRQUOTA), device, uid, &record) < 0) return -1;
  // The kernel counts limits in KiB and code 5 divides by 1024: 2048 becomes 2 MiB. The used space
  // stays in bytes.
  quota->quota = TEBOUnitTrans(5, static_cast<float>(record.dqb_bhardlimit));
  quota->used = record.dqb_curspace;
  return 0;
}

int TEBOQuotaGet(const char *user, const char *device, TEBO_QUOTA *quota) {
  if (INVALID(!user) || INVALID(!*user) || INVALID(!device) || INVALID(!*device) || INVALID(!quota) ||
      INVALID(quota->quota < 0))
    return -1;
  const auto uid = UserNumber(user);
  return uid ? TEBOQuotaGetByUID(*uid, device, quota) : -1;
}
