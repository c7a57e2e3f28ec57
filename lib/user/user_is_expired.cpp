#include "common/common.h"

#include "user/user_internal.h"

#include "common/local_time.h"

int TEBOUserIsExpired(int32_t expire) {
  const AsRoot root;
  if (expire < 0) return 0;
  // The zone is the machine's, also for a process that has one of its own: which it keeps.
  const char *variable = getenv("TZ");
  const std::optional<std::string> own = variable ? std::optional<std::string>(variable) : std::nullopt;
  const auto zone = ReadFile("/etc/TZ");
  if (!zone || !zone->ends_with('\n') || setenv("TZ", std::string(Trim(std::string_view(*zone))).c_str(), 1) != 0)
    LOG(LOG_ERR, "Failed to set environment variable: TZ");
  const time_t now = time(nullptr);
  const tm local = LocalTime(now);
  own ? setenv("TZ", own->c_str(), 1) : unsetenv("TZ");
  tzset();
  return (static_cast<int64_t>(expire) + 1) * 86400 - local.tm_gmtoff <= now;
}

int TLIBUserCheckGuestSupport() {
  const AsRoot root;
  static const bool supported = KeyValue(kDefaults, "guestsupport") != "no";
  return supported;
}
