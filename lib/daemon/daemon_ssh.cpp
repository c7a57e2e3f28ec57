#include "common/common.h"

#include <tebosdk/firewall.h>

#include "common/lines.h"
#include "common/services/ports_in_force.h"
#include "common/turn.h"
#include "daemon/daemon_internal.h"

namespace {

constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config";

// The port that one of sshd's options names: "Port 22", "ListenAddress 10.0.0.1:22" or "[::1]:22", but not "::1".
std::string_view PortOf(std::string_view line) {
  const auto words = Split(line, " \t=\r\n\"'");
  const auto isOption = [&](const char *name) { return strcasecmp(std::string(words[0]).c_str(), name) == 0; };
  if (words.size() < 2) return {};
  const std::string_view value = words[1];
  if (isOption("Port")) return value;
  const size_t colon = value.rfind(':');
  const bool hasPort = colon != value.npos && (value[0] == '[' ? value.back() != ']' : value.find(':') == colon);
  return hasPort && isOption("ListenAddress") ? value.substr(colon + 1) : std::string_view();
}

// All other lines say who may log in and how. The port comes first: behind the first "Match" it can't stand. It is for
// all addresses, as those with a port of their own would keep the daemon there. Nothing changes where it stands already,
// unless it is new.
std::string WithPort(const std::string &options, int port, bool isNew) {
  const std::string number = std::to_string(port);
  std::string text = "Port " + number + '\n';
  bool isThere = false;
  ForEachLine(options, [&](std::string_view line) {
    const std::string_view old = PortOf(line);
    isThere = isThere || old == number;
    if (old.empty())
      text += line;
    else if (old.data()[-1] == ':')
      text.append(line.begin(), old.begin() - 1).append(old.end(), line.end());
  });
  return isThere && !isNew ? options : text;
}

bool IsPort(int port) { return port >= 1 && port <= 65535; }

// The daemon's options, where it has any, and the port that the firewall goes by: both change, or none does. 0 or -1.
template <class Change>
int Store(int port, bool withOptions, const Change &change, Place caller) {
  const auto setPort = [&] { return SetSetting("ssh_port", std::to_string(port), caller); };
  if (!withOptions) return setPort();
  FileChange options(kOptions);
  if (options.Code() == kErrOpen && errno == ENOENT) return setPort();
  if (!options) return FAIL_AT(caller, options.Code(), "Failed to read %s, errno=%m", kOptions);
  const std::string old = options.text;
  options.text = change(old);
  if (const int code = options.Save()) return FAIL_AT(caller, code, "Failed to write %s, errno=%m", kOptions);
  if (setPort() == 0) return 0;
  const bool isOurs = ReadFile(kOptions) == options.text;  // else an editor, who takes no lock, has written his own
  if (isOurs && ReplaceFile(kOptions, old) != 0) LOG(LOG_ERR, "Failed to take back the port in %s, errno=%m", kOptions);
  return -1;
}

// The old port stays where the firewall refuses the new one; a system without a firewall takes any. 0 or -1.
int ChangePort(int port, bool withOptions, Place caller = Here()) {
  constexpr char kFirewall[] = "/usr/tebo/sbin/tebofirewalltool";
  const Turn turn("/etc/.ssh_port", 30, caller);
  int old;
  if (!turn || TEBOServiceSSHPortGet(&old) < 0) return -1;
  const bool isNew = port != old;
  std::string before, after;
  const auto change = [&](const std::string &options) {
    before = options;
    return after = WithPort(options, port, isNew);
  };
  if (Store(port, withOptions, change, caller) < 0) return -1;
  if (PutPortsInForce() == 0 || access(kFirewall, F_OK) != 0) return 0;

  const KeepRecord record;
  const auto takeBack = [&](const std::string &options) {  // what others have written since stays
    return options == after ? before : WithPort(options, old, isNew);
  };
  Store(old, withOptions, takeBack, caller);
  PutPortsInForce();
  return -1;
}

}  // namespace

int TEBOServiceSSHPortSet(int port) {
  const AsRoot root;
  return INVALID(!IsPort(port)) ? -1 : ChangePort(port, false);
}

int TEBOServiceSSHConfGet(TEBO_SSH_CONF *conf) {
  if (INVALID(!conf)) return -1;
  *conf = {};
  return TEBOServiceSSHPortGet(&conf->port);
}

int TEBOServiceSSHConfSet(const TEBO_SSH_CONF *conf) {
  const AsRoot root;
  return INVALID(!conf || !IsPort(conf->port)) ? -1 : ChangePort(conf->port, true);
}
