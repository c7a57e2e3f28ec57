// The server's configuration is a line: "NAME[:AFPServer@ZONE] -tcp -noddp -uamlist LIST -nouservol".
#include "common/common.h"

#include <tebosdk/afputil.h>
#include <tebosdk/net.h>
#include <tebosdk/service.h>

#include "base/change.h"
#include "common/lines.h"
#include "common/time_limit.h"
#include "common/turn.h"

namespace {

constexpr char kServer[] = "/usr/tebo/etc/afpd.conf", kZones[] = "/usr/tebo/etc/atalkd.conf";
constexpr std::string_view kInZone = "AFPServer@";
constexpr size_t kLongestZone = 35;

using Lock = FileLock;
// Readers share the lock. Writers need it alone, and with LOCK_TEBOINFO, since TLIBAppleSetZone
// changes a setting under the same lock.
constexpr unsigned kToRead = LOCK_AFP | TLIBC_LOCK_SHARED, kToWrite = LOCK_AFP | LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE;

// The line in four parts: "nas -tcp -noddp -uamlist LIST -nouservol" has the name "nas", then
// "-tcp" and "-noddp", and all from "-uamlist" on as the rest. Line() puts them together again in
// this order.
struct Server {
  std::string name, tcp, ddp, rest;
  std::string Line() const { return name + ' ' + tcp + ' ' + ddp + ' ' + rest; }
};

// The first one is the machine's own: others are an administrator's.
bool IsServerLine(std::string_view line) {
  return !Trim(line).starts_with('#') && line.find("-nouservol") != std::string_view::npos && Split(line).size() >= 5;
}

std::optional<Server> FindServer(std::string_view text, Place caller = Here()) {
  for (const std::string_view line : Split(text, "\n")) {
    if (!IsServerLine(line)) continue;
    const std::vector<std::string_view> words = Split(line);
    // The rest runs from the fourth word to the end of the line, so options that this code doesn't
    // know survive a change. IsServerLine has asked for five words, so the fourth one exists.
    return Server{std::string(words[0]), std::string(words[1]), std::string(words[2]),
                  std::string(words[3].begin(), line.end())};
  }
  return FAIL_AT(caller, kErrRead, "fail to get a line from afpd.conf"), std::nullopt;
}

std::optional<Server> ReadServer(Place caller = Here()) {
  const auto text = ReadFile(kServer);
  if (!text) return FAIL_AT(caller, kErrOpen, "Failed to open %s, errno=%m", kServer), std::nullopt;
  return FindServer(*text, caller);
}

// Reads the server's line, lets the function change its parts and writes it back, all inside
// ChangeFile's callback, so the change is made to the text that is being replaced.
template <class Change>
int ChangeServer(const Change &change, Place caller = Here()) {
  bool found = false;
  const int code = ChangeFile(kServer, [&](std::string &text) {
    auto server = FindServer(text, caller);
    if (!server) return false;
    found = true;
    change(*server);
    // OnlyFirst picks the same line that FindServer took; later ones that look alike stay as they
    // are.
    text = WithLine(text, OnlyFirst(IsServerLine), server->Line().c_str());
    return true;
  });
  if (code) return FAIL_AT(caller, code, "Failed to change %s, errno=%m", kServer);
  // Without a server's line FindServer has recorded the failure already, and a code of 0 must
  // still not pass for success.
  return found ? 0 : -1;
}

std::string HostName() {
  // The last byte stays zero, because gethostname may leave out the end of a name that it cuts.
  // "nas.example" becomes "nas", and a failure gives an empty name, which TEBOAppleSetZoneValue
  // refuses.
  char name[65] = {};
  gethostname(name, sizeof name - 1);
  return std::string(name, strcspn(name, "."));
}

// The names behind the "-zone" options of an interface's line.
std::vector<std::string> ZonesOf(std::string_view line) {
  const std::vector<std::string_view> words = Split(line);
  std::vector<std::string> zones;
  // Word 0 is the interface, and an option in the last place has no name behind it. From the words
  // eth0, -zone and "Lab" in quotes comes the name Lab.
  for (size_t i = 1; i + 1 < words.size(); i++) {
    if (words[i].size() != 5 || strncasecmp(words[i].data(), "-zone", 5) != 0) continue;
    std::string_view name = words[i + 1];
    if (name.starts_with('"')) name.remove_prefix(1);
    // Without a closing quote rfind finds nothing, and the name stays whole.
    name = name.substr(0, name.rfind('"'));
    // A word with a dash is the next option, not a name. The cut at 35 characters makes a name fit
    // the buffer that TEBOAppleZoneGet compares it with.
    if (!name.empty() && !name.starts_with('-')) zones.emplace_back(name.substr(0, kLongestZone));
  }
  return zones;
}

constexpr int kStartSeconds = 60, kNetworkSeconds = 10;

// Ends the servers and starts them again. It may take long: nobody calls it with a lock that others need.
int StartAgain(std::initializer_list<const char *> servers, const Arguments &command, Place caller = Here()) {
  const Turn starting(kServer + std::string(".start"), kStartSeconds, caller);  // else there would be two of each
  if (!starting) return -1;
  for (const char *server : servers) TLIBCKill(server, 0);
  return Run(WithinSeconds(kStartSeconds, command), caller);
}

int StartAppleTalk(Place caller = Here()) {
  constexpr char kScript[] = "/usr/tebo/etc/rc.atalk";
  const int status = StartAgain({"atalkd", "afpd"}, {"/bin/sh", kScript}, caller);
  // A turn that wasn't got comes back as -1 and fails here just like a script that ends with a
  // status other than 0.
  return status == 0 ? 0 : FAIL_AT(caller, kErrScript, "Failed to run %s", kScript);
}

}  // namespace

