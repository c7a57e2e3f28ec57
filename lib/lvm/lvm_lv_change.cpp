/*
 * Creates, grows, removes and renames logical volumes by running the LVM tools. Sizes are in MiB,
 * and 0 asks for all the space there is. Creating needs the group's record and fails without it;
 * growing uses the record only to skip a call that would change nothing. Result turns an exit
 * status into 0 or a recorded failure.
 */
#include "common/common.h"

#include <inttypes.h>

#include "common/spaces/foreign_groups.h"
#include "lvm/lvm_internal.h"

namespace {

// The default argument is evaluated at the call, so the failure is recorded for the function that
// ran the tool.
int Result(const Arguments &command, int status, Place caller = Here()) {
  if (status == 0) return 0;
  return FAIL_AT(caller, kErrCommand, "Failed to '%s', err='%d', WEXITSTATUS(err)='%d'", CommandLine(command).c_str(),
                 status, status);
}

// Whether a volume has the size already, in whole extents, or nothing is left to grow into.
bool IsLargeEnough(const LVM_VG_SB &vg, const char *name, uint64_t mebibytes) {
  const LVM_LV *lv = vg.lvs;
  while (lv && strcmp(lv->name, name) != 0) lv = lv->next;
  // An unknown volume is left for the tool to report; the test for 0 also guards the divisions
  // below.
  if (!lv || vg.extentSize == 0) return false;
  if (mebibytes == 0) return vg.freeSize == 0;
  // With extents of 4 MiB, a request for 10 MiB rounds up to 3 extents and matches a volume of 12
  // MiB. Only an equal count matches, so a request below the present size still reaches the tool.
  return ((mebibytes << 20) + vg.extentSize - 1) / vg.extentSize == lv->size / vg.extentSize;
}

}  // namespace

int LVMLvCreate(const char *vgPath, const char *name, uint64_t mebibytes) {
  const AsRoot root;
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  VgSb vg;
  const int found = LVMVgSBGet(vgPath, Out(vg));
  if (found != 1) return FAIL(kErrNotFound, "failed to get vg info of [%s]", vgPath);
  TakeNameBack(Format("%s/%s", vgPath, name), vg->uuid);
  // Blocks of an old file system would make the tool ask, and nobody answers.
  Arguments command = {"/sbin/lvcreate", vgPath, "-y", "-Wy", "-n", name};
  // A request that reaches the free space, counted in whole MiB, takes all of it: with 100 MiB
  // free, 99 is passed as a size, but 100 or 200 means everything.
  if (mebibytes && mebibytes < vg->freeSize >> 20)
    command.insert(command.end(), {"--size", Format("%" PRIu64 "M", mebibytes)});
  else
    command.emplace_back("-l100%FREE");
  if (Result(command, RunLvm(command, "/var/log/lvm_lv_create_log")) < 0) return -1;
  // The volume exists by now, so a failure here is only logged.
  if (chmod(vgPath, 0755) != 0) LOG(LOG_ERR, "Failed to chmod '%s' to '%X', errno=%m", vgPath, 0755U);
  return 0;
}

int LVMLvExpand(const char *vgPath, const char *name, uint64_t mebibytes) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  VgSb vg;
  const int found = LVMVgSBGet(vgPath, Out(vg));
  // A failed lookup is no reason to stop: lvextend runs all the same and its status decides.
  if (found == 1 && IsLargeEnough(*vg, name, mebibytes)) return 0;  // the tool would fail
  Arguments command = {"/sbin/lvextend", "--alloc", "inherit", Format("%s/%s", vgPath, name)};
  // Without a plus sign the size is the new total, not the amount to add.
  if (mebibytes)
    command.insert(command.end(), {"--size", Format("%" PRIu64 "M", mebibytes)});
  else
    command.emplace_back("-l100%VG");
  return Result(command, RunLvm(command, "/var/log/lv_log_expand"));
}

int LVMLvRemove(const char *vgPath, const char *name) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  // The -f keeps the tool from asking for confirmation.
  if (RunLvm({"/sbin/lvremove", "-f", Format("%s/%s", vgPath, name)}) == 0) return 0;
  return FAIL(kErrCommand, "Failed to lvremove %s/%s", vgPath, name);
}

int LVMLvRename(const char *vgPath, const char *oldName, const char *newName) {
  if (!vgPath || !oldName || !newName) return FAIL(kErrBadParameter, "Bad parameters");
  const Arguments command = {"/sbin/lvm", "lvrename", vgPath, oldName, newName};
  return Result(command, RunLvm(command));
}
