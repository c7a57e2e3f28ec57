/*
 * Reads the physical volumes from the LVM report into plain records and gives callers copies that
 * they own. ReadPvs does the reading and filtering for both the single lookup and the full list. A
 * report that can't be had is a failure, kept apart from an empty result.
 */
#include "common/common.h"

#include "lvm/lvm_internal.h"

namespace {

// All physical volumes, or the one on a device.
std::optional<std::vector<LVM_PV_SB>> ReadPvs(const char *device) {
  const auto rows = LvmReport("/sbin/pvs", "pv_name,vg_name,vg_uuid,pv_count");
  if (!rows) return std::nullopt;
  std::vector<LVM_PV_SB> pvs;
  for (const auto &row : *rows) {
    if (!row[0].starts_with('/') || (device && !IsSameDevice(row[0], device)))
      continue;  // one that is missing has no path
    // The new record starts zeroed, so fields that aren't set below read as empty.
    LVM_PV_SB &pv = pvs.emplace_back();
    CopyText(pv.path, sizeof pv.path, row[0]);
    // A group whose name doesn't begin with vg leaves the path empty; its UUID still shows that
    // there is one.
    if (row[1].starts_with("vg")) CopyText(pv.vgPath, sizeof pv.vgPath, "/dev/" + row[1]);
    CopyText(pv.vgUuid, sizeof pv.vgUuid, row[2]);
    pv.pvCount = ParseNumber(row[3]).value_or(0);
  }
  return pvs;
}

// The copy comes from malloc because it is released with free.
LVM_PV_SB *CopyPv(const LVM_PV_SB &pv) {
  auto *copy = static_cast<LVM_PV_SB *>(malloc(sizeof pv));
  if (!copy) return FAIL(kErrNoMemory, "Failed to calloc, errno=%m"), nullptr;
  *copy = pv;
  return copy;
}

}  // namespace

int LVMIsSupport() { return TLIBCSupportRAID(); }

int LVMPvScan() {
  const Arguments command = {"/sbin/lvm", "pvscan"};
  const int status = RunLvm(command);
  return status == 0 ? 0 : FAIL(kErrCommand, "Failed to '%s', errno=[%d]", CommandLine(command).c_str(), status);
}

// Gives 1 and a record to free, 0 when the device holds no physical volume or the machine has no
// RAID support, and -1 on a failure.
int LVMPvSBGet(const char *device, LVM_PV_SB **pv) {
  const AsRoot root;
  if (!device || !pv) return FAIL(kErrBadParameter, "Bad parameters");
  if (!LVMIsSupport()) return 0;
  const auto pvs = ReadPvs(device);
  if (!pvs) return -1;
  if (pvs->empty()) return 0;
  *pv = CopyPv(pvs->front());
  return *pv ? 1 : -1;
}

int LVMIsDevPV(const char *device) {
  // LVMPvSBGet leaves this untouched unless it finds something, and free accepts NULL.
  LVM_PV_SB *pv = nullptr;
  const int found = LVMPvSBGet(device, &pv);
  free(pv);
  // A failed lookup, -1, also counts as yes, so a device that can't be examined isn't taken for an
  // unused one.
  return found != 0;
}

int LVMPvSBEnum(LVM_PV_SB_LIST **list) {
  const AsRoot root;
  if (!list) return FAIL(kErrBadParameter, "Bad parameters");
  *list = nullptr;
  const auto pvs = ReadPvs(nullptr);
  if (!pvs) return -1;
  for (const LVM_PV_SB &pv : *pvs) {
    LVM_PV_SB *copy = CopyPv(pv);
    // After a successful push the list owns the copy; otherwise it is still ours to free.
    if (copy && LVMPvSBListPush(list, copy) == 0) continue;
    free(copy);
    // The caller gets NULL rather than a pointer to freed nodes.
    LVMPvSBListFree(std::exchange(*list, nullptr));
    return -1;
  }
  return static_cast<int>(pvs->size());
}
