// The connections that there are: a section for each.
#include "common/common.h"

#include "pppoe/pppoe_internal.h"

std::optional<std::vector<int>> PppoeIds(Place caller) {
  std::vector<int> ids;
  // Without an index there are no connections: an empty list, not a failure.
  if (access(kPppoeIndex, F_OK) != 0) return ids;
  StringList sections;
  if (TLIBCFileEnumSection(kPppoeIndex, &sections.get) < 0)
    return FAIL_AT(caller, kErrRead, "Failed to read PPPoE config file.\n"), std::nullopt;
  // Sections whose name isn't a number above 0 are passed over.
  for (const char *section : sections)
    if (const int id = ParseNumber(section).value_or(0); id > 0) ids.push_back(id);
  return ids;
}

// An unreadable index gives false as well. Callers in this code return -1 on false without a
// message of their own.
bool HasPppoe(int id, Place caller) {
  const auto ids = PppoeIds(caller);
  if (ids && std::find(ids->begin(), ids->end(), id) != ids->end()) return true;
  return FAIL_AT(caller, kErrNotFound, "PPPoE service [%d] doesn't exist.\n", id), false;
}

// A missing file, section or key gives an empty text, so callers can't tell it from a key that is
// set to nothing.
std::string PppoeIndexValue(int id, const char *key) {
  char value[256];
  const KeepRecord keep;
  return TLIBCFileGetSectionValue(kPppoeIndex, std::to_string(id).c_str(), key, value, sizeof value) < 0 ? "" : value;
}

// Takes the lock itself, so a caller that changes just one key needs none.
int SetPppoeIndexValue(int id, const char *key, const char *value) {
  const TogetherLock change(kPppoeJournal);
  if (!change) return -1;
  if (TLIBCFileSetSectionValue(kPppoeIndex, std::to_string(id).c_str(), key, value, "%s=%s\n") >= 0) return 0;
  return FAILED("Failed to set configuration service [%d]\n", id);
}

std::string InterfaceOfPort(const std::string &portId) {
  const bool isFirst = portId == "WAN1" || portId == "1";
  // Other ports are answered without starting the tool, which counts from 0: WAN1 is asked for as
  // 0, WAN2 as 1.
  if (!isFirst && portId != "WAN2" && portId != "2") return {};
  const ToolOutput output = RunForOutput({"/usr/tebo/sbin/tebonettool", "--wan", "--ifname", isFirst ? "0" : "1"});
  const auto words = Split(std::string_view(output.text));
  // The first word of the output is used only if the tool succeeded and the word can be an
  // interface name, as it ends up in a file that shells read.
  if (output.status == 0 && !words.empty() && IsInterfaceName(words[0])) return std::string(words[0]);
  LOG(LOG_ERR, "Failed to mapping Port ID, %s, to network interface\n", portId.c_str());
  return {};
}

// The caller gets an array from malloc to free, and its length. An empty list gives 0 and a null
// pointer, and running out of memory leaves the pointer null too.
static int GiveIds(const std::vector<int> &all, int **ids) {
  *ids = nullptr;
  if (all.empty()) return 0;
  *ids = static_cast<int *>(malloc(all.size() * sizeof(int)));
  if (!*ids) return FAIL(kErrNoMemory, "Failed to allocate memory.\n");
  std::copy(all.begin(), all.end(), *ids);
  return static_cast<int>(all.size());
}

int TEBOPPPoEServIds(int **ids) {
  const AsRoot root;
  if (INVALID(!ids)) return -1;
  const auto all = PppoeIds();
  return all ? GiveIds(*all, ids) : -1;
}

int TEBOPPPoEServIdsByPort(int **ids, const char *portId) {
  const AsRoot root;
  if (INVALID(!ids || !portId)) return -1;
  auto all = PppoeIds();
  if (!all) return -1;
  // The text has to be the same: a connection stored with "WAN1" isn't found by "1". An empty port
  // finds those without one.
  std::erase_if(*all, [portId](int id) { return PppoeIndexValue(id, "port_id") != portId; });
  return GiveIds(*all, ids);
}

int TEBOPPPoEServiceIdToPortId(int id, char *portId, int size) {
  const AsRoot root;
  if (INVALID(!portId || size < 1) || !HasPppoe(id)) return -1;
  // An absent port_id gives an empty text and 0; the failure below is for a buffer that is too
  // small.
  if (CopyText(portId, static_cast<size_t>(size), PppoeIndexValue(id, "port_id"))) return 0;
  return FAIL(kErrTooSmall, "Failed to map PPPoE service ID %d to its port ID.\n", id);
}

int TEBOPPPoEGetProfile(char *profile, int size, int id) {
  const AsRoot root;
  if (INVALID(!profile || size < 1) || !HasPppoe(id)) return -1;
  return CopyText(profile, static_cast<size_t>(size), PppoeIndexValue(id, "profile")) ? 0 : RECORD(kErrTooSmall);
}

// Adds to what the list holds already. Section 3 gives /etc/ppp/pppoe_3.conf and
// /etc/ppp/options_3, and the secrets file follows once at the end.
int TEBOPPPoEConfigFileGetPathList(const char *index, PTLIBSZLIST paths) {
  const AsRoot root;
  if (INVALID(!index || !paths)) return -1;
  // Without an index nothing is added, not even the secrets file.
  if (access(index, F_OK) != 0) return 0;
  StringList sections;
  if (TLIBCFileEnumSection(index, &sections.get) < 0) return FAILED("Failed to get service IDs from [%s].\n", index);
  PTLIBSZLIST list = paths;
  for (const char *section : sections)
    for (const char *format : {"/etc/ppp/pppoe_%d.conf", "/etc/ppp/options_%d"})
      if (TLIBCSzListPush(&list, Format(format, atoi(section)).c_str()) < 0) return RECORD(kErrNoMemory);
  return TLIBCSzListPush(&list, "/etc/ppp/pap-secrets") < 0 ? RECORD(kErrNoMemory) : 0;
}

// Just sets the key. Dialling is left to TEBOPPPoEStartService, which does nothing for a
// connection that isn't enabled.
int TEBOPPPoEEnable(int id) {
  const AsRoot root;
  return HasPppoe(id) ? SetPppoeIndexValue(id, "pppoe_enable", "yes") : -1;
}
