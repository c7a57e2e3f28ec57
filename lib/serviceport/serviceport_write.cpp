// Giving services ports: in the file that defines them, in the router, and in the daemons that serve them.
#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/fs.h>
#include <tebosdk/service.h>

#include "common/lines.h"
#include "common/services/ports_in_force.h"
#include "serviceport/serviceport_internal.h"

namespace {

// Sections written here have their values in quotes; TEBOServiceConfSectionPortSet writes its
// value without them.
constexpr char kQuoted[] = "%s=\"%s\"\n";

// As texts that can be read again.
std::optional<PortTexts> SoundPorts(const TEBO_SERVICE_CONF_PORT *ports, Place caller = Here()) {
  auto texts = PrintPorts(ports, caller);
  // A caller can put any number into a record, so the printed text is parsed again and refused if
  // ParsePortRanges doesn't take it.
  if (texts && !ParsePortRanges(texts->ports))
    return FAIL_AT(caller, kErrBadParameter, "illegal ports number, port=%s", texts->ports.c_str()), std::nullopt;
  return texts;
}

// The form that TEBOServiceConfPortsGet reads, such as "80,443/tcp".
std::string Join(const PortTexts &texts) { return texts.ports + '/' + texts.protocols; }

// Whether nobody else has the ports, and the firewall knows the service where it is to hear of them. The service itself is no
// other, whichever of its names it has.
bool MayHave(const TEBO_SERVICE_CONF_SET_INFO &change, const PortTexts &texts, const char *name = "",
             Place caller = Here()) {
  ServicePorts conflicts;
  // The mask of places to update also says what to compare with. The list of conflicts is dropped;
  // only the answer counts, and -1 is refused like 1 but without a message of its own.
  const int taken = TLIBIsPortConflict(Format("%s,%s", change.section, name).c_str(), texts.ports.c_str(),
                                       texts.protocols.c_str(), change.updates, Out(conflicts));
  if (taken == 1) FAIL_AT(caller, kErrPresent, "Port conflict with existing ports! (port: %s)", Join(texts).c_str());
  return taken == 0 && (!(change.updates & SERVICE_PORT_FIREWALL) || TLIBFwServCheckExist(change.section) >= 0);
}

int SetRouterRule(const TEBO_SERVICE_CONF_SET_INFO &change, const PortTexts &texts, Place caller = Here()) {
  if (!(change.updates & SERVICE_PORT_ROUTER)) return 0;
  std::string ports = texts.ports;
  // The router's tool gets ranges with a hyphen: "5000:5010" becomes "5000-5010".
  std::replace(ports.begin(), ports.end(), ':', '-');
  const ToolOutput answer =
      RunForOutput(WithinSeconds(kRouterSeconds, {kRouterTool, "--set", change.section, ports, texts.protocols,
                                                  change.targets & SERVICE_PORT_TELL_ROUTER ? "yes" : "no"}),
                   caller);
  // Refusals are read from what the tool prints, not from an exit status above 0. Silence counts
  // as a failure as well.
  if (answer.status < 0) return -1;
  if (answer.text.empty()) return FAIL_AT(caller, kErrCommand, "%s gave no answer", kRouterTool);
  if (Trim(answer.text) == "Exceed max router rule") return FAIL_AT(caller, kErrListFull, "Exceed max router rules!");
  return 0;
}

// What follows a change that was made as far as the router took it, once the lock is given back.
int Announce(const TEBO_SERVICE_CONF_SET_INFO &change, int result, Place caller = Here()) {
  if (change.restart != 2) return result;
  const KeepRecord record;
  // Done even when the router refused, since the definitions may have been written before that. A
  // failed restart afterwards is only logged and doesn't change the result.
  PutPortsInForce();
  if (result == 0 && TLIBServiceConfServRestart(change.targets) < 0)
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Restart service fail");
  return result;
}

// Keys that we don't know stay in the section.
int WriteSection(const std::string &path, const TEBO_SERVICE_CONF_SECTION &section, const PortTexts &ports,
                 const std::optional<PortTexts> &sources, Place caller = Here()) {
  StringHash keys;
  const bool isFile = access(path.c_str(), F_OK) == 0;
  // Above 0 means the section exists, 0 that it or the file doesn't. Below 0 is a failure and
  // stops the writing, as the unknown keys would otherwise be lost.
  const int found = isFile ? TLIBCFileGetSection(path.c_str(), section.name, &keys.get) : 0;
  const auto set = [&](const char *key, const std::string &value) { return keys.Set(key, value); };
  bool isSet = found >= 0 && set("port_forward", section.portForward == 1 ? "yes" : "no") &&
               set("title", section.title) && set("desc", section.desc) && set("dst.ports", Join(ports));
  // Without sources, a "src.ports" already in the section stays. The same goes for the labels
  // below when one of their two parts is empty.
  if (isSet && sources) isSet = set("src.ports", Join(*sources));
  if (isSet && *section.titleSection && *section.titleKey)
    isSet = set("title_key", Format("%s:%s", section.titleSection, section.titleKey));
  if (isSet && *section.descSection && *section.descKey)
    isSet = set("desc_key", Format("%s:%s", section.descSection, section.descKey));
  if (!isSet) return -1;
  // An existing section is rewritten with the merged keys, a new one is added. Both calls report
  // success as 1, not 0.
  const int written = found > 0 ? TLIBCFileSetSection(path.c_str(), section.name, nullptr, keys.get, kQuoted)
                                : TLIBCFileAddSection(path.c_str(), section.name, keys.get, kQuoted);
  if (written == 1) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to write section %s of %s", section.name, path.c_str());
  return -1;
}

// Both make a change: what the router says of it, or nothing where it was refused before.
std::optional<int> StoreSection(const TEBO_SERVICE_CONF_SET_INFO &change, const TEBO_SERVICE_CONF_SECTION &section,
                                const PortTexts &ports, const std::optional<PortTexts> &sources,
                                Place caller = Here()) {
  // Held from the comparison until the router has answered. Otherwise two callers could both find
  // a port free and both take it.
  const PortsLock lock(caller);
  if (!lock || !MayHave(change, ports, section.name, caller)) return std::nullopt;
  const std::string path = PathOf(change);
  // Must be asked before the section is written, as the file exists afterwards. If the router
  // refuses, only a file that wasn't there before is deleted.
  const bool isNew = access(path.c_str(), F_OK) != 0;
  // Other operations leave the file alone and go straight on to the router.
  if (change.updates & SERVICE_PORT_FILE && change.operation == SERVICE_PORT_ADD) {
    if (TEBOFSMkdirP(PortFolder(change.folder), nullptr, 0, 0, 0, 0755) < 0)
      return FAILED_BY("Failed to make %s", PortFolder(change.folder)), std::nullopt;
    if (WriteSection(path, section, ports, sources, caller) < 0) return std::nullopt;
  }
  const int result = SetRouterRule(change, ports, caller);
  if (result < 0 && isNew) unlink(path.c_str());
  return result;
}

// Sets one key of the section named in the change, under the same lock and checks as StoreSection,
// but with no second name to pass over and without undoing the file when the router refuses.
std::optional<int> StorePorts(const TEBO_SERVICE_CONF_SET_INFO &change, const PortTexts &ports, const char *key,
                              Place caller = Here()) {
  const PortsLock lock(caller);
  if (!lock || !MayHave(change, ports, "", caller)) return std::nullopt;
  const std::string path = PathOf(change);
  if (change.updates & SERVICE_PORT_FILE &&
      TLIBCFileSetSectionValue(path.c_str(), change.section, key, Join(ports).c_str(), kQuoted) < 0)
    return FAILED_BY("Failed to set the ports of section(%s) in %s", change.section, path.c_str()), std::nullopt;
  return SetRouterRule(change, ports, caller);
}

// Callers pass the first record of a list, so its direction decides for all of them.
const char *KeyOfPorts(const TEBO_SERVICE_CONF_PORT &port) {
  return port.direction == SERVICE_PORT_SOURCE ? "src.ports" : "dst.ports";
}

}  // namespace

