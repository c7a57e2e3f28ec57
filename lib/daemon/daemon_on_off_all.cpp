#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/service.h>

#include "common/outlive_caller.h"
#include "daemon/daemon_internal.h"

static constexpr char kReason[] = "ErrNetService";

int ErrNetServiceStop() {
  if (TLIBNetService(NET_SERVICE_ALL, ACTION_STOP, nullptr) < 0) return FAILED("TLIBNetService return -1");
  if (TLIBServiceTypePauseByReason(SERVICE_TYPE_APPLICATION, kReason) == 0) return 0;
  return FAILED_BY("TLIBServiceTypePauseByReason(APP) failed");
}

int ErrNetServiceStart() {
  if (TLIBNetService(NET_SERVICE_ALL, ACTION_START, nullptr) < 0) return FAILED("TLIBNetService return -1");
  if (TLIBServiceTypeResumeByReason(SERVICE_TYPE_APPLICATION, kReason) == 0) return 0;
  return FAILED_BY("TLIBServiceTypeResumeByReason(APP) failed");
}

// The packages have a tool, and scripts of their own.
static int SwitchPackages(bool start) {
  constexpr char kPackages[] = "/usr/tebo/bin/tebopkg";
  const char *action = start ? "start" : "stop";
  LOG(LOG_INFO, "teboservice: %s all packages ...", action);
  if (access(kPackages, X_OK) == 0 && Run({kPackages, "onoffall", action}) != 0)
    LOG(LOG_ERR, "Failed to %s packages", action);
  const auto scripts = Glob("/usr/local/etc/rc.d/*.sh").value_or(std::vector<std::string>());
  for (const std::string &script : scripts) Run({script, action});
  LOG(LOG_INFO, "teboservice: finish %s all packages", start ? "started" : "stopped");
  return scripts.empty() ? -1 : 0;
}

int TEBOServiceThirdPartyAll(int start) {
  const AsRoot root;
  return OutliveCaller([start] { return SwitchPackages(start != 0); }).value_or(-1);
}

static int SwitchAll(int action) {
  if (action == 1) {
    TEBOServiceThirdPartyAll(0);
    if (ErrNetServiceStop() < 0) return FAILED_BY("Failed to stop net service.");
  } else if (action == 2) {
    if (ErrNetServiceStart() < 0) return FAILED_BY("Failed to start net service.");
    TEBOServiceThirdPartyAll(1);
  }
  return 0;
}

int TEBOServiceOnOffALL(int action) {
  return OutliveCaller([action] { return SwitchAll(action); }).value_or(-1);
}

int TEBONetServiceEnable(const char *runkey) {
  const AsRoot root;
  if (!runkey || strncmp(runkey, "run", 3) != 0) return RECORD(kErrBadParameter);
  const auto value = KeyValue(kSettings, runkey);
  if (value && strcasecmp(value->c_str(), "yes") == 0) return 1;
  return value && strcasecmp(value->c_str(), "no") == 0 ? 0 : -1;
}

int TEBONetServiceLogSet(unsigned int event) { return TEBOLogSet1(2, 1, event, "", "", "", ""); }
