#include "common/common.h"

#include "service/service_internal.h"

// The packages have a tool, and scripts of their own.
static void SwitchPackages(const char *action) {
  constexpr char kPackages[] = "/usr/tebo/bin/tebopkg";
  LOG(LOG_INFO, "teboservice: %s all packages ...", action);
  if (access(kPackages, X_OK) == 0 && Run({kPackages, "onoffall", action}) != 0)
    LOG(LOG_ERR, "Failed to %s packages", action);
  for (const std::string &script : Glob("/usr/local/etc/rc.d/*.sh").value_or(std::vector<std::string>()))
    Run({script, action});
}

int TEBOServiceOnOffALL(int action) {
  constexpr char kReason[] = "ErrNetService";
  if (action == 1) {
    SwitchPackages("stop");
    if (TLIBNetService(NET_SERVICE_ALL, ACTION_STOP, nullptr) < 0 ||
        TLIBServiceTypePauseByReason(SERVICE_TYPE_APPLICATION, kReason) < 0)
      return FAILED_BY("Failed to stop net service.");
  } else if (action == 2) {
    if (TLIBNetService(NET_SERVICE_ALL, ACTION_START, nullptr) < 0 ||
        TLIBServiceTypeResumeByReason(SERVICE_TYPE_APPLICATION, kReason) < 0)
      return FAILED_BY("Failed to start net service.");
    SwitchPackages("start");
  }
  return 0;
}
