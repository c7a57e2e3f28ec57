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

int TEBOServiceSSHPortSet(int port) {
  const AsRoot root;
  if (INVALID(port < 1 || port > 65535)) return -1;
  if (SetSetting("ssh_port", std::to_string(port)) < 0) return -1;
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
  constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config";
  if (INVALID(!conf) || TEBOServiceSSHPortSet(conf->port) < 0) return -1;
  const int code = ChangeFile(kOptions, [&](std::string &text) { return SetPort(text, conf->port), true; });
  return code == 0 || (code == kErrOpen && errno == ENOENT) ? 0 : FAIL(code, "Failed to change %s, errno=%m", kOptions);
}
