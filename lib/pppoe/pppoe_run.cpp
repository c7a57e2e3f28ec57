/*
 * Starts and stops connections through the pppoe scripts and tells their state and interface.
 * Nothing is remembered in this process: the state is read anew from the index, from pid and flag
 * files under /run and from the processes in /proc. Start and Stop share a lock for each
 * connection, and around the dialling they keep the resolver's file and give it back. The calls
 * for a port, or for all connections, go through these two by way of ForAll. The interface is
 * found by matching the dialling processes with pppd's pid files.
 */
#include "common/common.h"

#include <net/if.h>
#include <signal.h>
#include <tebosdk/net.h>

#include <functional>

#include "base/containers.h"
#include "base/deadline.h"
#include "common/config_text.h"
#include "common/links.h"
#include "pppoe/pppoe_internal.h"

namespace {

enum Tool { kStart, kStop, kStatus };
// Indexed by Tool, so both have to keep the same order.
constexpr const char *kTools[] = {"/usr/sbin/pppoe-start", "/usr/sbin/pppoe-stop", "/usr/sbin/pppoe-status"};

int RunTool(Tool tool, int id) { return Run({kTools[tool], PppoeConfig(id)}); }

// The processes that dial for a connection, or for any: pppd is given the file of its options, and the scripts that start it
// once more that of the connection.
std::vector<pid_t> Dialers(int id = 0) {
  // Arguments in cmdline are divided by zero bytes. With one on each side the path has to be a
  // whole argument, so options_1 isn't found in options_12. For id 0 the end is left open, and the
  // beginning of the path matches any connection.
  const auto argument = [id](const std::string &path, const char *any) {
    return std::string(1, '\0') + (id ? path + '\0' : any);
  };
  const std::string options = argument(PppoeOptions(id), "/etc/ppp/options_"),
                    config = argument(PppoeConfig(id), "/etc/ppp/pppoe_");
  std::vector<pid_t> pids;
  const Dir processes(opendir("/proc"));
  while (const dirent *entry = processes ? readdir(processes.get()) : nullptr) {
    const auto pid = ParseNumber(entry->d_name);
    // Entries of /proc that aren't processes get an empty name and are skipped below, before *pid
    // is used.
    const std::string name = pid ? ReadFirstLine(Format("/proc/%d/comm", *pid)).value_or("") : "";
    const bool isScript = name == "pppoe-start" || name == "pppoe-connect";
    // The same paths can appear in a container, whose connections aren't those of this system.
    if ((!isScript && name != "pppd") || IsInContainer(*pid)) continue;
    // The added zero ends the last argument even if the text came without one.
    const std::string command = ReadFile(Format("/proc/%d/cmdline", *pid)).value_or("") + '\0';
    if (command.find(isScript ? config : options) != std::string::npos) pids.push_back(*pid);
  }
  return pids;
}

// A start that gave up may leave pppd behind, and the next one would add a second link.
void EndDialers(int id) {
  // The list is taken anew in each round, so processes that a script starts meanwhile get the
  // signal too. When the time is up it returns without a word; callers that need to know look at
  // Dialers again.
  for (Deadline end(10);;) {
    const auto pids = Dialers(id);
    for (const pid_t pid : pids) kill(pid, SIGTERM);
    if (pids.empty() || !end.Sleep()) return;
  }
}

// The interface that pppd made, also of a link that has only IPv6 addresses.
std::string LinkOf(int id) {
  // Several links can be up at once, so the pid files are matched with this connection's
  // processes. The file of a pppd that is gone has a number that isn't in the list, and is passed
  // over.
  const auto pids = Dialers(id);
  const auto files = Glob("/run/ppp*.pid");
  if (pids.empty() || !files) return {};
  for (const std::string &file : *files) {
    const int pid = ParseNumber(ReadFirstLine(file).value_or("")).value_or(0);
    if (std::find(pids.begin(), pids.end(), pid) == pids.end()) continue;
    const std::string name = BaseName(file);
    // ppp0.pid gives ppp0.
    return name.substr(0, name.find('.'));
  }
  return {};
}

bool HasIpv6(const std::string &interface) {
  NET_V6_ADDR_INFO address;
  const KeepRecord keep;
  return !interface.empty() && TEBOLnxV6IPGet(interface.c_str(), &address, 1) > 0;
}

// The port may have another interface by now.
int TakeInterfaceOfPort(int id) {
  const TogetherLock change(kPppoeJournal);
  if (!change) return -1;
  // A port that leads to no interface is no failure: the start goes on with the stored ETH.
  const std::string interface = InterfaceOfPort(PppoeIndexValue(id, "port_id"));
  if (interface.empty()) return 0;
  const int code = ChangeFile(PppoeConfig(id), [&](std::string &text) {
    return text = WithKeys(text, {{"ETH", interface}}, {}), true;
  });
  return code ? FAIL(code, "Failed to set config file, %s\n", PppoeConfig(id).c_str()) : 0;
}

// The dialling script puts its own name servers into the resolver's file, before it knows whether there is a connection, and
// never takes them out. What was there is kept beside it; a new static address of this machine makes an end of that.
constexpr char kResolver[] = "/etc/resolv.conf", kResolverBefore[] = "/etc/resolv.conf.bak",
               kDialledServers[] = "/etc/ppp/resolv.conf";

// A link is kept as one, with what it leads to.
bool CopyResolver(const char *from, const char *to) {
  char target[PATH_MAX] = "";
  // readlink fails for a plain file, which is then copied by its text. The array starts out as
  // zeros and its last byte is never written, so the target is always terminated.
  if (readlink(from, target, sizeof target - 1) > 0) return ReplaceLink(to, target);
  const auto text = ReadFile(from);
  return text && ReplaceFile(to, *text, 0644, Links::kReplace) == 0;
}

// There are two signs of the script's servers: the resolver's file is a link to pppd's own, or it
// begins with this connection's DNS1. A link to somewhere else is somebody else's.
bool IsDialledResolver(int id) {
  char target[PATH_MAX] = "";
  if (readlink(kResolver, target, sizeof target - 1) > 0) return strcmp(target, kDialledServers) == 0;
  const std::string own = KeyOf(ReadFile(PppoeConfig(id)).value_or(""), "DNS1");
  return !own.empty() && ReadFile(kResolver).value_or("").starts_with("nameserver " + own + "\n");
}

void KeepResolver(int id) {
  // If the script's servers are still in there, copying them would overwrite the kept file with
  // them.
  if (!IsDialledResolver(id) && !CopyResolver(kResolver, kResolverBefore))
    LOG(LOG_ERR, "Failed to keep %s, errno=%m", kResolver);
}

// Unless other name servers were set meanwhile, or another connection uses them.
void GiveResolverBack(int id) {
  const KeepRecord keep;
  // While any connection is dialling the kept file has to stay for later.
  if (!Dialers().empty()) return;
  // If the kept file can't be put back, TEBONetDNSUpdate is called instead.
  if (IsDialledResolver(id) && !CopyResolver(kResolverBefore, kResolver)) TEBONetDNSUpdate();
  // Removed also when it wasn't needed, so that an old copy can't come back after a later
  // connection.
  unlink(kResolverBefore);
}

std::string LockOf(int id) { return Format("/run/pppoe_%d", id); }

int Start(int id) {
  if (!HasPppoe(id)) return -1;
  // Taken before the status is read, so who waited here sees what the one before has reached and
  // doesn't dial a second time.
  const ChangeLock lock(LockOf(id), 10);
  if (lock.Code()) return FAIL(kErrLock, "Failed to file lock before starting PPPoE [%d].", id);
  const int status = TEBOPPPoECheckStatus(id);
  // Dialling happens from these three states only. In others, such as disabled or already
  // connecting, the call gives 0 and does nothing.
  if (status != PPPOE_STOPPED && status != PPPOE_ABORTED && status != PPPOE_REFUSED) return 0;
  if (TakeInterfaceOfPort(id) < 0) return -1;
  EndDialers(id);
  // Has to come before the script runs, and after EndDialers.
  KeepResolver(id);
  const int result = RunTool(kStart, id);
  if (result != 0) {
    LOG(LOG_DEBUG, "Failed to start PPPoE [%d], ret=%d\n", id, result);
    // A script that is still running may yet connect, so its processes are left alone;
    // GiveResolverBack then does nothing as long as it finds them.
    if (IsPPPoEScriptRunning(id) != 1) EndDialers(id);
    GiveResolverBack(id);
  }
  // A result above 0 is logged and still gives 0; how the connection fares is for
  // TEBOPPPoECheckStatus to tell.
  return result < 0 ? FAILED("Failed to start PPPoE service [%d]\n", id) : 0;
}

// Who holds the lock may dial for minutes: that is ended first, as often as somebody begins anew. What is to be done while
// nobody dials says 0 or -1.
int Stop(int id, const std::function<int()> &whileStopped) {
  if (!HasPppoe(id)) return -1;
  for (Deadline end(30);;) {
    // Tried without waiting, and the dialling is ended even if somebody else has the lock: that
    // makes the holder's script return and let go of it.
    const ChangeLock lock(LockOf(id), 0);
    const int status = TEBOPPPoECheckStatus(id);
    // A connection can be disabled while its processes still run, so for this state they are
    // looked for.
    const bool isDialled =
        status == PPPOE_CONNECTING || status == PPPOE_CONNECTED || (status == PPPOE_DISABLED && !Dialers(id).empty());
    const int result = isDialled ? RunTool(kStop, id) : 0;
    EndDialers(id);
    // Only with the lock is the work finished. It is held until whileStopped has returned, so no
    // start can come between; if the script couldn't be run, whileStopped is left out.
    if (lock.Code() == 0) {
      GiveResolverBack(id);
      // After it hung up by itself the script says that there was nothing to stop.
      return result < 0 ? FAILED("Failed to stop PPPoE service [%d]\n", id) : whileStopped();
    }
    if (!end.Sleep()) return FAIL(kErrLock, "Failed to file lock before stopping PPPoE [%d].", id);
  }
}
// This one fits the plain function pointer that ForAll takes.
int Stop(int id) {
  return Stop(id, [] { return 0; });
}

// Logs this process and its parent: which program ends connections is worth knowing afterwards.
void Trace(const std::string &what) {
  const auto name = [](pid_t pid) { return ReadFirstLine(Format("/proc/%d/comm", pid)).value_or(""); };
  LOG(LOG_WARNING, "%s(%d)->%s(%d) %s", name(getppid()).c_str(), getppid(), name(getpid()).c_str(), getpid(),
      what.c_str());
}

// Goes on after a failure, so one connection doesn't hold up the others; a single failure still
// makes the result -1.
int ForAll(const std::vector<int> &ids, int (*change)(int id)) {
  int result = 0;
  for (const int id : ids)
    if (change(id) < 0) result = -1;
  return result;
}

std::optional<std::vector<int>> IdsOfPort(const char *portId) {
  auto ids = PppoeIds();
  if (ids) std::erase_if(*ids, [portId](int id) { return PppoeIndexValue(id, "port_id") != portId; });
  return ids;
}

}  // namespace

