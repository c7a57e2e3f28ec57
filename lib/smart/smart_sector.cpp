#include "common/common.h"

#include <tebosdk/smart.h>

int TEBOSmartChecksum(const void *sector) {
  const auto *bytes = static_cast<const uint8_t *>(sector);
  uint8_t sum = 0;
  for (int i = 0; i < 512; i++) sum = static_cast<uint8_t>(sum + bytes[i]);
  return sum;
}

void TEBOSmartEndianSwap2(void *word) {
  auto *bytes = static_cast<uint8_t *>(word);
  std::swap(bytes[0], bytes[1]);
}
