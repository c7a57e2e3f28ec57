// The DHCPv6 client of an interface. Several settings share one, which runs with what they ask for together.
#include "common/common.h"

#include <tebosdk/pppoe.h>
#include <tebosdk/steps/net.h>

#include "base/change.h"
#include "base/pause.h"
#include "common/tmp_files.h"
#include "net/net_internal.h"

namespace {

constexpr char kClientModes[] = "/tmp/dhcpv6_mode";
constexpr std::pair<int, const char *> kNames[] = {{0, "off"},
                                                   {DHCPV6_ADDRESS, "client"},
                                                   {DHCPV6_INFO, "info"},
                                                   {DHCPV6_PREFIX, "pd"},
                                                   {DHCPV6_ADDRESS | DHCPV6_PREFIX, "pd-client"}};
constexpr char kAskForTunnel[] = "also request dhcp6.aftr-name;";  // "request" alone would ask for nothing else

const char *Name(int mode) {
  for (const auto &[value, name] : kNames)
    if (value == mode) return name;
  return "off";
}

int RecordedMode(const char *interface) {
  const std::string text = OwnKeyValue(kClientModes, interface).value_or("");
  for (const auto &[value, name] : kNames)
    if (text == name) return value;
  return 0;
}

bool RecordMode(const char *interface, int mode) {
  return SetOwnKeyValue(kClientModes, interface, Name(mode)) ||
         (FAILED("Fail to set key [%s]=[%s] in %s", "MODE", Name(mode), kClientModes), false);
}

bool IsRunning(const char *interface) {
  const std::string path = Format("/tmp/dhclient6-%s.pid", interface);
  const int pid = IsOwnFile(path.c_str()) ? TLIBCReadPidFile(path.c_str()) : 0;
  return TLIBCProcAlive(pid) == 1 && ReadFirstLine(Format("/proc/%d/comm", pid)) == "dhclient";
}

bool Act(const char *action, const char *interface, int mode) {
  Arguments command = {std::string("/sbin/") + action, "dhcp-client6", Format("IFACE=%s", interface)};
  if (mode) command.push_back(Format("ACTION=%s", Name(mode)));
  if (Run(command) == 0) return true;
  return FAIL(kErrCommand, "Failed to operate dhclient [%s] on interface [%s] with action [%s]", action, interface,
              Name(mode)),
         false;
}

bool Start(const char *interface, int mode) { return Act("start", interface, mode) && WaitStarted(interface); }
bool Stop(const char *interface) {
  if (!Act("stop", interface, 0)) return false;
  WaitStopped(interface);
  return true;
}

bool IsOneMode(const char *interface, int mode) {
  if (!IsInterfaceName(interface)) return FAIL(kErrBadParameter, "Invalid device name."), false;
  if (mode == DHCPV6_ADDRESS || mode == DHCPV6_INFO || mode == DHCPV6_PREFIX) return true;
  return FAIL(kErrBadParameter, "Invalid mode [%x].", mode), false;
}

// One change at a time, for all interfaces.
class ClientLock {
 public:
  explicit ClientLock(int seconds = 30, Place caller = Here()) : lock_("/run/dhcpv6", seconds) {
    if (lock_.Code()) FAIL_AT(caller, kErrLock, "Failed to get file lock of [%s].", "/run/dhcpv6");
  }
  explicit operator bool() const { return lock_.Code() == 0; }

 private:
  ChangeLock lock_;
};

std::string ClientConfig(const char *interface) { return Format("/etc/dhclient/ipv6/dhcpv6.conf.%s", interface); }

}  // namespace

int Wait(const char *interface, int running) {
  const AsRoot root;
  for (int i = 0; i < 50; i++) {  // five seconds
    if (IsRunning(interface) == static_cast<bool>(running)) return running;
    Pause(100 * 1000);
  }
  return 0;
}
int WaitStarted(const char *interface) { return Wait(interface, 1); }
int WaitStopped(const char *interface) { return Wait(interface, 0); }

void Restore(const char *interface, int mode) {
  const AsRoot root;
  const KeepRecord keep;
  if (!RecordMode(interface, mode)) LOG(LOG_WARNING, "Failed to restore on config [%s]=[%s].", interface, Name(mode));
  if (!Act("stop", interface, 0)) LOG(LOG_WARNING, "Failed to restore on stop [%s]=[%s].", interface, Name(mode));
  if (mode && !Act("start", interface, mode))
    LOG(LOG_WARNING, "Failed to restore on start [%s]=[%s].", interface, Name(mode));
}

int Dhcpv6Start(const char *interface, int mode) {
  const AsRoot root;
  const ClientLock lock;
  if (!lock || !IsOneMode(interface, mode)) return -1;
  const int recorded = RecordedMode(interface), wanted = mode == DHCPV6_INFO ? recorded : recorded | mode;
  if (IsRunning(interface)) {
    if (recorded & mode)
      return LOG(LOG_INFO, "DHCPv6 is running on interface [%s] with action [%s].", interface, Name(mode)), 0;
    if (!Stop(interface)) LOG(LOG_WARNING, "Failed to stop dhcpv6 on [%s] with mode [%s]", interface, Name(recorded));
  }
  // A client that only asks for information ends when it has it.
  if (!wanted) return Act("start", interface, DHCPV6_INFO) ? 0 : -1;
  if (RecordMode(interface, wanted) && Start(interface, wanted)) return 0;
  FAIL(kErrCommand, "Failed to start dhcpv6 on [%s] with mode [%s]", interface, Name(wanted));
  Restore(interface, recorded);
  return -1;
}

