#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

int TEBOWinDelMachineAcc(const WIN_JOIN_INFO *info, const char *conf) {
  if (INVALID(!info || !info->user || !IsAccountForTools(info->user) || !info->password || !conf)) return -1;
  char security[16];
  const AsRoot root;
  if (TLIBCFileGetSectionValue(conf, "global", "security", security, sizeof security) < 0) return -1;
  if (strcmp(security, "ads") != 0) return strcmp(security, "domain") == 0;
  if (RunNetAs(info->user, info->password, {"ads", "leave", "-s", conf}, kJoinSeconds).status == 0) return 1;
  return FAIL(kErrCommand, "ads leave fail");
}
