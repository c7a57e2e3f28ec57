#include "common/common.h"

#include "net/net_internal.h"

static std::string Device(const char *interface, const char *file) {
  return Format("/sys/class/net/%s/%s", interface, file);
}

int TLIBNetBridgeIfIsSlave(const char *interface) {
  const AsRoot root;
  return IsInterfaceName(interface) && access(Device(interface, "brport").c_str(), R_OK) == 0;
}

int TLIBNetBridgeIfIsMaster(const char *interface) {
  const AsRoot root;
  return IsInterfaceName(interface) && access(Device(interface, "bridge/").c_str(), R_OK) == 0;
}

int TLIBNetBridgeSlaveEnum(const char *bridge, PTLIBSZLIST names) {
  const AsRoot root;
  if (!bridge || !names) return FAIL(kErrBadParameter, "Bad Parameter.");
  if (!TLIBNetBridgeIfIsMaster(bridge)) return FAILED("[%s] is not bridge master.", bridge);
  return TLIBCFileEnumDir(Device(bridge, "brif/").c_str(), nullptr, 64, &names);
}

int TEBONetIsIFUp(const char *interface) {
  const AsRoot root;
  if (!IsInterfaceName(interface)) return 0;
  const auto flags = ParseNumber<unsigned>(ReadFirstLine(Device(interface, "flags")).value_or(""), 16);
  return flags && *flags & IFF_UP;
}