int Dhcpv6Stop(const char *interface, int mode) {
  const AsRoot root;
  const ClientLock lock;
  if (!lock || !IsOneMode(interface, mode)) return -1;
  const int recorded = RecordedMode(interface), rest = recorded & ~mode;
  if (!IsRunning(interface) || !(recorded & mode)) {
    // A client that ended by itself must not come back with the next start of another mode.
    if (recorded & mode) RecordMode(interface, rest);
    return LOG(LOG_INFO, "DHCPv6 is not running on interface [%s] with action [%s].", interface, Name(mode)), 0;
  }
  if (RecordMode(interface, rest) && Stop(interface) && (!rest || Start(interface, rest))) return 0;
  FAIL(kErrCommand, "Failed to stop dhcpv6 on [%s] with mode [%s]", interface, Name(mode));
  Restore(interface, recorded);
  return -1;
}

// The interface has lost its address, and the client doesn't know. It asks by the link-local address.
void RenewDhcpv6Lease(const char *interface) {
  constexpr int kTentative = 0x40;
  const auto isReady = [interface] {
    const auto addresses = ReadIpv6Addresses(interface);
    return !addresses || std::any_of(addresses->begin(), addresses->end(), [](const NET_V6_ADDR_INFO &each) {
      return each.scope == IFA_LINK && !(each.flags & kTentative);
    });
  };
  for (Deadline end(5); !isReady() && end.Sleep();) continue;
  const ClientLock lock(5);  // a script of the client may have called
  const int mode = RecordedMode(interface) | DHCPV6_ADDRESS;
  if (!lock || !RecordMode(interface, mode)) return;
  if (IsRunning(interface)) Stop(interface);
  Start(interface, mode);
}

int Dhcpv6OptionQuery(const char *interface, int options) {
  const AsRoot root;
  const ClientLock lock;
  if (!lock) return -1;
  if (!IsInterfaceName(interface)) return FAIL(kErrBadParameter, "Invalid device name.");
  constexpr char kTemplate[] = "/etc/dhclient/ipv6/dhclient.conf";
  const std::string config = ClientConfig(interface);
  const auto common = access(config.c_str(), F_OK) == 0 ? std::nullopt : ReadFile(kTemplate);
  const int code = ChangeFile(config,
                              [&](std::string &text) {
                                if (common) text = *common;
                                if (options & DHCPV6_TUNNEL_NAME && text.find(kAskForTunnel) == std::string::npos) {
                                  if (!text.empty() && !text.ends_with('\n')) text += '\n';
                                  text.append(kAskForTunnel).append("\n");
                                }
                                return true;
                              },
                              {.create = true});
  if (code) LOG(LOG_ERR, "Failed to set dhcpv6 option : %s", kAskForTunnel);
  const int recorded = RecordedMode(interface);
  if (!IsRunning(interface)) return Act("start", interface, DHCPV6_INFO) ? 0 : FAILED("Failed to start dhcpv6 info.");
  return Act("restart", interface, recorded) && WaitStarted(interface) ? 0 : FAILED("Failed to restart dhcpv6.");
}

int Dhcpv6OptionClean(const char *interface, int options) {
  const AsRoot root;
  const ClientLock lock;
  if (!lock) return -1;
  if (!IsInterfaceName(interface)) return FAIL(kErrBadParameter, "Invalid device name.");
  const std::string config = ClientConfig(interface);
  if (!(options & DHCPV6_TUNNEL_NAME) || access(config.c_str(), F_OK) != 0) return 0;
  const int code = ChangeFile(config, [](std::string &text) {
    std::string rest;
    for (const std::string_view line : Split(std::string_view(text), "\n"))
      if (line.find("request dhcp6.aftr-name;") == std::string_view::npos) rest.append(line).append("\n");
    text = rest;
    return true;
  });
  return code ? FAIL(code, "Failed to change %s, errno=%m", config.c_str()) : 0;
}

int TLIBNetDHCPServerRestart() {
  const AsRoot root;
  const int status = Run({"/etc/rc.network", "nat-restart-dhcp"});
  return status < 0 ? FAILED("Failed to restart DHCP SERVER") : status;
}

int TEBODhcpv6ServerSyncMtu(int enable) {
  const AsRoot root;
  constexpr char kParameters[] = "/etc/dhcpd/dhcpd-raparam.conf";
  constexpr int kLeast = 1280;  // of IPv6
  if (enable != 1) return unlink(kParameters), TLIBNetDHCPServerRestart();
  TEBO_PPPOE_CONF *list;
  const int count = TEBOPPPoEConfigGetAll(&list);
  if (count < 1) return FAILED("Failed to get pppoe config");
  const Heap<TEBO_PPPOE_CONF> owner(list);
  int mtu = 0;
  for (int i = 0; i < count; i++) {
    const int own = ParseNumber(list[i].mtu).value_or(0);
    if (own > 0 && TEBOPPPoECheckStatus(list[i].id) != PPPOE_DISABLED) mtu = mtu ? std::min(mtu, own) : own;
  }
  const int code = mtu ? ReplaceFile(kParameters, Format("ra-param=lbr0,mtu:%d,600\n", std::max(mtu, kLeast))) : 0;
  return code ? FAIL(code, "Failed to open file [%s].", kParameters) : TLIBNetDHCPServerRestart();
}
