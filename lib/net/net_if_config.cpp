// What the configuration of an interface says.
#include "common/common.h"

#include "net/net_internal.h"

namespace {

std::optional<std::string> Configured(const char *interface, const char *key) {
  if (INVALID(!IsInterfaceName(interface))) return std::nullopt;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return FAILED("TLIBCFileLock() failed.(%X)", TLIBCErrGet()), std::nullopt;
  return KeyValue(InterfaceFile(interface).c_str(), key);
}

}  // namespace

// A query changes nothing: a file without the key is that of a static interface, and so is one that can't be read now.
int BlTEBOLnxIsDHCP(const char *interface) {
  const AsRoot root;
  return Configured(interface, "BOOTPROTO") == "dhcp";
}

int TEBONetIfIsStaticIP(const char *interface) {
  const AsRoot root;
  return Configured(interface, "BOOTPROTO") == "static";
}

int TEBONetIfIsBondingPassive(const char *interface) {
  const AsRoot root;
  return Configured(interface, "SLAVE") == "yes";
}

int TEBONetIFGetIPConfig(const char *interface, NET_CARD_INFO *card) {
  const AsRoot root;
  if (INVALID(!interface) || INVALID(!card) || INVALID(!IsInterfaceName(interface))) return -1;
  const FileLock lock(LOCK_NETWORK | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  card->isStatic = !BlTEBOLnxIsDHCP(interface);
  const std::string path = card->isStatic ? InterfaceFile(interface) : LeaseFile(interface);
  if (!card->isStatic && access(path.c_str(), F_OK) != 0) return LOG(LOG_ERR, "%s is not exist", path.c_str()), 0;
  const std::string_view name = interface;
  const auto ip = KeyValue(path.c_str(), "IPADDR"), netmask = KeyValue(path.c_str(), "NETMASK");
  // Only the kernel knows the addresses of bridges, and of what others have made, such as containers. An interface that has
  // given its own to a virtual network has none.
  if (name.starts_with("lbr") || name.starts_with("gbr") || !ip || !netmask) {
    TEBOILnxGetIP(interface, card->ip, sizeof card->ip);
    TEBOILnxGetMask(interface, card->netmask, sizeof card->netmask);
    return 0;
  }
  const bool fits = CopyText(card->ip, sizeof card->ip, *ip) && CopyText(card->netmask, sizeof card->netmask, *netmask);
  return fits ? 0 : RECORD(kErrBadAddress);
}

int TLIBNetGetLocalLanConfig(PTLIBSZLIST *names) {
  const AsRoot root;
  if (names && *names) TLIBCSzListRemoveAll(*names);
  const auto value = KeyValue(kDefaults, "local_lan");
  if (!value) return -1;
  const std::vector<std::string_view> all = Split(std::string_view(*value));
  if (all.size() >= NET_INTERFACES_MAX) return FAIL(kErrFailure, "local lan exceed NUM_MAXIFACES");
  for (const std::string_view name : all)
    if (names && *names && TLIBCSzListPush(names, std::string(name).c_str()) < 0) return -1;
  return static_cast<int>(all.size());
}
