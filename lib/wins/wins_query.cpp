#include "common/common.h"

#include <tebosdk/ldap.h>
#include <tebosdk/service.h>
#include <tebosdk/user.h>

#include "wins/wins_internal.h"

int TEBOWinsIsJoined() {
  const AsRoot root;
  const std::string security = SambaGlobal("security").value_or("");
  return IsOneForSamba(security, "domain") || IsOneForSamba(security, "ads");
}

int WINIQuery1(char *domain, int size, int *joined, int *winbind) {
  const AsRoot root;
  if (INVALID(!domain || size <= 0 || !joined)) return -1;
  const auto security = SambaGlobal("security");
  if (!security) return FAIL(kErrKeyAbsent, "Failed to read [global] of %s", kSambaConf);
  const char *key = IsOneForSamba(*security, "ads") ? "realm" : "workgroup";
  const auto name = SambaGlobal(key);
  if (!name) return FAIL(kErrKeyAbsent, "%s has no %s", kSambaConf, key);
  CopyText(domain, static_cast<size_t>(size), *name);
  *joined = TEBOWinsIsJoined();
  if (winbind) *winbind = TLIBServiceIsEnabled("winbindd");
  return 0;
}

int TEBOWinADSJoined() {
  const AsRoot root;
  return IsOneForSamba(SambaGlobal("security").value_or(""), "ads");
}

int IsDomainUG(const char *name) {
  if (INVALID(!name)) return -1;
  if (strchr(name, '@') && TEBOLDAPIsBinded(nullptr) == 1) return AUTH_LDAP;
  if (!strchr(name, '\\')) return AUTH_LOCAL;
  char domain[1024];
  int joined;
  if (WINIQuery1(domain, sizeof domain, &joined, nullptr) < 0) return FAILED("WINIQuery1 fail");
  return joined ? AUTH_DOMAIN : AUTH_LOCAL;
}
