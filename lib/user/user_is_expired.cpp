#include "user/user_internal.h"

#include <time.h>

int TEBOUserIsExpired(int32_t expire) {
  const AsRoot root;
  if (expire < 0) return 0;
  // A process that runs for long follows the machine's time zone.
  const auto zone = ReadFile("/etc/TZ");
  if (!zone || !zone->ends_with('\n') || setenv("TZ", std::string(Trim(std::string_view(*zone))).c_str(), 1) != 0)
    LOG(LOG_ERR, "Failed to set environment variable: TZ");
  const time_t now = time(nullptr);
  struct tm local;
  tzset();
  localtime_r(&now, &local);
  return (static_cast<int64_t>(expire) + 1) * 86400 - local.tm_gmtoff <= now;
}

int TLIBUserCheckGuestSupport() {
  const AsRoot root;
  static const bool supported = KeyValue(kDefaults, "guestsupport") != "no";
  return supported;
}