// Returns a set of bits, where 0 means that both networks are off. A caller must look for -1
// before it tests bits, since -1 has all of them set.
int TEBOAppleQueryNetwork() {
  const AsRoot root;
  const Lock lock(kToRead, 5);
  if (!lock) return RECORD(kErrLock);
  const auto server = ReadServer();
  if (!server) return -1;
  return (server->tcp == "-tcp" ? APPLE_NETWORK_TCP : 0) | (server->ddp == "-ddp" ? APPLE_NETWORK_DDP : 0);
}

// Only networks in the mask change; the others keep the word they have in the line. Without apply
// the file is changed and the service left alone.
int ErrTEBOAppleISetProtocol(unsigned int values, unsigned int mask, int apply) {
  const AsRoot root;
  bool served = false;
  const auto change = [&](Server &server) {
    if (mask & APPLE_NETWORK_TCP) server.tcp = values & APPLE_NETWORK_TCP ? "-tcp" : "-notcp";
    if (mask & APPLE_NETWORK_DDP) server.ddp = values & APPLE_NETWORK_DDP ? "-ddp" : "-noddp";
    // What counts is the whole line after the change, not the values passed in: switching off TCP
    // alone turns "-tcp -ddp" into "-notcp -ddp", which still needs the service.
    served = strcasecmp(server.tcp.c_str(), "-notcp") != 0 || strcasecmp(server.ddp.c_str(), "-noddp") != 0;
  };
  {
    // The lock ends with this block, so nobody waits for it while the service reloads or stops.
    const Lock lock(kToWrite, 5);
    if (!lock) return RECORD(kErrLock);
    if (ChangeServer(change) < 0) return -1;
  }
  if (!apply || (served ? TLIBServiceReload("atalk") : TLIBServiceStop("atalk", 0)) >= 0) return 0;
  return FAILED_BY("Failed to switch the service atalk");
}

int TEBOAppleNetwork(unsigned int networks) {
  return ErrTEBOAppleISetProtocol(networks, APPLE_NETWORK_TCP | APPLE_NETWORK_DDP, 1);
}

int TEBOAppleTestAppleRunning() { return TLIBServiceIsRunning("atalk"); }

// Gives what follows "AFPServer@" in the server's name: "Lab" for "nas:AFPServer@Lab", and an
// empty text when there is no zone.
int TEBOAppleGetZoneValue(char *zone, unsigned int size) {
  const AsRoot root;
  if (!zone || size == 0) return FAIL(kErrBadParameter, "invalid parameter(s)");
  const auto server = ReadServer();
  if (!server) return -1;
  const size_t at = server->name.find(kInZone);
  const std::string name = at == std::string::npos ? "" : server->name.substr(at + kInZone.size());
  // A zone that doesn't fit is given as an empty text too, and the result is still 0.
  if (!CopyText(zone, size, name)) *zone = '\0';
  return 0;
}

int TEBOAppleSetZoneValue(const char *zone) {
  const AsRoot root;
  // The line is read word by word.
  if (!zone || strpbrk(zone, " \t\r\n\v\f\"")) return FAIL(kErrBadParameter, "invalid parameter");
  const std::string host = HostName();
  if (host.empty()) return FAIL(kErrQuery, "fail to get host name");
  // Host "nas" and zone "Lab" make "nas:AFPServer@Lab". An empty zone leaves just "nas", which is
  // how TEBOAppleClearZoneValue takes the zone away.
  return ChangeServer([&](Server &server) { server.name = *zone ? host + ':' + std::string(kInZone) + zone : host; });
}

int TEBOAppleClearZoneValue() { return TEBOAppleSetZoneValue(""); }

