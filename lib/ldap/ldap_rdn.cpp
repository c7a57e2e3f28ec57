#include "common/common.h"

#include "ldap/ldap_internal.h"

int TEBOLDAPRDNPairExtract(const char *rdn, char *type, size_t typeSize, char *value, size_t valueSize) {
  if (INVALID(!rdn || (type && typeSize == 0) || (value && valueSize == 0))) return -1;
  const std::string_view text = rdn;
  const size_t equals = text.find('=');
  if (equals == std::string_view::npos) return RECORD(kErrMalformed);
  if (type) CopyText(type, typeSize, text.substr(0, equals));
  if (value) CopyText(value, valueSize, text.substr(equals + 1));
  return 0;
}

int TEBOLDAPRDNListExtract(const char *dn, PTLIBSZLIST *rdns) {
  if (INVALID(!dn || !rdns || !*rdns)) return -1;
  return TLIBCStrTok(dn, ",", rdns);
}

int TEBOLDAPRDNExtract(const char *dn, unsigned int index, char *rdn, size_t size) {
  if (INVALID(!dn || index == 0 || !rdn || size == 0)) return -1;
  const std::vector<std::string_view> pieces = Split(std::string_view(dn), ",");
  if (index > pieces.size()) return RECORD(kErrBadParameter);
  CopyText(rdn, size, pieces[index - 1]);
  return 0;
}
