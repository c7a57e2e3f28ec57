// Names of accounts: user@suffix.
#include "common/common.h"

#include "ldap/ldap_internal.h"

int TEBOLDAPLoginSuffixGet(char *suffix, uint32_t size) {
  if (INVALID(!suffix || size == 0)) return -1;
  char own[1024];
  const int found = TEBOLDAPInfoGetFromConf(kClientConf, "login_suffix", own, sizeof own);
  if (found <= 0) return found < 0 ? -1 : TEBOLDAPDomainName(suffix, size);
  return CopyText(suffix, size, own) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOLDAPSplitName(const char *account, char *suffix, size_t suffixSize, char *name, size_t nameSize) {
  if (INVALID(!account || !suffix != (suffixSize == 0) || !name != (nameSize == 0))) return -1;
  const std::string_view text = account;
  const size_t at = text.find('@');
  if (name) CopyText(name, nameSize, text.substr(0, at));
  if (at == std::string_view::npos) return 0;
  if (suffix) CopyText(suffix, suffixSize, text.substr(at + 1));
  return 1;
}

int TEBOLDAPCatName(char *name, size_t size, const char *suffix, const char *user) {
  if (INVALID(!name || size == 0 || !user)) return -1;
  char own[1024];
  if (!suffix && TEBOLDAPLoginSuffixGet(own, sizeof own) < 0) return -1;
  CopyText(name, size, Format("%s@%s", user, suffix ? suffix : own));
  return 0;
}

int TEBOLDAPCheckNameGivenDomainName(const char *account, const char *suffix) {
  if (INVALID(!account || !suffix)) return -1;
  const char *at = strchr(account, '@');
  return at && strcasecmp(at + 1, suffix) == 0;
}

int TEBOLDAPCheckName(const char *account) {
  if (INVALID(!account)) return -1;
  char suffix[1024];
  if (TEBOLDAPLoginSuffixGet(suffix, sizeof suffix) < 0) return FAILED("Get LDAP login suffix failed");
  return TEBOLDAPCheckNameGivenDomainName(account, suffix);
}