// Gives 1 if the process in the pid file is alive, 0 if not or without such a file, and -1 if the
// file can't be read.
int IsPPPoEScriptRunning(int id) {
  const AsRoot root;
  const std::string path = Format("/var/run/pppoe_%d.conf-pppoe.pid", id);
  if (access(path.c_str(), F_OK) != 0) return 0;
  const auto line = ReadFirstLine(path);
  if (!line) return FAIL(kErrRead, "Failed to read %s\n", path.c_str());
  return TLIBCProcAlive(ParseNumber(*line).value_or(0)) == 1;
}

// The key in the index goes first: a connection that isn't enabled is PPPOE_DISABLED even while it
// still runs. With the script running, its status tool decides; otherwise the flag files tell why
// it ended.
int TEBOPPPoECheckStatus(int id) {
  const AsRoot root;
  const std::string enabled = PppoeIndexValue(id, "pppoe_enable");
  // Also the answer for a connection that doesn't exist. The comma drops the result of FAIL and
  // gives PPPOE_ERROR.
  if (enabled.empty()) return FAIL(kErrKeyAbsent, "Failed to get PPPoE service-enable key [%d]\n", id), PPPOE_ERROR;
  if (enabled != "yes") return PPPOE_DISABLED;
  const int isRunning = IsPPPoEScriptRunning(id);
  if (isRunning < 0) return PPPOE_ERROR;
  if (isRunning) {
    const int status = RunTool(kStatus, id);
    if (status == 0) return PPPOE_CONNECTED;
    if (status != 1) return PPPOE_ERROR;
    // The status tool's 1 isn't final: a link with an IPv6 address counts as connected all the
    // same.
    return HasIpv6(LinkOf(id)) ? PPPOE_CONNECTED : PPPOE_CONNECTING;
  }
  // Looked at before the other flag, so a refused login wins when both are there.
  if (access(Format("/run/pppoe_%d_auth_fail_flag", id).c_str(), F_OK) == 0) return PPPOE_REFUSED;
  const bool isAborted = access(Format("/run/pppoe_%d.conf_connection_aborted", id).c_str(), F_OK) == 0;
  return isAborted ? PPPOE_ABORTED : PPPOE_STOPPED;
}

