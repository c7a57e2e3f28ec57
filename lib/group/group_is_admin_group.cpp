#include "common/common.h"

#include <tebosdk/ldap.h>

#include "group/group_internal.h"

std::optional<std::string> DirectoryAdminGroup() {
  char suffix[1024];
  if (TEBOLDAPLoginSuffixGet(suffix, sizeof suffix) < 0) return std::nullopt;
  return Format("%s@%s", kAdministrators, suffix);
}

int TEBOGroupIsAdminGroup(const char *name) {
  const AsRoot root;
  if (INVALID(!name)) return -1;
  const int type = TEBOGetAuthType(name);
  if (type == AUTH_DOMAIN) {
    StringList groups, users;
    if (TEBOGroupDomainAdminListGet(&groups.get, &users.get) < 0) return -1;
    if (TLIBCSzListCaseFind(groups.get, name) >= 0) return 1;
  } else if (type == AUTH_LDAP) {
    const auto administrators = DirectoryAdminGroup();
    if (!administrators) return -1;
    if (TLIBCUnicodeUTF8StrCaseCmp(name, administrators->c_str()) == 0) return 1;
  }
  uint32_t gid;
  if (TEBOGroupGetGID(name, &gid) < 0) return FAILED_BY("TEBOGroupGetGID(%s) failed", name);
  const bool local = type == AUTH_LOCAL;
  return local && gid == kAdministratorsGid ? 1 : IsExtraAdminGid(gid, local);
}

int TEBOGroupIsAdminGroupByGid(uint32_t gid) {
  Group group;
  if (TEBOGroupGetByGID(gid, Out(group)) == 0) return TEBOGroupIsAdminGroup(group->szName);
  return TLIBCErrGet() == kErrNoSuchGroup ? 0 : -1;
}
