#include "common/common.h"

#include <tebosdk/service.h>

#include "base/change.h"
#include "common/lines.h"
#include "net/net_internal.h"

namespace {

constexpr char kResolver[] = "/etc/resolv.conf", kStaticServers[] = "/etc/resolv.conf.static", kDnsMode[] = "dns_mode";

// What the resolver's file is to hold; nothing when nobody has told yet.
std::optional<std::string> Configured() {
  if (KeyValue(kSettings, kDnsMode) == "static") return ReadFile(kStaticServers);
  std::optional<std::string> text;
  for (const char *part : {"resolv4.conf", "resolv6.conf", "search.conf"})
    if (const auto own = ReadFile(std::string("/etc/iproute2/config/") + part)) {
      if (text && !text->empty() && !text->ends_with('\n')) *text += '\n';
      text = text.value_or("") + *own;
    }
  return text;
}

std::optional<std::string> ServerIn(std::string_view line) {
  const auto words = Split(line);
  return words.size() > 1 && words[0] == "nameserver" ? std::optional(std::string(words[1])) : std::nullopt;
}

}  // namespace

int TEBONetDNSUpdate() {
  const AsRoot root;
  {
    const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return FAILED_BY("TLIBCFileLock failed.");
    const auto text = Configured();
    if (!text) return 0;
    if (const int code = ReplaceFile(kResolver, *text, 0644, Links::kReplace))
      return FAIL(code, "Failed to write %s, errno=%m", kResolver);
  }
  const KeepRecord keep;  // a service that isn't installed is no failure
  for (const char *service : {"ddns", "teborelayd"}) TLIBServiceReload(service);
  return 0;
}

int TEBONetDNSModeSet(const char *mode) {
  const AsRoot root;
  if (!mode) return FAIL(kErrBadParameter, "Invaild Argument (%s)=[%d]\n", "((void *)0) != szMode", 0);
  if (INVALID(strcmp(mode, "static") != 0 && strcmp(mode, "auto") != 0) || SetSetting(kDnsMode, mode) < 0) return -1;
  return TEBONetDNSUpdate();
}

int TEBONetDNSListGet(PTLIBSZLIST *servers) {
  const AsRoot root;
  if (INVALID(!servers || !*servers)) return -1;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  const auto text = ReadFile(kResolver);
  if (!text) return LOG(LOG_ERR, "Failed to open %s. (%s)", kResolver, strerror(errno)), 0;
  for (const std::string_view line : Split(std::string_view(*text), "\n"))
    if (const auto server = ServerIn(line); server && TLIBCSzListPush(servers, server->c_str()) < 0)
      return RECORD(kErrNoMemory);
  return 0;
}

int TEBONetDNSGet(char *server, int size) {
  if (INVALID(!server || size < 1)) return -1;
  *server = '\0';
  StringList servers;
  if (TEBONetDNSListGet(&servers.get) < 0) return -1;
  if (servers.size() > 0) CopyText(server, static_cast<size_t>(size), servers[0]);
  return 0;
}

int TEBONetDNSListSet(PTLIBSZLIST servers) {
  const AsRoot root;
  if (INVALID(!servers || servers->count == 0)) return -1;
  std::string lines;
  for (int i = 0; i < servers->count; i++) {
    if (INVALID(!TEBONetGetAddrType(servers->items[i]))) return -1;
    lines += Format("nameserver\t%s\n", servers->items[i]);
  }
  const auto isServer = [](std::string_view line) { return ServerIn(line).has_value(); };
  const auto change = [&](std::string &text) {
    text = lines + WithLine(text, isServer, nullptr);  // an administrator's domains and options stay
    return true;
  };
  if (const int code = ChangeFile(kStaticServers, change, {.create = true}))
    return FAIL(code, "Failed to write %s, errno=%m", kStaticServers);
  return TEBONetDNSModeSet("static");
}

int TEBONetDNSSet(const char *server) {
  StringList servers;
  if (INVALID(!server || !servers.Push(server))) return -1;
  return TEBONetDNSListSet(servers.get);
}
