/*
 * Compares the given names with those of the interfaces the system reports, bonds included by the
 * kind asked for, and returns what TLIBCSzListAnd makes of the two lists.
 */
#include "common/common.h"

#include <tebosdk/net.h>

#include "wins/wins_internal.h"

int TEBOWinCheckValidNIC(PTLIBSZLIST names) {
  if (INVALID(!names)) return -1;
  std::vector<NET_INTERFACE_INFO> interfaces(NET_INTERFACES_MAX);
  const int count = TLIBNetGetInterfaceInfo(interfaces.data(), NET_INTERFACES_MAX, NET_KIND_BONDS);
  if (count < 0) return FAILED_BY("Failed to list the interfaces");
  StringList existing;
  if (!existing) return RECORD(kErrNoMemory);
  for (int i = 0; i < count; i++)
    if (!existing.Push(interfaces[static_cast<size_t>(i)].name)) return RECORD(kErrNoMemory);
  return TLIBCSzListAnd(names, existing.get, 0);
}
