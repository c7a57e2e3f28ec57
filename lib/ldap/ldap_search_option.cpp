#include "common/common.h"

#include "ldap/ldap_internal.h"

namespace {

// "HASH(uid)" is a number made of uid.
std::string ValueOr(const char *value, const char *standard) {
  constexpr std::string_view kHash = "HASH(";
  if (!value || !*value) return standard;
  if (strncasecmp(value, kHash.data(), kHash.size()) != 0) return value;
  const std::string_view inside = std::string_view(value).substr(kHash.size());
  const size_t end = inside.rfind(')');
  return end == std::string_view::npos ? standard : std::string(inside.substr(0, end));
}

}  // namespace

LDAP_SEARCH_OPTION *TEBOLDAPSearchOptionAlloc() {
  void *option = calloc(1, sizeof(LDAP_SEARCH_OPTION));
  if (!option) RECORD(kErrNoMemory);
  return static_cast<LDAP_SEARCH_OPTION *>(option);
}

void TEBOLDAPSearchOptionFree(LDAP_SEARCH_OPTION *option) {
  if (!option) return;
  free(option->szFilter);
  free(option->szAttr);
  free(option);
}

int TEBOLDAPSearchOptionGet(LDAP_SEARCH_OPTION *option, int kind) {
  if (INVALID(!option)) return -1;
  StringHash filters, maps;
  if (!filters || !maps) return RECORD(kErrNoMemory);
  if (TEBOLDAPNslcdProfileGet(kClientConf, &filters.get, &maps.get) < 0)
    return FAILED_BY("TEBOLDAPNslcdProfileGet() failed");
  const bool users = kind == 0;
  const std::string filter =
      ValueOr(filters[users ? "passwd" : "group"], users ? "objectClass=posixAccount" : "objectClass=posixGroup");
  const std::string name = ValueOr(maps[users ? "passwd uid" : "group cn"], users ? "uid" : "cn");
  Heap<char> newFilter(strdup(filter.c_str())), newName(strdup(name.c_str()));
  if (!newFilter || !newName) return RECORD(kErrNoMemory);
  free(std::exchange(option->szFilter, newFilter.release()));
  free(std::exchange(option->szAttr, newName.release()));
  return 0;
}
