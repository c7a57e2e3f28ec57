// Names of domains: each has a short one and one of the DNS.
#include "common/common.h"

#include "domainlist/domainlist_internal.h"

namespace {

// Whether the file can be asked for a name in upper case.
bool CanTranslate() {
  if (!TLIBCSupportGet("supporttrustdomain")) return RECORD(kErrNotSupported), false;
  if (!TEBOWinADSJoined()) return RECORD(kErrWrongDomain), false;
  return access(kTrustInfo, F_OK) == 0 || (FAIL(kErrOpen, "trust domain info miss"), false);
}

}  // namespace

std::optional<std::string> DomainKey(const std::string &name, Place caller) {
  char key[128];
  const bool usable =
      BlTLIBIsWorkGroupName(name.c_str()) && TLIBCUnicodeUTF8StrUpper(name.c_str(), key, sizeof key) > 0;
  if (usable) return key;
  TLIBCErrSetEx(kErrWrongDomain, caller.file, caller.line);
  return std::nullopt;
}

int TEBOWinsIsOwnDomain(const char *domain) {
  if (INVALID(!domain || !*domain)) return 0;
  char own[128];
  if (TEBOWorkgroupGet(own, sizeof own) < 0) return 0;
  return TLIBCUnicodeUTF8StrCaseCmp(domain, own) == 0 || (RECORD(kErrWrongDomain), 0);
}

int TEBOWinsGetDomainFQDN(const char *domain, char *fqdn, int size) {
  if (INVALID(!domain || !*domain || !fqdn || size <= 0)) return -1;
  *fqdn = '\0';
  const AsRoot root;
  if (!CanTranslate()) return -1;
  const auto key = DomainKey(domain);
  return key ? TLIBCFileGetSectionValue(kTrustInfo, key->c_str(), "FQDN", fqdn, size) : -1;
}

int TEBOWinsGetDomainNetbios(const char *fqdn, char *domain, int size) {
  if (INVALID(!fqdn || !*fqdn || !domain || size <= 0)) return -1;
  *domain = '\0';
  const AsRoot root;
  if (!CanTranslate()) return -1;
  const auto key = DomainKey(fqdn);
  const auto name = key ? KeyValue(kTrustInfo, key->c_str()) : std::nullopt;
  return name && CopyText(domain, static_cast<size_t>(size), *name) ? 0 : RECORD(kErrKeyAbsent);
}

int TEBOWINSUserNameFqdn2Netbios(const char *account, char *name, int size) {
  if (INVALID(!account || !*account || !name || size <= 0)) return 0;
  *name = '\0';
  if (!TEBOWinADSJoined()) return 0;
  const char *user = strchr(account, '\\');
  if (!user) return RECORD(kErrWrongDomain), 0;
  char domain[128];
  if (TEBOWinsGetDomainNetbios(std::string(account, user).c_str(), domain, sizeof domain) < 0)
    return RECORD(kErrWrongDomain);
  return CopyText(name, static_cast<size_t>(size), std::string(domain) + user) ? 1
                                                                               : (*name = '\0', RECORD(kErrNoSpace));
}
