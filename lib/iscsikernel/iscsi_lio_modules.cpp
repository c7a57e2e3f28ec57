#include "common/common.h"

#include <sys/mount.h>

#include "iscsikernel/iscsikernel_internal.h"

int LioStart(Place caller) {
  constexpr char kJob[] = "iscsitrg_insmod", kConfig[] = "/sys/kernel/config";
  if (TEBOiSCSILIOIsModuleAlive()) return 0;
  const AsRoot root;
  if (access(Format("/etc/init/%s.conf", kJob).c_str(), F_OK) == 0) {
    if (Run({"/sbin/initctl", "start", kJob}, caller) < 0) return -1;
  } else if (Run({"/sbin/modprobe", "target_core_mod"}, caller) == 0 && !TEBOiSCSILIOIsModuleAlive() &&
             mount("none", kConfig, "configfs", 0, nullptr) != 0 && errno != EBUSY) {
    return FAIL_AT(caller, kErrNotInKernel, "Failed to mount %s, errno=%m", kConfig);
  }
  return TEBOiSCSILIOIsModuleAlive() ? 0 : FAIL_AT(caller, kErrNotInKernel, "The kernel's target is missing");
}
