#include "common/common.h"

#include "lvm/lvm_internal.h"

static int Run2(const char *tool, const char *first, const char *second) {
  if (!first || !second) return FAIL(kErrBadParameter, "Bad parameters");
  return RunLvm({tool, first, second});
}

int LVMVgCreate(const char *vgPath, PTLIBSZLIST pvs) {
  if (!vgPath || !pvs) return FAIL(kErrBadParameter, "Bad parameters");
  Arguments command = {"/sbin/vgcreate", "--physicalextentsize", "4m", vgPath};
  for (int i = 0; i < pvs->count; i++) command.emplace_back(pvs->items[i]);
  return RunLvm(command) == 0 ? 0 : RunLvm(command);
}

int LVMVgExpand(const char *vgPath, const char *pvPath) { return Run2("/sbin/vgextend", vgPath, pvPath); }
int LVMVgReduce(const char *vgPath, const char *pvPath) { return Run2("/sbin/vgreduce", vgPath, pvPath); }

int LVMVgRemove(const char *vgPath) {
  if (!vgPath || strncmp(vgPath, "/dev/vg", 7) != 0) return FAIL(kErrBadParameter, "Bad parameters");
  return RunLvm({"/sbin/vgremove", "-f", vgPath}) == 0 ? 0 : FAILED("Failed to vgremove '%s'", vgPath);
}

int LVMVgRename(const char *vgPath, const char *vgName, const char *newName) {
  const char *old = vgPath ? vgPath : vgName;
  if (!old || !newName) return FAIL(kErrBadParameter, "BAD_PARAMETERS");
  return RunLvm({"/sbin/lvm", "vgrename", old, newName});
}

static int Switch(const char *option, const char *vg) {
  Arguments command = {"/sbin/vgchange", option};
  if (vg) command.emplace_back(vg);
  return RunLvm(command);
}

int LVMVgActivate(const char *vg) { return Switch("-ay", vg); }
int LVMVgDeActivate(const char *vg) { return Switch("-an", vg); }
