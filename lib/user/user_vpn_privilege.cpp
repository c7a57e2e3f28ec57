#include "user/user_internal.h"

namespace {

constexpr char kPrivileges[] = "/usr/tebo/etc/packages/GateNook/privilege";

}  // namespace

// A new user may use the VPN unless its settings say otherwise; a renamed one keeps what he had.
void SetVpnPrivilege(const char *oldName, const char *name) {
  const KeepRecord keep;
  if (!TLIBCFileExist(kPrivileges)) return;
  bool done = true;
  if (!name) {
    done = TLIBCFileRemoveKey(kPrivileges, oldName) >= 0;
  } else if (const auto byDefault = KeyValue("/usr/tebo/etc/packages/GateNook/tebovpn.conf", "privilege_enable")) {
    const auto privilege = oldName             ? KeyValue(kPrivileges, oldName)
                           : byDefault == "no" ? std::optional<std::string>("0")
                                               : std::nullopt;
    if (!privilege) return;
    done = (!oldName || TLIBCFileRemoveKey(kPrivileges, oldName) >= 0) &&
           TLIBCFileSetKeyValue(kPrivileges, name, privilege->c_str(), nullptr) == 1;
  }
  if (!done) LOG(LOG_ERR, "Failed to change the VPN privilege of %s", name ? name : oldName);
}

void ReloadVpn() {
  const KeepRecord keep;
  constexpr char kScript[] = "/var/packages/GateNook/target/scripts/radiusd.sh";
  if (TLIBCFileExist(kScript)) RunForOutputAndErrors({kScript, "reload"});
}
