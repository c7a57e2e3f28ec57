#include "common/common.h"

#include <tebosdk/daemon.h>
#include <tebosdk/group.h>
#include <tebosdk/home.h>
#include <tebosdk/user.h>

#include "base/change.h"
#include "common/accounts/extra_admins.h"
#include "common/plugin_event.h"
#include "ldap/ldap_internal.h"

int StopClient() {
  if (TEBOLDAPModuleSet(0) < 0) return -1;
  if (TLIBNetService(NET_SERVICE_NSLCD, ACTION_STOP, nullptr) < 0) return RECORD(kErrFeatureOff);
  return SetSetting("ldapbinded", "no");
}

int TEBOLDAPResetConfig() {
  const AsRoot root;
  if (StopClient() < 0 || TEBOLDAPSetSMBSupportDisable() < 0) return -1;
  const KeepRecord keep;
  for (const char *list : kAccountLists) {
    const ChangeLock lock(list, 10);  // whoever fetches one looks under it whether it is still wanted
    unlink(list);
  }
  TEBOUserDbRebuild();
  TEBOGroupDbRebuild();
  return 0;
}

int TEBOLDAPUnBind() {
  char domain[1024];
  const bool told = TEBOLDAPIsBinded(nullptr) && TEBOLDAPDomainName(domain, sizeof domain) == 0;
  const auto facts = [&](PTLIBPLUGIN run, int) {
    if (!told) return TLIBPluginDisable(run);
    const bool set = TLIBPluginSetArg(run, "TYPE", "ldap") == 0 && TLIBPluginSetArg(run, "DOMAIN", domain) == 0 &&
                     TLIBPluginSetArgByInt(run, "RESULT", 0) == 0;
    return set ? 0 : -1;
  };
  return ChangeWithPlugins("dirsvs", "dirsvs_leave", facts, [] {
    if (TEBOLDAPResetConfig() < 0) return -1;
    const KeepRecord keep;
    if (ForgetDirectoryAdmins() < 0) FAILED_BY("Failed to clear KRL delegated admin settings");
    if (TLIBServiceHomeDisablePure(AUTH_LDAP) < 0) FAILED_BY("Failed to switch off the homes of the directory's users");
    return 0;
  });
}
