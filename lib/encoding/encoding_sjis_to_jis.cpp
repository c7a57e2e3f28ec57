#include "common/common.h"

#include <tebosdk/encoding.h>

int ErrConvertSJIStoJIS(unsigned char *first, unsigned char *second) {
  if (INVALID(!first || !second)) return -1;
  const int row = *first, cell = *second;
  const bool isLow = row >= 0x81 && row <= 0x9F, isHigh = row >= 0xE0 && row <= 0xEF;
  if ((!isLow && !isHigh) || cell < 0x40 || cell == 0x7F || cell > 0xFC) return 0;
  const bool isSecondRow = cell >= 0x9F;
  *first = static_cast<unsigned char>(2 * (row - (isLow ? 0x81 : 0xC1)) + 0x21 + isSecondRow);
  *second = static_cast<unsigned char>(isSecondRow ? cell - 0x7E : cell - 0x1F - (cell >= 0x80));
  return 0;
}