// Lists the zones configured for one interface, or for all when it is null, each name once. The
// caller frees the list with TEBOAppleZoneFree.
int TEBOAppleZoneGet(const char *interface, TEBO_APPLE_ZONE **zones) {
  const AsRoot root;
  if (!zones) return FAIL(kErrBadParameter, "bad parameter.");
  *zones = nullptr;
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_BONDS);
  if (count <= 0) return FAILED("%s", count < 0 ? "Get interface info fail." : "No interface.");
  const Lock lock(kToRead, 5);
  char used[kLongestZone + 1];
  if (!lock) return FAIL(kErrLock, "Failed to lock file.");
  if (TEBOAppleGetZoneValue(used, sizeof used) < 0) return FAILED("Failed to current zone.");
  const auto text = ReadFile(kZones);
  // Without the file there are no zones: that is success with an empty list.
  if (!text && errno == ENOENT) return 0;
  if (!text) return FAIL(kErrOpen, "Failed to open %s.(%m)", kZones);

  std::vector<std::string> names;
  for (const std::string_view line : Split(std::string_view(*text), "\n")) {
    const std::string name(Trim(line).substr(0, Trim(line).find_first_of(kBlanks)));
    const bool exists = std::any_of(interfaces.begin(), interfaces.begin() + count,
                                    [&](const NET_INTERFACE_INFO &each) { return name == each.name; });
    // Lines whose first word is no present interface are passed over, and so are comments and
    // other settings.
    if (!exists || (interface && name != interface)) continue;
    for (std::string &zone : ZonesOf(line))
      if (std::find(names.begin(), names.end(), zone) == names.end()) names.push_back(std::move(zone));
  }
  // When the server's zone is not among the names, as with "*" or none at all, the first name
  // counts as the used one. With A and B configured and B in use, A is the default and B the used
  // one; with "*" A is both.
  const bool known = std::find(names.begin(), names.end(), used) != names.end();
  // Owns the part built so far, so a failed allocation further on frees it.
  Owned<TEBO_APPLE_ZONE, TEBOAppleZoneFree> list;
  // Going backwards and putting each zone in front leaves the list in the file's order. The last
  // one handled is thus the first name, the default.
  for (auto name = names.rbegin(); name != names.rend(); ++name) {
    auto *zone = static_cast<TEBO_APPLE_ZONE *>(calloc(1, sizeof(TEBO_APPLE_ZONE)));
    if (!zone) return RECORD(kErrNoMemory);
    const bool isFirst = name + 1 == names.rend();
    zone->flags = (isFirst ? APPLE_ZONE_DEFAULT : 0) | ((known ? *name == used : isFirst) ? APPLE_ZONE_USED : 0);
    CopyText(zone->name, sizeof zone->name, *name);
    // The list must be released before the reset, which would otherwise free the very zones that
    // the new one points to.
    zone->next = list.release();
    list.reset(zone);
  }
  *zones = list.release();
  return 0;
}

void TEBOAppleZoneFree(TEBO_APPLE_ZONE *zones) {
  while (zones) free(std::exchange(zones, zones->next));
}

// Compares the zones on the network with the configured ones. Returns 1 when they agree; otherwise
// sets the server's zone to "*" and starts AppleTalk again, with 0 for success. The network is
// asked before the lock is taken, as that may take seconds.
int TLIBAppleICheck() {
  const AsRoot root;
  const ToolOutput answer = RunForOutput(WithinSeconds(kNetworkSeconds, {"/usr/tebo/bin/getzones", "-l"}));
  if (answer.status != 0) return FAIL(kErrCommand, "Failed to list the network's zones");
  std::vector<std::string_view> network = answer.Lines();
  for (std::string_view &zone : network) zone = Trim(zone);
  {
    const Lock lock(kToWrite, 5);
    if (!lock) return RECORD(kErrLock);
    Owned<TEBO_APPLE_ZONE, TEBOAppleZoneFree> configured;
    // TEBOAppleZoneGet takes the lock for reading while this function has it for writing, so this
    // relies on a holder being let in again.
    if (TEBOAppleZoneGet(nullptr, Out(configured)) < 0) return -1;
    size_t count = 0;
    bool known = true;
    for (const TEBO_APPLE_ZONE *zone = configured.get(); zone; zone = zone->next, count++)
      known = known && std::find(network.begin(), network.end(), std::string_view(zone->name)) != network.end();
    // Finding every configured zone is not enough: with A and B here and A, B and C on the network
    // all are known, but 2 is not 3, and the zone is set anew.
    if (known && count == network.size()) return 1;
    if (TEBOAppleSetZoneValue("*") < 0) return -1;
  }
  return StartAppleTalk();
}

// Stores the zone and the setting "AppleTalk", which must exist already. If the setting stays the
// same, only afpd has to start again to take up the zone; otherwise atalkd does as well.
int TLIBAppleSetZone(const char *appletalk, const char *zone) {
  const AsRoot root;
  if (INVALID(!appletalk || !zone)) return -1;
  bool isSet;
  {
    const Lock lock(kToWrite, 5);
    if (!lock) return RECORD(kErrLock);
    const auto setting = KeyValue(kSettings, "AppleTalk");
    if (!setting) return RECORD(kErrKeyAbsent);
    isSet = *setting == appletalk;
    if (TEBOAppleSetZoneValue(zone) < 0 || (!isSet && SetSetting("AppleTalk", appletalk) < 0)) return -1;
  }
  if (!isSet) return StartAppleTalk();
  return StartAgain({"afpd"}, {"/usr/tebo/sbin/afpd"}) == 0 ? 0 : FAIL(kErrCommand, "Failed to start afpd");
}
