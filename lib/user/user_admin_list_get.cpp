#include "common/common.h"

#include <tebosdk/group.h>
#include <tebosdk/ldap.h>

#include "user/user_internal.h"

namespace {

// A domain's groups may spell their members in other ways than its list of users does.
int ListMembers(const char *group, bool ofDomain, StringList &names) {
  StringList members;
  if (TEBOGroupListMember(group, &members.get) < 0) return FAILED_BY("Failed to get members of %s", group);
  if (!ofDomain) return TLIBCSzListOr(&names.get, members.get) ? 0 : -1;
  for (const char *member : members) {
    char name[493];
    if (TLIBUserRealNameGet(member, name, sizeof name) < 0)
      LOG(LOG_ERR, "Failed to get real name for '%s'", member);
    else if (!names.Has(name) && !names.Push(name))
      return -1;
  }
  return 0;
}

}  // namespace

int UserAdminListAppend(uint32_t kind, PTLIBSZLIST *admins) {
  if (INVALID(!admins || !*admins)) return -1;
  StringList groups, names;
  std::string group = "administrators";
  if (kind == AUTH_DOMAIN) {
    if (TEBOGroupDomainAdminListGet(&groups.get, &names.get) < 0) return -1;
  } else if (kind == AUTH_LDAP) {
    char suffix[1024];
    if (TEBOLDAPLoginSuffixGet(suffix, sizeof suffix) < 0) return FAILED_BY("Failed to get LDAP login suffix");
    group.append("@").append(suffix);
  } else if (kind != AUTH_LOCAL) {
    return RECORD(kErrBadParameter);
  }
  if (kind != AUTH_DOMAIN && !groups.Push(group)) return -1;
  if (TLIBGroupKrlAdminGetNames(kind == AUTH_LOCAL, &names.get, &groups.get, 1) < 0)
    return FAILED_BY("TLIBGroupKrlAdminGetNames(auth=%u) failed", kind);
  for (const char *each : groups) ListMembers(each, kind == AUTH_DOMAIN, names);  // one that is gone has none
  return TLIBCSzListOr(admins, names.get) ? 0 : FAILED_BY("Failed to join user list");
}

int TLIBUserAdminListGet(uint32_t authType, PTLIBSZLIST *admins) {
  if (INVALID(!(authType & AUTH_ALL) || !admins || !*admins)) return -1;
  TLIBCSzListRemoveAll(*admins);
  if ((authType & AUTH_DOMAIN && TEBOWinsIsJoined() && UserAdminListAppend(AUTH_DOMAIN, admins) < 0) ||
      (authType & AUTH_LOCAL && UserAdminListAppend(AUTH_LOCAL, admins) < 0) ||
      (authType & AUTH_LDAP && TEBOLDAPIsBinded(nullptr) && UserAdminListAppend(AUTH_LDAP, admins) < 0))
    return -1;
  return (*admins)->count;
}
