/*
 * Finds physical volumes whose devices have room to grow. LVMPvExpansible gives 1 or 0 for one
 * device, and LVMVgExpansible counts those in a group; in both, -1 is a failure.
 */
#include "common/common.h"

#include <inttypes.h>

#include "lvm/lvm_internal.h"

int LVMPvExpansible(const char *pvPath, uint64_t *kibibytes) {
  const AsRoot root;
  if (!pvPath || !kibibytes) return FAIL(kErrBadParameter, "Bad parameters");
  const auto rows = LvmReport("/sbin/pvs", "pv_name,pv_size,dev_size,pe_start,vg_extent_size");
  if (!rows) return FAILED("Failed to get pv size %s", pvPath);
  const auto row =
      std::find_if(rows->begin(), rows->end(), [pvPath](const auto &each) { return IsSameDevice(each[0], pvPath); });
  if (row == rows->end()) return FAIL(kErrNotFound, "Failed to get pv size %s", pvPath);
  // A field that can't be read as a number counts as 0.
  const auto number = [&row](size_t field) { return ParseNumber<uint64_t>((*row)[field]).value_or(0); };
  const uint64_t pv = number(1), device = number(2), start = number(3), extent = number(4);
  *kibibytes = device / 1024;
  // With a volume of 100 MiB, data starting at 1 MiB and extents of 4 MiB, the device must exceed
  // 105 MiB: a smaller remainder holds no whole extent.
  return device > pv + start + extent;
}

int LVMVgExpansible(const LVM_VG_INFO *vg, PTLIBSZHASH *sizes) {
  if (!vg) return FAIL(kErrBadParameter, "Bad parameters");
  int count = 0;
  for (int i = 0; i < vg->pvs->count; i++) {
    uint64_t size;
    const int expansible = LVMPvExpansible(vg->pvs->items[i], &size);
    if (expansible < 0) return -1;
    if (!expansible) continue;
    count++;
    // The sizes are in KiB. Entries set before a later failure stay in the caller's table.
    if (sizes && TLIBCSzHashSetValue(sizes, vg->pvs->items[i], Format("%" PRIu64, size).c_str()) < 0) return -1;
  }
  return count;
}
