#include "common/common.h"

#include <inttypes.h>

#include "common/run_logged.h"
#include "lvm/lvm_internal.h"

static int RunWithLog(const Arguments &command, const char *log) {
  const int status = RunLogged(command, log);
  if (status == 0) return 0;
  return FAIL(kErrCommand, "Failed to '%s', err='%d', WEXITSTATUS(err)='%d'", CommandLine(command).c_str(), status,
              status);
}

int LVMLvCreate(const char *vgPath, const char *name, uint64_t mebibytes) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  LVM_VG_SB *read = nullptr;
  const int found = LVMVgSBGet(vgPath, &read);
  const VgSb vg(read);
  if (found != 1) return FAIL(kErrNotFound, "failed to get vg info of [%s]", vgPath);
  // Blocks of an old file system would make the tool ask, and nobody answers.
  Arguments command = {"/sbin/lvcreate", vgPath, "-y", "-Wy", "-n", name};
  if (mebibytes && mebibytes < vg->freeSize >> 20)
    command.insert(command.end(), {"--size", Format("%" PRIu64 "M", mebibytes)});
  else
    command.emplace_back("-l100%FREE");
  if (RunWithLog(command, "/var/log/lvm_lv_create_log") < 0) return -1;
  if (chmod(vgPath, 0755) != 0) LOG(LOG_ERR, "Failed to chmod '%s' to '%X', errno=%m", vgPath, 0755U);
  return 0;
}

int LVMLvExpand(const char *vgPath, const char *name, uint64_t mebibytes) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  Arguments command = {"/sbin/lvextend", "--alloc", "inherit", Format("%s/%s", vgPath, name)};
  if (mebibytes)
    command.insert(command.end(), {"--size", Format("%" PRIu64 "M", mebibytes)});
  else
    command.emplace_back("-l100%VG");
  return RunWithLog(command, "/var/log/lv_log_expand");
}

int LVMLvRemove(const char *vgPath, const char *name) {
  if (!vgPath || !name) return FAIL(kErrBadParameter, "Bad parameters");
  const int result = RunLvm({"/sbin/lvremove", "-f", Format("%s/%s", vgPath, name)});
  return result == 0 ? 0 : FAILED("Failed to lvremove %s/%s", vgPath, name);
}

int LVMLvRename(const char *vgPath, const char *oldName, const char *newName) {
  if (!vgPath || !oldName || !newName) return FAIL(kErrBadParameter, "Bad parameters");
  return RunLvm({"/sbin/lvm", "lvrename", vgPath, oldName, newName});
}
