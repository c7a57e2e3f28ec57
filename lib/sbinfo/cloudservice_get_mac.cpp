#include "common/common.h"

#include <tebosdk/sbinfo.h>
#include <tebosdk/system.h>

int TLIBCloudServiceGetMac(char *mac, size_t size) {
  if (INVALID(!mac || size == 0)) return -1;
  uint8_t bytes[6];
  if (TLIBSystemFirstVenderMacAddrGet(bytes) < 0) return FAILED("cannot get the mac address from vender");
  CopyText(mac, size,
           Format("%02x:%02x:%02x:%02x:%02x:%02x", bytes[0], bytes[1], bytes[2], bytes[3], bytes[4], bytes[5]));
  return 0;
}
