/*
 * Sets a user's space limit, given in MiB, by number or by name, and holds the table of unit
 * factors that reading uses too.
 */
#include "common/common.h"

#include <sys/quota.h>

#include "quota/quota_internal.h"

int TEBOQuotaSetByUID(uint32_t uid, const char *device, const float *quota, int sync) {
  const AsRoot root;
  // Written as a negation so that NaN, which fails every comparison, is refused as well.
  if (INVALID(!device) || INVALID(!quota) || INVALID(!(*quota >= 0))) return -1;
  // Code 3 makes this 4096 * 1024 = 4194304 MiB. From there on the KiB below would reach 2^32 and
  // not fit the 32-bit cast.
  if (*quota >= TEBOUnitTrans(3, 4096)) return RECORD(kErrQuota);
  dqblk record{};
  // With both limits equal there is no grace range between them; 100 MiB gives 102400 KiB.
  record.dqb_bhardlimit = record.dqb_bsoftlimit = static_cast<uint32_t>(TEBOUnitTrans(4, *quota));
  record.dqb_valid = QIF_BLIMITS;  // a limit on the number of files stays
  if (QuotaControl(QCMD(Q_SETQUOTA, USRQUOTA), device, uid, &record) < 0) return -1;
  return sync ? TEBOQuotaSync(0, device) : 0;
}

int TEBOQuotaSet(const char *user, const char *device, const float *quota, int sync) {
  if (INVALID(!user) || INVALID(!*user) || INVALID(!device) || INVALID(!*device) || INVALID(!quota) ||
      INVALID(!(*quota >= 0)))
    return -1;
  const auto uid = UserNumber(user);
  return uid ? TEBOQuotaSetByUID(*uid, device, quota, sync) : -1;
}

float TEBOUnitTrans(unsigned int code, float value) {
  constexpr float kFactors[] = {1 << 20, 1.0F / (1 << 20), 1.0F / (1 << 10), 1 << 10,
                                1 << 10, 1.0F / (1 << 10), 1.0F / (1 << 20), 1 << 20};
  // An unknown code gives 0, not an error.
  return code < std::size(kFactors) ? value * kFactors[code] : 0;
}
