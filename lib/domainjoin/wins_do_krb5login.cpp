#include "common/common.h"

#include "domainjoin/domainjoin_internal.h"

int WINIDoKrb5Login(const WIN_JOIN_INFO *info, int useControllers) {
  constexpr char kFunction[] = "WINIDoKrb5Login";
  if (INVALID(!IsSigned(info))) return Stop(kFunction, "Error System.");
  const AsRoot root;
  const Arguments login = {ToolAt("/usr/tebo/sbin/kinit", "/usr/bin/kinit"), Format("%s@%s", info->user, info->realm)};
  constexpr char kClock[] = "/usr/tebo/bin/tebosyncdctime";
  for (const int useDNS : {1, 0}) {
    if (TEBOWinICreateKrb5Conf(info, useControllers, useDNS) < 0) return Stop(kFunction, "Error System.");
    if (TLIBCFileExist(kClock)) Run({kClock, info->realm});
    const ToolOutput said =
        RunWithInput(WithinSeconds(kJoinSeconds, login), Format("%s\n", info->password), Here(), true);
    if (said.status == 0) return 0;
    if (said.status < 0) return Stop(kFunction, "Error System.");
    // Once more with the given controllers alone. Wrong passwords are counted, and lock accounts in the end.
    if (useControllers == 1 && useDNS && said.text.find("Password incorrect") == std::string::npos) continue;
    // "Password for ann@LAB.TEST: kinit: Password incorrect while getting initial credentials"
    constexpr std::string_view kName = "kinit: ";
    const size_t start = said.text.find(kName);
    std::string why(said.text, start == std::string::npos ? 0 : start + kName.size());
    why.resize(std::min(why.find('\n'), why.size()));
    return FAIL(kErrCommand, "kinit failed %s", why.c_str()), Stop(kFunction, why.c_str());
  }
  return -1;
}
