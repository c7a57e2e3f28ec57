#include "common/common.h"

#include "user/user_internal.h"

namespace {

constexpr char kPrivileges[] = "/usr/tebo/etc/packages/GateNook/privilege";

// A new user may use the VPN unless its settings say otherwise; a renamed one keeps what he had.
bool SetPrivilege(const std::string &oldName, const std::string &name) {
  const auto byDefault = KeyValue("/usr/tebo/etc/packages/GateNook/tebovpn.conf", "privilege_enable");
  const auto privilege = !oldName.empty()    ? KeyValue(kPrivileges, oldName.c_str())
                         : byDefault == "no" ? std::optional<std::string>("0")
                                             : std::nullopt;
  return (name.empty() || !byDefault || !privilege ||
          TLIBCFileSetKeyValue(kPrivileges, name.c_str(), privilege->c_str(), nullptr) == 1) &&
         (oldName.empty() || TLIBCFileRemoveKey(kPrivileges, oldName.c_str()) >= 0);
}

}  // namespace

bool HasVpn() { return TLIBCFileExist(kPrivileges); }

int SetVpnPrivileges(Chores &chores) {
  const KeepRecord keep;
  std::erase_if(chores, [](const Chore &each) { return !HasVpn() || SetPrivilege(each[1], each[2]); });
  return 0;
}

void ReloadVpn() {
  const KeepRecord keep;
  constexpr char kScript[] = "/var/packages/GateNook/target/scripts/radiusd.sh";
  if (TLIBCFileExist(kScript)) RunForOutputAndErrors({kScript, "reload"});
}
