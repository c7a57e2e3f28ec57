#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/smart.h>

int TEBODiskIsSSD(const char *path) {
  if (INVALID(!path)) return -1;
  uint8_t identity[512];
  if (SmartIdentifyRead(path, identity) < 0) return -1;
  constexpr int kRotationRate = 217 * 2, kDoesNotRotate = 1;
  return (identity[kRotationRate] | identity[kRotationRate + 1] << 8) == kDoesNotRotate;
}
