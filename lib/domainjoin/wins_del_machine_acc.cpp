#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

int TEBOWinDelMachineAcc(const WIN_JOIN_INFO *info, const char *conf) {
  if (INVALID(!info || !info->user || !IsAccountForTools(info->user) || !info->password || !conf)) return -1;
  const AsRoot root;
  const auto global = ReadSambaGlobal(conf);
  if (!global) return -1;
  const auto security = (*global)["security"];
  if (!security) return RECORD(kErrKeyAbsent);
  if (!IsOneForSamba(*security, "ads")) return IsOneForSamba(*security, "domain");
  if (RunNetAs(info->user, info->password, {"ads", "leave", "-s", conf}, kJoinSeconds).status == 0) return 1;
  return FAIL(kErrCommand, "ads leave fail");
}
