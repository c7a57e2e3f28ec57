#include "common/common.h"

#include "service/service_internal.h"

int TLIBNetService(uint32_t daemons, int action, NET_SERVICE_CHANGE_EVENT *event) {
  constexpr const char *kActions[] = {"stop", "start", "restart", "reload"};
  constexpr int kPrintersDidIt = 0x800;
  if (daemons == 0 || event || action < ACTION_STOP || action > ACTION_RELOAD)
    return FAIL(kErrBadParameter, " bad parameter");
  const FileLock lock(LOCK_NET_SERVICE | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAIL(kErrLock, "lock failed");
  int result = 0;
  if (!(daemons & NET_SERVICE_PRINTER)) return result;
  for (const char *script : {"/usr/tebo/etc/rc.d/S55cupsd.sh", "/usr/tebo/etc/rc.d/S56gcpd.sh"})  // in a job's care
    if (access(script, X_OK) == 0 && Run({"/sbin/initctl", "start", "exec-wrapper", std::string("SERVICE=") + script,
                                          std::string("ACTION=") + kActions[action - ACTION_STOP]}) == 0)
      result = kPrintersDidIt;
  return result;
}
