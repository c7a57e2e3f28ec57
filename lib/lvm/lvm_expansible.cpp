#include "common/common.h"

#include <inttypes.h>

#include "lvm/lvm_internal.h"

int LVMPvExpansible(const char *pvPath, uint64_t *kibibytes) {
  if (!pvPath || !kibibytes) return FAIL(kErrBadParameter, "Bad parameters");
  const auto rows = LvmReport("/sbin/pvs", "pv_size,dev_size,pe_start,vg_extent_size", pvPath);
  if (!rows || rows->empty() || rows->front().size() != 4) return FAILED("Failed to get pv size %s", pvPath);
  const auto number = [&rows](size_t field) { return ParseNumber<uint64_t>(rows->front()[field]).value_or(0); };
  const uint64_t pv = number(0), device = number(1), start = number(2), extent = number(3);
  *kibibytes = device / 1024;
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
    if (sizes && TLIBCSzHashSetValue(sizes, vg->pvs->items[i], Format("%" PRIu64, size).c_str()) < 0) return -1;
  }
  return count;
}
