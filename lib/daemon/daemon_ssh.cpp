#include "common/common.h"

#include <tebosdk/firewall.h>

#include "base/change.h"
#include "common/lines.h"
#include "common/services/ports_in_force.h"
#include "daemon/daemon_internal.h"

// All other lines say who may log in and how. The port comes first: behind the first "Match" it can't stand.
static void SetPort(std::string &text, int port) {
  const auto isPort = [](std::string_view line) {
    const auto words = Split(line, " \t=\r");
    return !words.empty() && strcasecmp(std::string(words[0]).c_str(), "port") == 0;
  };
  text = Format("Port %d\n", port) + WithLine(text, isPort, nullptr);
}

static bool IsPort(int port) { return port >= 1 && port <= 65535; }

static int StorePort(int port, Place caller = Here()) { return SetSetting("ssh_port", std::to_string(port), caller); }

// The daemon's options and the port that the firewall goes by: both or none. 0 or -1.
static int StoreBoth(int port, Place caller = Here()) {
  constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config";
  FileChange options(kOptions);
  if (!options && options.Code() == kErrOpen && errno == ENOENT) return StorePort(port, caller);
  const std::string old = options.text;
  SetPort(options.text, port);
  if (const int code = options ? options.Save() : options.Code())
    return FAIL_AT(caller, code, "Failed to change %s, errno=%m", kOptions);
  if (StorePort(port, caller) == 0) return 0;
  if (ReplaceFile(kOptions, old) != 0) LOG(LOG_ERR, "Failed to take back the port in %s, errno=%m", kOptions);
  return -1;
}

int TEBOServiceSSHPortSet(int port) {
  const AsRoot root;
  if (INVALID(!IsPort(port)) || StorePort(port) < 0) return -1;
  const KeepRecord record;
  PutPortsInForce();
  return 0;
}

int TEBOServiceSSHConfGet(TEBO_SSH_CONF *conf) {
  if (INVALID(!conf)) return -1;
  *conf = {};
  return TEBOServiceSSHPortGet(&conf->port);
}

int TEBOServiceSSHConfSet(const TEBO_SSH_CONF *conf) {
  const AsRoot root;
  if (INVALID(!conf || !IsPort(conf->port)) || StoreBoth(conf->port) < 0) return -1;
  const KeepRecord record;
  PutPortsInForce();
  return 0;
}
