#include "common/common.h"

#include <tebosdk/system.h>

int TLIBSystemFirstVenderMacAddrGet(uint8_t mac[6]) {
  const AsRoot root;
  if (INVALID(!mac)) return -1;
  const auto text = ReadFile("/proc/sys/kernel/tebo_mac_address1");
  if (!text) return RECORD(kErrOpen);
  if (sscanf(text->c_str(), "%2hhx%2hhx%2hhx%2hhx%2hhx%2hhx", &mac[0], &mac[1], &mac[2], &mac[3], &mac[4], &mac[5]) !=
      6)
    return RECORD(kErrMalformed);
  return 0;
}
