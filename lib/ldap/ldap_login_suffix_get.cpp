#include "common/common.h"

#include <tebosdk/ldap.h>

namespace {

constexpr char kClientConf[] = "/usr/tebo/etc/nslcd.conf";

// What follows a key and blanks.
std::optional<std::string> ClientSetting(std::string_view text, std::string_view key) {
  for (const std::string_view line : Split(text, "\n"))
    if (line.starts_with(key) && (line.size() == key.size() || kBlanks.find(line[key.size()]) != std::string::npos))
      return std::string(Trim(line.substr(key.size())));
  return std::nullopt;
}

// dc=Corp,dc=Test: corp.test
std::string DomainName(std::string_view dn) {
  std::string domain;
  for (const std::string_view piece : Split(dn, ",")) {
    if (piece.size() < 4 || strncasecmp(piece.data(), "dc=", 3) != 0) continue;
    domain.append(domain.empty() ? "" : ".").append(piece.substr(3));
  }
  TLIBCStrCaseLower(domain.data());
  return domain;
}

}  // namespace

int TEBOLDAPLoginSuffixGet(char *suffix, uint32_t size) {
  if (INVALID(!suffix || size == 0)) return -1;
  const AsRoot root;
  const auto text = ReadFile(kClientConf);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", kClientConf);
  auto found = ClientSetting(*text, "login_suffix");
  if (!found) {
    found = DomainName(ClientSetting(*text, "base").value_or(""));
    if (found->empty()) return FAIL(kErrKeyAbsent, "%s names no directory", kClientConf);
  }
  return CopyText(suffix, size, *found) ? 0 : RECORD(kErrFailure);
}

int TEBOLDAPCatName(char *name, size_t size, const char *suffix, const char *user) {
  if (INVALID(!name || size == 0 || !user)) return -1;
  char own[1024];
  if (!suffix && TEBOLDAPLoginSuffixGet(own, sizeof own) < 0) return -1;
  CopyText(name, size, Format("%s@%s", user, suffix ? suffix : own));
  return 0;
}
