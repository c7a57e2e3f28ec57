#include "common/common.h"

#include <sys/time.h>
#include <tebosdk/time.h>

#include "common/plain_locale.h"
#include "domainjoin/domainjoin_internal.h"

namespace {

bool AskTimeServer() {
  TEBONTP servers{};
  if (TEBONtpGet(&servers) < 0 || servers.clientEnabled != 1 || !*servers.server) return false;
  if (TEBONtpdTriggerSync(15) == 0) return true;
  LOG(LOG_DEBUG, "Sync time to time server failed, server=%s", servers.server);
  return false;
}

// "Server time: Wed, 23 Dec 2026 13:11:51 UTC", or "Server_time" with the seconds.
std::optional<time_t> TimeIn(const std::string &answer) {
  if (const auto seconds = ParseNumber<int64_t>(FactIn(answer, "Server_time"))) return static_cast<time_t>(*seconds);
  const PlainLocale plain;
  struct tm date {};
  const std::string text = FactIn(answer, "Server time");
  return strptime(text.c_str(), "%a, %d %b %Y %T UTC", &date) ? std::optional(timegm(&date)) : std::nullopt;
}

}  // namespace

int WinIAdjustTime(const char *controller) {
  if (AskTimeServer()) return 0;
  const bool isGiven = controller && *controller;
  const AsRoot root;
  const auto controllers = ControllersIn(isGiven ? controller : SambaGlobal("password server").value_or(""));
  for (const std::string &address : controllers) {
    if (Run({"/usr/sbin/ntpdate", "-bu", address}) == 0) return 0;
    LOG(LOG_ERR, "Sync time to kdc failed, ip=%s", address.c_str());
  }
  if (isGiven && controllers.empty()) return RECORD(kErrBadParameter);
  const auto now = TimeIn(AskDomain(isGiven ? Arguments{"-S", controllers[0]} : Arguments{}));
  if (!now) return FAIL(kErrCommand, "get Server_time fail");
  const struct timeval clock { *now, 0 };
  if (settimeofday(&clock, nullptr) != 0) return FAIL(kErrFailure, "set time fail, errno=%m");
  return TEBORTCSet(*now) < 0 ? FAILED("set rtc time fail") : 0;
}
