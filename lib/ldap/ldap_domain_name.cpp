#include "common/common.h"

#include "ldap/ldap_internal.h"

namespace {

// The values of the pieces of some types, in lower case with dots between them. Nothing, recorded, when the name is none.
std::optional<std::string> LdapDNAttrValuesJoin(const char *dn, std::initializer_list<const char *> types,
                                                Place caller = Here()) {
  const std::vector<std::string_view> pieces = Split(std::string_view(dn), ",");
  std::string joined;
  for (const std::string_view piece : pieces) {
    const size_t equals = piece.find('=');
    if (equals == std::string_view::npos)
      return FAIL_AT(caller, kErrMalformed, "Not a distinguished name: %s", dn), std::nullopt;
    const std::string type(piece.substr(0, equals));
    if (std::none_of(types.begin(), types.end(), [&](const char *each) { return strcasecmp(each, type.c_str()) == 0; }))
      continue;
    joined.append(joined.empty() ? "" : ".").append(piece.substr(equals + 1));
  }
  TLIBCStrCaseLower(joined.data());
  return joined;
}

}  // namespace

int TEBOLDAPDNDomainName(const char *dn, char *domain, size_t size) {
  if (INVALID(!dn || !domain || size == 0)) return -1;
  auto name = LdapDNAttrValuesJoin(dn, {"dc"});
  if (name && name->empty()) name = LdapDNAttrValuesJoin(dn, {"dc", "o", "ou"});
  if (!name) return -1;
  if (name->empty()) return RECORD(kErrMalformed);
  return CopyText(domain, size, *name) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOLDAPDNFirstDomainComponent(const char *dn, char *component, size_t size) {
  if (INVALID(!dn || !component || size == 0)) return -1;
  for (const std::string_view piece : Split(std::string_view(dn), ",")) {
    if (piece.find('=') == std::string_view::npos) break;
    if (piece.size() < 3 || strncasecmp(piece.data(), "dc=", 3) != 0) continue;
    CopyText(component, size, piece.substr(3));
    TLIBCStrCaseLower(component);
    return 0;
  }
  return RECORD(kErrMalformed);
}

int TEBOLDAPDomainName(char *domain, size_t size) {
  if (INVALID(!domain || size == 0)) return -1;
  char base[1024];
  return TEBOLDAPBaseDNGet(base, sizeof base) < 0 ? -1 : TEBOLDAPDNDomainName(base, domain, size);
}
