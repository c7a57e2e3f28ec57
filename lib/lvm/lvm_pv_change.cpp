#include "common/common.h"

#include <tebosdk/raid.h>

#include "lvm/lvm_internal.h"

namespace {

// When an array was made; 0 for any other device.
int64_t BirthOf(const char *device) {
  const KeepRecord keep;
  const Fd array = Open(device, O_RDONLY);
  mdu_array_info_t info;
  return array && RAIDIoctlInfo(array.Get(), &info) == 0 ? static_cast<uint32_t>(info.ctime) : 0;
}

// A new array on used partitions may bring an old pool back, whose volumes are older than the array. Younger ones were made
// on it: they are somebody's data, in use or not. 0 when a group may be overwritten, else -1.
int CheckForgotten(const char *device, const std::string &vgUuid) {
  const auto rows = LvmReport("/sbin/lvs", "vg_uuid,lv_name,lv_time");
  if (!rows) return -1;
  const int64_t birth = BirthOf(device);
  for (const auto &row : *rows)
    if (row[0] == vgUuid && ParseNumber<int64_t>(row[2]).value_or(INT64_MAX) >= birth)
      return FAIL(kErrExists, "%s holds the volume %s", device, row[1].c_str());
  return 0;
}

}  // namespace

std::optional<std::string> GroupOn(const char *device) {
  const auto rows = LvmReport("/sbin/pvs", "pv_name,vg_uuid");
  if (!rows) return std::nullopt;
  for (const auto &row : *rows)
    if (IsSameDevice(row[0], device)) return row[1];
  return "";
}

int LVMPvCreate(const char *device) {
  const AsRoot root;
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(device);
  const auto group = GroupOn(device);
  if (!group || (!group->empty() && CheckForgotten(device, *group) < 0)) return -1;
  const Arguments command = {"/sbin/pvcreate", "-ff", "-y", "--metadatasize", "512K", device};
  if (RunLvm(command) == 0) return 0;
  // The device manager has brought the old pool up; one in use stays.
  if (!group->empty() && RunLvm({"/sbin/vgchange", "-an", "--select", "vg_uuid=" + *group}) == 0 &&
      RunLvm(command) == 0)
    return 0;
  return FAIL(kErrCommand, "Failed to '%s'", CommandLine(command).c_str());
}

int LVMPvRemove(const char *pvPath) {
  if (!pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  if (RunLvm({"/sbin/pvremove", "-ff", "-y", pvPath}) == 0) return 0;
  return FAIL(kErrCommand, "Failed to pvremove '%s'", pvPath);
}

int LVMPvExpand(const LVM_VG_INFO *vg) {
  if (!vg) return FAIL(kErrBadParameter, "Bad parameters");
  int result = 0;
  for (int i = 0; i < vg->pvs->count; i++) {
    const Arguments command = {"/sbin/pvresize", vg->pvs->items[i]};
    if (RunLvm(command) != 0) result = FAIL(kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
  }
  return result;
}
