#include "common/common.h"

#include <tebosdk/firewall.h>

#include "base/change.h"
#include "daemon/daemon_internal.h"

// The port comes first: behind the first "Match" there may be none. All other lines say who may log in and how.
static void SetPort(std::string &text, int port) {
  std::string changed = Format("Port %d\n", port);
  bool isInMatch = false;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = rest.substr(0, rest.find('\n'));
    rest.remove_prefix(std::min(line.size() + 1, rest.size()));
    const auto words = Split(line, " \t=\r");
    const std::string key(words.empty() ? "" : words[0]);
    isInMatch = isInMatch || strcasecmp(key.c_str(), "match") == 0;
    if (isInMatch || strcasecmp(key.c_str(), "port") != 0) changed.append(line) += '\n';
  }
  text = changed;
}

int TEBOServiceSSHPortSet(int port) {
  if (INVALID(port < 1 || port > 65535)) return -1;
  return SetSetting("ssh_port", std::to_string(port));
}

int TEBOServiceSSHConfGet(TEBO_SSH_CONF *conf) {
  if (INVALID(!conf)) return -1;
  *conf = {};
  return TEBOServiceSSHPortGet(&conf->port);
}

int TEBOServiceSSHConfSet(const TEBO_SSH_CONF *conf) {
  constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config";
  if (INVALID(!conf) || TEBOServiceSSHPortSet(conf->port) < 0) return -1;
  const int code = ChangeFile(kOptions, [&](std::string &text) { return SetPort(text, conf->port), true; });
  return code == 0 || (code == kErrOpen && errno == ENOENT) ? 0 : FAIL(code, "Failed to change %s, errno=%m", kOptions);
}