std::string PathOf(const TEBO_SERVICE_CONF_SET_INFO &change) {
  return Format("%s/%s", PortFolder(change.folder), change.file);
}

// IsText comes before IsFileName, which reads the field as a text. An empty section name passes
// here; callers that need one test it themselves.
bool IsSoundChange(const TEBO_SERVICE_CONF_SET_INFO *change) {
  return change && IsText(change->file) && IsFileName(change->file) && IsText(change->section) &&
         (change->restart == 1 || change->restart == 2);
}

static bool IsSoundWrite(const TEBO_SERVICE_CONF_SET_INFO *change) {
  // 31 allows any of five bits and 3 any of two. Zero is refused, so each mask has at least one
  // bit set.
  const auto isMask = [](int value, int most) { return value >= 1 && value <= most; };
  return IsSoundChange(change) && IsSectionName(change->section) && isMask(change->targets, 31) &&
         isMask(change->operation, 3) && isMask(change->updates, 31) && isMask(change->folder, 3);
}

int TLIBServiceConfSectionSet(const TEBO_SERVICE_CONF_SET_INFO *change, const TEBO_SERVICE_CONF_SECTION *section) {
  const AsRoot root;
  // Destination ports are required because TakeService refuses a section without them. The
  // section's own name is tested too, as it becomes a heading in the file.
  if (INVALID(!IsSoundWrite(change) || !section || !HasTexts(*section) || !IsSectionName(section->name) ||
              !*section->title || !*section->desc || !section->dstPorts))
    return -1;
  const auto ports = SoundPorts(section->dstPorts);
  const auto sources = section->srcPorts ? SoundPorts(section->srcPorts) : std::nullopt;
  // `sources` is empty both when none were given and when they were bad; this tells the two apart.
  if (!ports || (section->srcPorts && !sources)) return -1;
  const auto result = StoreSection(*change, *section, *ports, sources);
  // The lock has ended with StoreSection, so Announce runs without it. No result means that
  // nothing is to be announced.
  return result ? Announce(*change, *result) : -1;
}

