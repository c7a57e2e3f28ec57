#include "common/common.h"

#include <sys/time.h>
#include <tebosdk/time.h>

#include "common/outlive_caller.h"
#include "time/time_power_on.h"
#include "time/time_zone_internal.h"

namespace {

// The compiled file of a zone. Its name is no way into other folders, and links lead nowhere.
std::optional<std::string> ReadZone(const std::string &zone) {
  const std::string path = Format("%s/%s", kZones, zone.c_str());
  if (strstr(zone.c_str(), "..") || path == kZoneDescriptions || path == kShortZones) return std::nullopt;
  const Fd file = Open(path.c_str(), O_RDONLY | O_NOFOLLOW);
  struct stat status;
  if (!file || fstat(file.Get(), &status) != 0 || !S_ISREG(status.st_mode)) return std::nullopt;
  return ReadAll(file.Get());
}

// Often a link into the zones of the whole system, which stay as they are.
int Install(const char *path, std::string_view text) { return ReplaceFile(path, text, 0644, Links::kReplace); }

// The clock's description, and the kernel's offset.
int DescribeZone(const std::string &zone) {
  const char *utc = daylight ? "true" : "false";
  if (ReplaceFile(kClock, Format("ZONE=Timezone/%s\nUTC=%s\nARC=false\n", zone.c_str(), utc)))
    return FAIL(kErrWrite, "Failed to write %s, errno=%m", kClock);
  const struct timezone none = {}, offset = {static_cast<int>(timezone / 60), 0};
  settimeofday(nullptr, &none);  // at the first call since the start the kernel moves its clock by the offset
  settimeofday(nullptr, &offset);
  return 0;
}

int SetZone(const char *zone) {
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAIL(kErrLock, "lock file failed");
  if (!zone) return FAIL(kErrBadParameter, "szZone input null");
  const std::string name = strcmp(zone, "Kwajalein") == 0 ? "Fiji" : zone;
  const auto compiled = ReadZone(name);
  if (!compiled) return FAIL(kErrBadParameter, "stat [%s/%s] failed", kZones, name.c_str());
  if (SetSetting("timezone", name) < 0) return FAILED("set key value failed for timezone [%s]", name.c_str());
  if (Install("/etc/localtime", *compiled)) return FAIL(kErrStep, "Failed to write /etc/localtime, errno=%m");
  tzset();

  const auto shortZone = KeyValue(kShortZones, name.c_str());
  if (!shortZone)
    LOG(LOG_ERR, "Failed to get the short zone [%s] from [%s]", name.c_str(), kShortZones);
  else if (Install("/etc/TZ", *shortZone + "\n"))
    LOG(LOG_ERR, "Failed to write /etc/TZ, errno=%m");

  const auto describe = [&name] {
    unsetenv("TZ");  // the caller's own zone is not the machine's
    tzset();
    return DescribeZone(name);
  };
  return InOwnProcess(describe).value_or(-1);
}

}  // namespace

int TEBOZoneSet(const char *zone) {
  const AsRoot root;
  if (SetZone(zone) < 0) return -1;
  Run({"/sbin/initctl", "reload", "syslog-ng"});  // the user's log goes on in the new zone
  KeepPowerOnTimes();
  return 1;
}
