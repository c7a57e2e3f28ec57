/*
 * Looks up volumes by name, path or device in reports of the LVM tools, picking the matching row
 * here. The functions differ when nothing matches: LVMLvExist gives 0, LVMLvUUIDGet succeeds with
 * an empty text, and LVMGetLVPath fails.
 */
#include "common/common.h"

#include "common/spaces/identity.h"
#include "lvm/lvm_internal.h"

int LVMLvExist(const char *vgPath, const char *name) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  const auto rows = LvmReport("/sbin/lvs", "vg_name,lv_name");
  if (!rows) return -1;
  // The group is compared by the last part of its path, so /dev/vg1 finds vg1.
  return std::any_of(rows->begin(), rows->end(),
                     [&](const auto &row) { return row[0] == BaseName(vgPath) && row[1] == name; });
}

int LVMLvUUIDGet(const char *lvPath, char *uuid, size_t size) {
  if (INVALID(!lvPath || !uuid || size == 0)) return -1;
  // Another group may have the name, too: what runs under it is meant.
  if (const auto running = RunningVolume(lvPath))
    return CopyText(uuid, size, running->volume) ? 0 : RECORD(kErrFailure);
  // Both paths are asked for, so that a volume is found by its name below /dev/vg1 as well as by
  // its mapper node.
  const auto rows = LvmReport("/sbin/lvs", "lv_path,lv_dm_path,lv_uuid");
  if (!rows) return -1;
  *uuid = '\0';
  for (const auto &row : *rows)
    if (row[0] == lvPath || row[1] == lvPath) return CopyText(uuid, size, row[2]) ? 0 : RECORD(kErrFailure);
  // Callers must check for an empty UUID, as 0 doesn't prove that the volume exists.
  return 0;
}

int LVMGetLVPath(const char *pvPath, char *lvPath, size_t size) {
  const AsRoot root;
  if (!pvPath || !lvPath || size == 0) return FAIL(kErrBadParameter, "Bad parameters");
  const auto rows = LvmReport("/sbin/pvs", "pv_name,vg_name,lv_name");
  if (!rows) return -1;
  // A device can have several rows, one for each piece of it; the first that belongs to a volume
  // wins.
  for (const auto &row : *rows) {
    if (!IsSameDevice(row[0], pvPath) || row[2].empty()) continue;  // a free part has no volume
    return CopyText(lvPath, size, Format("/dev/%s/%s", row[1].c_str(), row[2].c_str())) ? 0 : RECORD(kErrFailure);
  }
  return RECORD(kErrNotFound);
}