int TLIBServiceConfPortsSet(const TEBO_SERVICE_CONF_SET_INFO *change, const TEBO_SERVICE_CONF_PORT *ports) {
  const AsRoot root;
  if (INVALID(!IsSoundWrite(change) || !ports)) return -1;
  const auto texts = SoundPorts(ports);
  if (!texts) return -1;
  const auto result = StorePorts(*change, *texts, KeyOfPorts(*ports));
  return result ? Announce(*change, *result) : -1;
}

int TEBOServiceConfSectionPortSet(int folder, const char *file, const char *section,
                                  const TEBO_SERVICE_CONF_PORT *ports) {
  const AsRoot root;
  if (INVALID(!file || !IsFileName(file) || !section || !ports)) return -1;
  const std::string path =
      Format("%s/%s", PortFolder(folder == SERVICE_PORT_SYSTEM ? folder : int{SERVICE_PORT_PACKAGES}), file);
  const auto texts = SoundPorts(ports);
  if (!texts) return -1;
  const Turn turn(path + ".ports", 30);  // else one would keep refused ports that the other takes back
  if (!turn) return -1;
  std::string old, written;
  {
    // Covers reading the old text, changing it and reading it back, and ends before the ports are
    // put in force. The turn taken above lasts until the return.
    const PortsLock lock;
    if (!lock) return -1;
    const FileChange before(path);
    if (!before) return FAIL(before.Code(), "Failed to read %s, errno=%m", path.c_str());
    if (TLIBCFileSetSectionValue(path.c_str(), section, KeyOfPorts(*ports), Join(*texts).c_str(), "%s=%s\n") < 0)
      return FAILED_BY("Failed to set the ports of section(%s) in %s", section, path.c_str());
    old = before.text;
    // Kept to recognise our own change later, should it have to be undone.
    written = ReadFile(path).value_or("");
  }
  // The UPnP daemon is asked to reload once the new ports are in force; its answer doesn't affect
  // the result.
  if (PutPortsInForce() == 0) return TEBOUpnpDaemonAction(ACTION_RELOAD), 0;
  // The daemon keeps its old ports, so the firewall does, too. What others have written since stays.
  const KeepRecord record;
  // The whole text is compared, so a change by others to any section of the file keeps the old
  // text from being put back.
  const auto takeBack = [&](std::string &text) { return text == written && (text = old, true); };
  if (ChangeFile(path, takeBack) != 0) LOG(LOG_ERR, "Failed to take back the ports in %s, errno=%m", path.c_str());
  // A second time, now with the file as it stands after the undoing. The call still fails.
  PutPortsInForce();
  return -1;
}

int TLIBServiceConfServRestart(int targets) {
  const AsRoot root;
  if (INVALID(targets < 1 || targets > 31)) return -1;
  // Comes first, so a router that fails or exceeds its time ends the call before the relay is
  // touched.
  if (targets & SERVICE_PORT_TELL_ROUTER && Run(WithinSeconds(kRouterSeconds, {kRouterTool, "--hup"})) != 0)
    return FAIL(kErrCommand, "%s --hup failed!", kRouterTool);
  constexpr char kRelay[] = "teborelayd";
  // The relay is reloaded for a change to the router as well. The other bits are accepted and do
  // nothing here.
  if (targets & (SERVICE_PORT_TELL_RELAY | SERVICE_PORT_TELL_ROUTER)) {
    const KeepRecord record;  // most systems have none
    if (TLIBServiceIsRunning(kRelay)) TLIBServiceReload(kRelay);
  }
  return 0;
}
