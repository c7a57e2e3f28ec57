#pragma once

#include <net/if.h>
#include <tebosdk/net.h>

#include "base/system.h"

// Where the start-up scripts read an interface's configuration, and what its DHCP client has got.
inline std::string InterfaceFile(const char *interface) {
  return std::string("/etc/sysconfig/network-scripts/ifcfg-") + interface;
}
inline std::string LeaseFile(const char *interface) { return std::string("/etc/dhcpc/dhcpcd-") + interface + ".info"; }
// A name that the kernel may have, and that leads to no other file.
inline bool IsInterfaceName(const char *name) {
  return name && *name && strlen(name) < IFNAMSIZ && !strchr(name, '/') && strcmp(name, "..") != 0;
}

// Asks the kernel about interfaces.
class InterfaceSocket {
 public:
  InterfaceSocket();
  explicit operator bool() const { return static_cast<bool>(socket_); }
  // One of the SIOCGIF... requests; false with errno.
  bool Ask(unsigned long request, const char *interface, ifreq *answer) const;
  bool Flags(const char *interface, int *flags) const;
  // The dotted text of an address request; false when there is none.
  bool Address(unsigned long request, const char *interface, char *text, size_t size) const;
  void Describe(const char *interface, int flags, NET_INTERFACE_INFO *info) const;

 private:
  Fd socket_;
};
