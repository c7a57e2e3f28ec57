#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

#include "common/time_limit.h"

std::string AskDomain(const Arguments &option, Place caller) {
  Arguments command = {kNet, "ads", "info"};
  command.insert(command.end(), option.begin(), option.end());
  const ToolOutput answer = RunForOutput(WithinSeconds(30, command), caller);
  if (answer.status != 0) return "";
  constexpr char kInfo[] = "/usr/tebo/etc/private/adsinfo";  // other programs look there
  if (ReplaceFile(kInfo, answer.text) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to write %s, errno=%m", kInfo);
  return answer.text;
}

int WinsAdsInfoGet(const char *controllers) {
  if (INVALID(!controllers || !*controllers)) return -1;
  const AsRoot root;
  for (const std::string &controller : ControllersIn(controllers))
    if (!AskDomain({"-S", controller}).empty()) return 0;
  return RECORD(kErrCommand);
}
