#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

int TLIBDiskSecureEraseTimeGet(const char *path) {
  if (INVALID(!path)) return -1;
  unsigned char identity[512];
  if (SmartIdentifyRead(path, identity) < 0) return -1;
  const int units = identity[2 * 89] | identity[2 * 89 + 1] << 8;  // of two minutes
  return units <= 255 ? units * 2 : 0;
}
