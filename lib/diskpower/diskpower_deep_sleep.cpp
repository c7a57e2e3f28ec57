#include "common/common.h"

#include "common/kernel/mounts.h"
#include "diskpower/diskpower_internal.h"

namespace {

constexpr char kIdleTime[] = "tebo_idle_time";

bool ListAllDisks(StringList &disks, Place caller = Here()) {
  if (!ListOwnDisks(disks, caller)) return false;
  if (TEBODiskPortEnum(EUNIT_DEVICE, &disks.get) == 0) return true;
  return FAIL_AT(caller, kErrNotFound, "Fail to enum EUNIT_DEVICE by TEBODiskPortEnum\n"), false;
}

// Disks in use must not lose their power; a table that can't be read may list some.
bool HasUsbVolumes() {
  const auto mounts = ReadMounts();
  return !mounts || std::any_of(mounts->begin(), mounts->end(),
                                [](const Mount &mount) { return mount.path.starts_with("/volumeUSB"); });
}

}  // namespace

int TEBODiskSetDeepSleep() {
  const AsRoot root;
  StringList disks;
  if (TEBODiskPortEnum(INTERNAL_DEVICE, &disks.get) < 0) return FAILED("enum internal disks failed");
  for (const char *disk : disks) {
    const std::string support = DiskAttributePath(disk, "tebo_deep_sleep_support");
    if (access(support.c_str(), F_OK) != 0) continue;
    const auto supported = ReadFirstLine(support);
    if (!supported) return FAIL(kErrRead, "Get %s fail", support.c_str());
    if (supported->starts_with('1') && !WriteInto(DiskAttributePath(disk, "tebo_deep_sleep_ctrl"), "1"))
      return FAIL(kErrWrite, "Failed to let %s sleep deeply, errno=%m", disk);
  }
  return 0;
}

int TEBOCheckDeepSleep() {
  const AsRoot root;
  constexpr char kDevices[] = "/sys/bus/usb/devices";
  constexpr int kByInterface = 0, kStorage = 8, kHub = 9;
  if (access(kDevices, R_OK) != 0) return RECORD(kErrOpen);
  for (const char *attribute : {"bDeviceClass", "bInterfaceClass"}) {
    const auto paths = Glob(Format("%s/*/%s", kDevices, attribute));
    if (!paths) return -1;
    for (const std::string &path : *paths) {
      const auto text = ReadFirstLine(path);
      if (!text) continue;  // pulled out meanwhile
      const int kind = ParseNumber(*text, 16).value_or(-1);
      if (kind == kByInterface || kind == kHub || (kind == kStorage && !HasUsbVolumes())) continue;
      return 0;
    }
  }
  return 1;
}

int TEBODiskAllIdleTimerGet(uint32_t *time) {
  const AsRoot root;
  if (INVALID(!time)) return -1;
  StringList disks;
  if (!ListAllDisks(disks)) return -1;
  *time = UINT32_MAX;
  for (const char *disk : disks)
    if (const auto own = DiskAttribute(disk, kIdleTime))
      *time = std::min(*time, ParseNumber<uint32_t>(*own).value_or(UINT32_MAX));
  return 0;
}

int TEBODiskAllIdleTimerSet(uint32_t time) {
  const AsRoot root;
  StringList disks;
  if (!ListAllDisks(disks)) return -1;
  int result = 0;
  for (const char *disk : disks) {
    const std::string path = DiskAttributePath(disk, kIdleTime);
    if (access(path.c_str(), F_OK) != 0 || WriteInto(path, std::to_string(time))) continue;
    result = FAIL(kErrWrite, "Set %s %u fail", path.c_str(), time);
  }
  return result;
}
