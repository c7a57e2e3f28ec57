#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserTotalNum(uint32_t authType) {
  if (INVALID(!(authType & AUTH_ALL))) return -1;
  const auto none = [](TEBOUSER *, int, void *) { return 0; };
  return TLIBUserInfoEnum(authType, nullptr, 0, 0, none, nullptr);
}

int TLIBUserNumRemained() {
  const AsRoot root;
  const int count = TEBOUserTotalNum(AUTH_LOCAL);
  if (count < 0) return FAILED_BY("TEBOUserTotalNum failed");
  const auto limit = KeyValue(kDefaults, "maxaccounts");
  if (!limit) return FAIL(kErrKeyAbsent, "%s has no maxaccounts", kDefaults);
  const auto most = ParseNumber(*limit);
  return most && *most >= 0 ? *most - count : (RECORD(kErrMalformed), 0);
}
