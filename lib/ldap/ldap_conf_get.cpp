#include "common/common.h"

#include "ldap/ldap_internal.h"

namespace {

int ClientValue(const char *key, char *value, size_t size, Place caller = Here()) {
  const int found = TEBOLDAPInfoGetFromConf(kClientConf, key, value, size);
  if (found == 0) TLIBCErrSetEx(kErrKeyAbsent, caller.file, caller.line);
  return found == 1 ? 0 : -1;
}

}  // namespace

int TEBOLDAPInfoGetFromConf(const char *file, const char *key, char *value, size_t size) {
  if (INVALID(!file || !key || !value || size == 0)) return -1;
  const AsRoot root;
  const auto text = ReadFile(file);
  if (!text) return FAIL(kErrOpen, "Failed to open %s, errno=%m", file);
  for (const std::string_view line : Split(std::string_view(*text), "\n"))
    if (const auto found = ValueInLine(line, key)) return CopyText(value, size, *found), 1;
  return 0;
}

int TEBOLDAPBaseDNGet(char *dn, size_t size) { return ClientValue("base", dn, size); }
int TEBOLDAPUriGet(char *uri, size_t size) { return ClientValue("uri", uri, size); }
int TEBOLDAPBindDNGet(char *dn, size_t size) { return ClientValue("binddn", dn, size); }

int TEBOLDAPSSLToType(const char *text) {
  if (INVALID(!text)) return 0;
  return strcasecmp(text, "yes") == 0 ? 1 : strcasecmp(text, "start_tls") == 0 ? 2 : 0;
}

int TEBOLDAPSSLToString(int type, char *text, size_t size) {
  if (INVALID(!text || size == 0)) return -1;
  CopyText(text, size, type == 1 ? "yes" : type == 2 ? "start_tls" : "no");
  return 0;
}

int TEBOLDAPSSLTypeGetFromNslcd() {
  char text[64];
  const int found = TEBOLDAPInfoGetFromConf(kClientConf, "ssl", text, sizeof text);
  if (found < 0) FAILED_BY("TEBOLDAPInfoGetFromConf [%s] [%s] failed.", kClientConf, "ssl");
  return found == 1 ? TEBOLDAPSSLToType(text) : 0;
}
