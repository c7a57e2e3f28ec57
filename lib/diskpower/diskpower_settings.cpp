#include "common/common.h"

#include "common/turn.h"
#include "diskpower/diskpower_internal.h"

namespace {

constexpr char kUsbStandby[] = "usb_standbytimer", kPoweroff[] = "auto_poweroff_timer", kCaching[] = "diskcache";

struct Timer {
  const char *key;
  int changed;  // what the hardware event daemon is told
};
constexpr Timer kTimers[] = {{"standbytimer", 43}, {"satadeepsleeptimer", 51}, {"eunitdeepsleeptimer", 52}};

const Timer *FindTimer(int type, Place caller = Here()) {
  if (type >= DISK_TIMER_INTERNAL && type <= DISK_TIMER_EUNIT_DEEP_SLEEP) return &kTimers[type - 1];
  return FAIL_AT(caller, kErrBadParameter, "invalid Timer Type %d", type);
}

// 0 when the key is absent; -1 when the settings can't be read.
int ReadTimer(const char *key, int *value) {
  char text[16];
  *value = 0;
  if (TLIBCFileGetKeyValue(kSettings, key, text, sizeof text, 0) < 0) return -1;
  *value = atoi(text);
  return 0;
}

// Stores a timer and tells the hardware event daemon. One that it hasn't heard of is taken back: a second try does everything.
int ChangeTimer(const Timer &timer, int value, Place caller = Here()) {
  int now;
  if (ReadTimer(timer.key, &now) == 0 && now == value) return 0;
  const auto old = KeyValue(kSettings, timer.key);
  const std::string text = std::to_string(value);
  if (SetSetting(timer.key, text, caller) < 0) return -1;
  if (TLIBHwevdNotify(timer.changed) == 0) return 0;
  const Turn settings(kSettings, 30, caller);
  const bool isOurs = settings && KeyValue(kSettings, timer.key) == text;
  const bool isTakenBack = !isOurs || SetSetting(timer.key, old, caller) == 0;
  return FAIL_AT(caller, kErrCommand, "Failed to tell the daemon of %s=%d%s", timer.key, value,
                 isTakenBack ? "" : ", which stays");
}

}  // namespace

int TEBODiskGetStandbyTimer(int *value, int type) {
  const AsRoot root;
  if (!value) return FAIL(kErrBadParameter, "invalid parameters");
  const Timer *timer = FindTimer(type);
  return timer ? ReadTimer(timer->key, value) : -1;
}

int TEBODiskSetSleepTimer(int value, int type) {
  const AsRoot root;
  const Timer *timer = FindTimer(type);
  if (!timer || INVALID(value < 0 || value > 999)) return -1;
  return ChangeTimer(*timer, value);
}

int TEBODiskSetStandbyTimer(int value) { return TEBODiskSetSleepTimer(value, DISK_TIMER_INTERNAL); }

int TEBODiskGetUSBStandbyTimer(int *value) {
  const AsRoot root;
  int now;
  ReadTimer(kUsbStandby, &now);
  if (value) *value = now;
  return now < 0 ? -1 : 0;
}

int TEBODiskSetUSBStandbyTimer(int value) {
  const AsRoot root;
  constexpr char kForDaemon[] = "/tmp/standbytime";
  if (INVALID(value < 0 || value > 1440) || SetSetting(kUsbStandby, std::to_string(value)) < 0) return -1;
  const int code = ReplaceFile(kForDaemon, Format("time=%d\n", value), 0644, Links::kReplace);
  return code ? FAIL(code, "Failed to write %s, errno=%m", kForDaemon) : 0;
}

int TEBODiskGetAutoPoweroffTimer(int *value) {
  const AsRoot root;
  return INVALID(!value) ? -1 : ReadTimer(kPoweroff, value);
}

int TEBODiskSetAutoPoweroffTimer(int value) {
  const AsRoot root;
  return INVALID(value < 0) ? -1 : ChangeTimer({kPoweroff, 63}, value);
}

int TEBOSetRCPowerConfig(int on) {
  const AsRoot root;
  if (on != 0 && on != 1) return FAIL(kErrBadParameter, "TEBOSetRCPower error param.");
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  return lock ? SetSetting("enableRCPower", on ? "yes" : "no") : -1;
}

int TEBODiskGetFileWCSetting() {
  const AsRoot root;
  const auto value = KeyValue(kSettings, kCaching);
  return value && *value != "off";
}

int TEBODiskSetFileWCSetting(int on) {
  const AsRoot root;
  return SetSetting(kCaching, on ? "on" : "off");
}