int TEBOPPPoEStartService(int id) {
  const AsRoot root;
  return Start(id);
}

int TEBOPPPoEStopService(int id) {
  const AsRoot root;
  Trace(Format("Stop PPPoE by ID %d", id));
  return Stop(id);
}

int TEBOPPPoEDisable(int id) {
  const AsRoot root;
  Trace(Format("Disable PPPoE by ID %d", id));
  if (!HasPppoe(id)) return -1;
  // Run by Stop while it holds the lock. A start that was waiting then finds PPPOE_DISABLED and
  // gives up.
  const auto disable = [id] { return SetPppoeIndexValue(id, "pppoe_enable", "no"); };
  if (Stop(id, disable) == 0) return 0;  // who waits to start it doesn't any more
  // Stop failed, so the key is set without its lock, to keep later starts from dialling. The call
  // still succeeds if the key was written and no process is left.
  const int result = disable();
  return Dialers(id).empty() ? result : -1;
}

int TEBOPPPoEStartServicesAll() {
  const AsRoot root;
  const auto ids = PppoeIds();
  return ids && ForAll(*ids, Start) == 0 ? 0 : FAILED("Failed to start all PPPoE services.\n");
}

int TEBOPPPoEStopServicesAll() {
  const AsRoot root;
  const auto ids = PppoeIds();
  Trace("Stop All PPPoEs");
  return ids && ForAll(*ids, Stop) == 0 ? 0 : FAILED("Failed to stop all PPPoE services.\n");
}

