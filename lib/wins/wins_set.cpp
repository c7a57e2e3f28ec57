// The WINS server: given by hand, handed out by DHCP, or none.
#include "common/common.h"

#include "wins/wins_internal.h"

namespace {

constexpr char kServer[] = "wins server";
constexpr unsigned int kLocks = LOCK_TEBOINFO | LOCK_WINDOWS | LOCK_SHARE;

// Says where the server comes from, and then sets it, or removes it for "": one of an unknown source would go with the next
// look at DHCP, or never.
int WriteWins(const std::string &server, const char *source) {
  if (SetSetting("wins", source) < 0) return -1;
  return ChangeSambaGlobal(
      [&](SambaSection &global) {
        if (server.empty()) return global.Remove(kServer), true;
        return global.Set(kServer, server);
      },
      kLocks);
}

int WinsWinsServerApply(const std::string &present, const std::string &server) {
  const auto source = KeyValue(kSettings, "wins");
  if (!source) return FAIL(kErrKeyAbsent, "%s has no wins", kSettings);
  const bool followsDhcp = strcasecmp(source->c_str(), "dhcp") == 0;
  if (!server.empty() && server != present) return WriteWins(server, "manual");
  if (!server.empty() && !followsDhcp) return 0;

  char offered[256];
  const int found = TEBONetGetDhcpWins(offered, sizeof offered);
  if (found == 1) {
    const auto addresses = Split(std::string_view(offered));
    if (addresses.empty()) return FAIL(kErrMalformed, "DHCP gives no address: %s", offered);
    return followsDhcp && addresses[0] == present ? 0 : WriteWins(std::string(addresses[0]), "dhcp");
  }
  // Without a network nobody knows what DHCP will say.
  if (found < 0 && !server.empty()) return 0;
  return present.empty() && strcasecmp(source->c_str(), "none") == 0 ? 0 : WriteWins("", "none");
}

}  // namespace

int TEBOWinsGet(char *server, int size) {
  const AsRoot root;
  if (INVALID(!server || size <= 0)) return -1;
  *server = '\0';
  const FileLock lock(LOCK_SHARE | TLIBC_LOCK_SHARED, 10);
  if (!lock) return FAILED("Failed to lock file.");
  const auto global = ReadSambaGlobal();
  if (!global) return FAILED("Failed to get wins server.");
  const std::string servers = (*global)[kServer].value_or("");
  const std::string_view first = std::string_view(servers).substr(0, servers.find(','));
  return CopyText(server, static_cast<size_t>(size), Trim(first)) ? 0 : RECORD(kErrNoSpace);
}

int TEBOWinsSet(const char *server) {
  const AsRoot root;
  char present[256];
  if (INVALID(!server || strlen(server) >= sizeof present || strpbrk(server, "\r\n"))) return -1;
  const FileLock lock(kLocks | TLIBC_LOCK_EXCLUSIVE, 10);
  if (!lock) return FAIL(kErrLock, "Failed to lock file.");
  if (TEBOWinsGet(present, sizeof present) < 0) return FAILED("Failed to get old wins setting.");
  return WinsWinsServerApply(present, server);
}

int TEBOWinCheckWINS() {
  const FileLock lock(kLocks | TLIBC_LOCK_EXCLUSIVE, 10);
  if (!lock) return RECORD(kErrLock);
  char present[256];
  return TEBOWinsGet(present, sizeof present) < 0 ? -1 : TEBOWinsSet(present);
}
