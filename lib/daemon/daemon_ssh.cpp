#include "common/common.h"

#include <tebosdk/firewall.h>

#include "common/config_text.h"
#include "common/lines.h"
#include "common/services/ports_in_force.h"
#include "common/together.h"
#include "daemon/daemon_internal.h"

namespace {

constexpr char kOptions[] = "/etc/ssh/tebo_sshd_config", kJournal[] = "/etc/.ssh_port";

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

// All other lines say who may log in and how. The port comes first: behind the first "Match" it can't stand. A new one is
// for all addresses, as those with a port of their own would keep the daemon there.
std::string WithPort(const std::string &options, int port, bool isNew) {
  const std::string number = std::to_string(port);
  std::string text = "Port " + number + '\n';
  bool isThere = false;
  ForEachLine(options, [&](std::string_view line) {
    const std::string_view old = PortOf(line);
    const bool isOfAddress = !old.empty() && old.data()[-1] == ':';
    isThere = isThere || old == number;
    if (old.empty() || (isOfAddress && !isNew))
      text += line;
    else if (isOfAddress)
      text.append(line.begin(), old.begin() - 1).append(old.end(), line.end());
  });
  return isThere && !isNew ? options : text;
}

bool IsPort(int port) { return port >= 1 && port <= 65535; }

// The daemon's options, where it has any, and the port that the firewall goes by: both change, or none does. 0 or -1.
int Store(const std::optional<std::string> &options, int port, Place caller) {
  FileChange settings(kSettings, {.create = true});
  if (!settings) return FAIL_AT(caller, settings.Code(), "Failed to read %s, errno=%m", kSettings);
  const auto isPort = [](std::string_view line) { return KeyIn(line) == "ssh_port"; };
  settings.text = WithLine(settings.text, isPort, Format("ssh_port=\"%d\"", port).c_str());
  std::vector<NewText> texts;
  if (options) texts.push_back({kOptions, *options, 0644});
  texts.push_back({kSettings, settings.text, 0644});
  return ReplaceTogether(kJournal, texts, {}, caller);
}

// The old port stays where the firewall refuses the new one; a system without a firewall takes any. 0 or -1.
int ChangePort(int port, bool withOptions, Place caller = Here()) {
  constexpr char kFirewall[] = "/usr/tebo/sbin/tebofirewalltool";
  const TogetherLock change(kJournal, 30, caller);
  int old;
  if (!change || TEBOServiceSSHPortGet(&old) < 0) return -1;
  const auto options = withOptions ? ReadFile(kOptions) : std::nullopt;
  if (withOptions && !options && errno != ENOENT)
    return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", kOptions);
  const auto changed = options ? WithPort(*options, port, port != old) : options;
  if (Store(changed, port, caller) < 0) return -1;
  if (PutPortsInForce() == 0 || access(kFirewall, F_OK) != 0) return 0;

  const KeepRecord record;
  const auto now = changed ? ReadFile(kOptions) : changed;
  const bool isOurs = now == changed;  // else somebody has written his own since, which stay
  Store(isOurs || !now ? options : WithPort(*now, old, true), old, caller);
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
