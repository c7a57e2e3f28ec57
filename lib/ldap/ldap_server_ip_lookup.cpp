#include "common/common.h"

#include "ldap/ldap_internal.h"

namespace {

// What a DNS tool says, which also stays in a file for people. Nothing, recorded, when it fails.
std::optional<std::string> AskDns(const Arguments &command, const char *file, Place caller = Here()) {
  const AsRoot root;
  ToolOutput answer = RunForOutputAndErrors(command, caller);
  if (ReplaceFile(file, answer.text, 0600) != 0) LOG(LOG_ERR, "Failed to write %s, errno=%m", file);
  if (answer.status != 0) return RECORD(kErrCommand), std::nullopt;
  return std::move(answer.text);
}

// The tools take what begins with these for something else.
bool IsNameToLookUp(const char *name) { return *name && !strchr("-+@.", *name) && !strpbrk(name, " \t\r\n"); }

}  // namespace

int TEBOLDAPHostRecordLookup(char *address, size_t size, const char *host) {
  if (INVALID(!address || size == 0 || !host || !IsNameToLookUp(host))) return -1;
  const auto answer = AskDns({"/usr/bin/nslookup", host}, "/usr/tebo/etc/private/ldap_server_host_lookup");
  if (!answer) return -1;
  bool named = false;  // the first address is the DNS server's
  for (const std::string_view line : Split(std::string_view(*answer), "\n")) {
    const size_t colon = line.find(':');
    if (named && colon != std::string_view::npos) {
      const std::string_view rest = Trim(line.substr(colon + 1));
      return CopyText(address, size, rest.substr(0, rest.find_first_of(kBlanks))) ? 0 : RECORD(kErrBufferTooSmall);
    }
    named = named || line.starts_with("Name:");
  }
  return RECORD(kErrMalformed);
}

int TEBOLDAPSRVRecordLookup(char *address, size_t size, const char *domain) {
  if (INVALID(!address || size == 0 || !domain || !IsNameToLookUp(domain))) return -1;
  const auto answer = AskDns({"/usr/tebo/named/bin/dig", "srv", Format("_ldap._tcp.%s", domain), "+short"},
                             "/usr/tebo/etc/private/ldap_server_srv_lookup");
  if (!answer) return -1;
  for (const std::string_view line : Split(std::string_view(*answer), "\n")) {
    const std::vector<std::string_view> words = Split(line);
    if (words.size() != 4) continue;
    const std::string host(words[3].substr(0, words[3].size() - words[3].ends_with('.')));
    if (TEBOLDAPHostRecordLookup(address, size, host.c_str()) == 0) return 0;
  }
  return RECORD(kErrMalformed);
}

int TEBOLDAPServerIPLookup(char *address, size_t size, const char *domain) {
  if (INVALID(!address || size == 0 || !domain)) return -1;
  if (TEBOLDAPSRVRecordLookup(address, size, domain) < 0 && TEBOLDAPHostRecordLookup(address, size, domain) < 0)
    return -1;
  LOG(LOG_DEBUG, "Lookup server ip: %s", address);
  return 0;
}
