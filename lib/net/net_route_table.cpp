// Routes to an interface's own subnet, so that what is near leaves through the interface that is connected to it.
#include "common/common.h"

#include <arpa/inet.h>

#include "net/net_internal.h"

namespace {

enum { kAdd, kDelete, kPutBehind };

int Edit(int action, const char *ip, const char *netmask, const char *device) {
  in_addr address, mask;
  if (inet_pton(AF_INET, ip, &address) != 1) return FAIL(kErrBadAddress, "inet_pton error (%s)", ip);
  if (inet_pton(AF_INET, netmask, &mask) != 1) return FAIL(kErrBadAddress, "inet_pton error (%s)", netmask);
  const int length = std::countl_one(ntohl(mask.s_addr));
  if (length == 0 || length != std::popcount(mask.s_addr))  // the way out, or somebody else's network
    return FAIL(kErrBadAddress, "No subnet has the netmask %s", netmask);
  const std::string subnet = Format("%s/%d", TEBONetNtoa(address.s_addr & mask.s_addr), length);
  const Arguments route = {subnet, "dev", device};
  const auto run = [&route](const char *change, std::initializer_list<std::string> more) {
    Arguments command = {"/sbin/ip", "route", change};
    command.insert(command.end(), route.begin(), route.end());
    command.insert(command.end(), more);
    return Run(command) == 0;
  };
  // Behind that of another interface of the subnet, since in front of it, without a cable, this one would cut both off. It
  // is there before the old route goes: where the kernel takes no such route, the old one stays.
  const RoutesLock lock;  // who sets a gateway meanwhile needs one of the two
  const std::string metric = std::to_string(1000 + if_nametoindex(device));
  const auto standBehind = [&] { return run("replace", {"src", ip, "metric", metric}); };
  if (action != kDelete && !standBehind()) return LOG(LOG_ERR, "%s ip route add failed", device), 0;
  if (!run("del", {"src", ip})) run("del", {});
  if (action == kDelete) return 0;
  if (action == kAdd && run("add", {"src", ip}))
    run("del", {"metric", metric});
  else
    standBehind();
  return 0;
}

}  // namespace

int NetRoutetableEdit(int action, const char *ip, const char *netmask, const char *device) {
  const AsRoot root;
  if (!ip || !netmask || !IsInterfaceName(device)) return FAIL(kErrBadParameter, "bad parameter");
  return action == kAdd || action == kDelete ? Edit(action, ip, netmask, device) : FAIL(kErrBadParameter, "error type");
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

// An interface whose cable is plugged in later is reached then.
int NetRoutetableCheck() {
  const AsRoot root;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return FAILED("lock fail(%X)", TLIBCErrGet());
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetInterfaceEnum(interfaces.data(), NET_INTERFACES_MAX, 0);
  if (count < 1) return FAILED("%s", count < 0 ? "Get interface info fail." : "No interface.");
  const KeepRecord keep;
  for (int i = 0; i < count && count > 1; i++)
    if (const NET_INTERFACE_INFO &each = interfaces[i];
        each.link != 2 && *each.ip && TEBONetIsDevTypeMatch(each.name, NET_KIND_BONDS) &&
        access(InterfaceFile(each.name).c_str(), F_OK) == 0)  // without a configuration it is somebody else's
      Edit(kPutBehind, each.ip, each.netmask, each.name);
  return 0;
}