int TEBOPPPoEStartServicesByPort(const char *portId) {
  const AsRoot root;
  // A null port ends here and never reaches IdsOfPort. A port without connections gives an empty
  // list, and so 0.
  const auto ids = INVALID(!portId) ? std::nullopt : IdsOfPort(portId);
  if (!ids) return -1;
  return ForAll(*ids, Start) == 0 ? 0 : FAILED("Failed to start PPPoE services on port %s.\n", portId);
}

int TEBOPPPoEStopServicesByPort(const char *portId) {
  const AsRoot root;
  const auto ids = INVALID(!portId) ? std::nullopt : IdsOfPort(portId);
  if (!ids) return -1;
  Trace(Format("Stop PPPoE by port %s", portId));
  return ForAll(*ids, Stop);
}

int TEBOPPPoEOnIfaceChangeEvent(const char *portId, const char *, const char *interface) {
  const AsRoot root;
  if (INVALID(!portId || !interface)) return -1;
  // Dialling has to end before the files change, and begins again at the end with the new ones.
  // The result isn't looked at, so the configuration is changed even if a stop failed.
  TEBOPPPoEStopServicesByPort(portId);
  const auto ids = IdsOfPort(portId);
  if (!ids) return FAILED("Failed to get PPPoE service IDs with port ID %s\n", portId);
  for (const int id : *ids) {
    // TEBOPPPoEConfigSet takes the same lock again while it is held here, so it has to allow
    // nesting within a process. Holding it from the read to the write keeps other changes from
    // being lost.
    const TogetherLock change(kPppoeJournal);
    TEBO_PPPOE_CONF conf;
    if (TEBOPPPoEConfigGet(&conf, id) < 0) {
      FAILED("Failed to get PPPoE config with service ID %d\n", id);
      // The next connection gets its turn; such failures are logged, and the call still gives 0.
      continue;
    }
    CopyText(conf.interface, sizeof conf.interface, interface);
    conf.password[0] = '\0';  // the stored one stays
    if (TEBOPPPoEConfigSet(conf) < 0) FAILED("Failed to set PPPoE config with service ID %d\n", id);
  }
  TEBOPPPoEStartServicesByPort(portId);
  return 0;
}

