// Routes to an interface's own subnet, so that what is near leaves through the interface that is connected to it.
#include "common/common.h"

#include <arpa/inet.h>

#include "net/net_internal.h"

int NetRoutetableEdit(int action, const char *ip, const char *netmask, const char *device) {
  const AsRoot root;
  enum { kAdd, kDelete };
  if (!ip || !netmask || !IsInterfaceName(device)) return FAIL(kErrBadParameter, "bad parameter");
  if (action != kAdd && action != kDelete) return FAIL(kErrBadParameter, "error type");
  in_addr address, mask;
  if (inet_pton(AF_INET, ip, &address) != 1) return FAIL(kErrBadAddress, "inet_pton error (%s)", ip);
  if (inet_pton(AF_INET, netmask, &mask) != 1) return FAIL(kErrBadAddress, "inet_pton error (%s)", netmask);
  const std::string subnet =
      Format("%s/%d", TEBONetNtoa(address.s_addr & mask.s_addr), __builtin_popcount(mask.s_addr));
  const Arguments route = {subnet, "dev", device};
  const auto run = [&route](const char *change, std::initializer_list<std::string> more) {
    Arguments command = {"/sbin/ip", "route", change};
    command.insert(command.end(), route.begin(), route.end());
    command.insert(command.end(), more);
    return Run(command) == 0;
  };
  // Behind that of another interface of the subnet, since in front of it, without a cable, this one would cut both off. It
  // is there before the old route goes: where the kernel takes no such route, the old one stays.
  const std::string metric = std::to_string(1000 + if_nametoindex(device));
  const auto standBehind = [&] { return run("replace", {"src", ip, "metric", metric}); };
  if (action == kAdd && !standBehind()) return LOG(LOG_ERR, "%s ip route add failed", device), 0;
  if (!run("del", {"src", ip})) run("del", {});
  if (action == kDelete) return 0;
  if (run("add", {"src", ip}))
    run("del", {"metric", metric});
  else
    standBehind();
  return 0;
}

int NetRoutetableHandler(int action, const char *interface) {
  const AsRoot root;
  if (INVALID(!IsInterfaceName(interface))) return -1;
  if (!TEBONetIsDevTypeMatch(interface, NET_KIND_BONDS)) return 0;
  const bool isDynamic = BlTEBOLnxIsDHCP(interface);
  const std::string path = isDynamic ? LeaseFile(interface) : InterfaceFile(interface);
  if (isDynamic && access(path.c_str(), F_OK) != 0) return FAIL(kErrOpen, "%s is not exist", path.c_str());
  const auto ip = KeyValue(path.c_str(), "IPADDR"), netmask = KeyValue(path.c_str(), "NETMASK");
  if (!ip) return FAIL(kErrKeyAbsent, "Get IP from %s fail", path.c_str());
  if (!netmask) return FAIL(kErrKeyAbsent, "Get netmask from %s fail", path.c_str());
  if (action == 1 || (action == 0 && !isDynamic)) NetRoutetableEdit(action, ip->c_str(), netmask->c_str(), interface);
  return 0;
}

int NetRoutetableCheck() {
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return FAILED("lock fail(%X)", TLIBCErrGet());
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetInterfaceEnum(interfaces.data(), NET_INTERFACES_MAX, 0);
  if (count < 1) return FAILED("%s", count < 0 ? "Get interface info fail." : "No interface.");
  for (int i = 0; i < count && count > 1; i++)
    if (interfaces[i].link != 2 && NetRoutetableHandler(1, interfaces[i].name) < 0)
      return FAILED("NetRoutetableHandler clear [%s] route table fail", interfaces[i].name);
  return 0;
}
