#include "common/common.h"

#include "lvm/lvm_internal.h"

static int Change(const Arguments &command, Place caller = Here()) {
  const int status = RunLvm(command, caller);
  return status == 0 ? 0
                     : FAIL_AT(caller, kErrCommand, "Failed to '%s', errno=%d", CommandLine(command).c_str(), status);
}

int LVMVgCreate(const char *vgPath, PTLIBSZLIST pvs) {
  if (!vgPath || !pvs) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(pvs);
  Arguments command = {"/sbin/vgcreate", "--physicalextentsize", "4m", vgPath};
  command.insert(command.end(), pvs->items, pvs->items + pvs->count);
  return RunLvm(command) == 0 ? 0 : Change(command);
}

int LVMVgExpand(const char *vgPath, const char *pvPath) {
  if (!vgPath || !pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(pvPath);
  return Change({"/sbin/vgextend", vgPath, pvPath});
}

int LVMVgReduce(const char *vgPath, const char *pvPath) {
  if (!vgPath || !pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(pvPath);
  return Change({"/sbin/vgreduce", vgPath, pvPath});
}

int LVMVgRemove(const char *vgPath) {
  const AsRoot root;
  if (!vgPath || strncmp(vgPath, "/dev/vg", 7) != 0) return FAIL(kErrBadParameter, "Bad parameters");
  if (CheckIdle(vgPath) < 0) return -1;  // the tool would first remove what nobody uses
  if (RunLvm({"/sbin/vgremove", "-f", vgPath}) != 0) return FAIL(kErrCommand, "Failed to vgremove '%s'", vgPath);
  return RemoveVgFolder(vgPath) ? 0 : FAIL(kErrUnlink, "Failed to rm -rf '%s'", vgPath);
}

int LVMVgRename(const char *vgPath, const char *vgName, const char *newName) {
  const char *old = vgPath ? vgPath : vgName;
  if (!old || !newName) return FAIL(kErrBadParameter, "BAD_PARAMETERS");
  return Change({"/sbin/lvm", "vgrename", old, newName});
}

// As LVM writes it, which no name of a group here is like.
static bool IsUuid(std::string_view text) { return text.size() == 38 && text[6] == '-'; }

static int Switch(const char *option, const char *vg, Place caller = Here()) {
  Arguments command = {"/sbin/vgchange", option};
  if (vg && IsUuid(vg))
    command.insert(command.end(), {"--select", Format("vg_uuid=%s", vg)});
  else if (vg)
    command.emplace_back(vg);
  return Change(command, caller);
}

int LVMVgActivate(const char *vg) { return Switch("-ay", vg); }
int LVMVgDeActivate(const char *vg) { return Switch("-an", vg); }