// Changes just the files, for connections whose ETH is the old name; links that are up aren't
// dialled anew.
int TEBOPPPoEChangeInterfaceRunningUpon(const char *oldInterface, const char *newInterface) {
  const AsRoot root;
  if (!oldInterface || !*oldInterface || !IsInterfaceName(newInterface))
    return FAIL(kErrBadParameter, "Invalid interface");
  const TogetherLock change(kPppoeJournal);
  const auto ids = change ? PppoeIds() : std::nullopt;
  if (!ids) return -1;
  int result = 0;
  for (const int id : *ids) {
    const int code = ChangeFile(PppoeConfig(id), [&](std::string &text) {
      // A connection on another interface leaves its text as it is.
      if (KeyOf(text, "ETH") != oldInterface) return false;
      return text = WithKeys(text, {{"ETH", newInterface}}, {}), true;
    });
    if (code)
      result = FAIL(code, "Failed to change interface PPPoE service(s) running on, from %s to %s.\n", oldInterface,
                    newInterface);
  }
  return result;
}

int TEBOPPPoEIntfGet(char *interface, int size, int id) {
  const AsRoot root;
  if (INVALID(!interface || size < 1)) return -1;
  // The pid files are asked first. The output of the status tool is searched only when they give
  // nothing.
  std::string name = LinkOf(id);
  if (name.empty()) {
    const ToolOutput output = RunForOutput({kTools[kStatus], PppoeConfig(id)});
    // Takes the first word of the first line with this text; once there is a name, later lines
    // don't change it.
    for (const std::string_view line : output.Lines())
      if (name.empty() && line.find("Point-to-Point") != std::string_view::npos) name = Split(line).front();
  }
  if (name.empty()) return RECORD(kErrNotFound);
  return CopyText(interface, static_cast<size_t>(size), name) ? 0 : RECORD(kErrTooSmall);
}

int TEBOPPPoEGetNetInfo(char *ip, int ipSize, char *netmask, int netmaskSize, int id) {
  // A null or empty buffer means that the value isn't wanted. If neither is, the call gives 0
  // without looking for the connection.
  const bool wantsIp = ip && ipSize > 0, wantsMask = netmask && netmaskSize > 0;
  char interface[IFNAMSIZ];
  if (!wantsIp && !wantsMask) return 0;
  if (TEBOPPPoEIntfGet(interface, sizeof interface, id) < 0) return -1;
  return (!wantsIp || TEBOILnxGetIP(interface, ip, ipSize) == 1) &&
                 (!wantsMask || TEBOILnxGetMask(interface, netmask, netmaskSize) == 1)
             ? 0
             : -1;
}

int TEBOPPPoEInterfaceToServiceID(const char *interface) {
  const AsRoot root;
  const auto ids = INVALID(!interface) ? std::nullopt : PppoeIds();
  if (!ids) return -1;
  for (const int id : *ids) {
    char own[IFNAMSIZ];
    // Connections without a link fail here and are passed over, so just those that are up can
    // match.
    if (TEBOPPPoEIntfGet(own, sizeof own, id) == 0 && strcmp(own, interface) == 0) return id;
  }
  return -1;
}

// Numbers of connections begin at 1, so above 0 means found; the answer is 1 or 0, also for a null
// interface.
int TEBOPPPoEInterface(const char *interface) { return TEBOPPPoEInterfaceToServiceID(interface) > 0; }
