#include "common/common.h"

#include <tebosdk/printer.h>
#include <tebosdk/share.h>

int TEBOPrinterIsActive() {
  constexpr int kWhole = 8;  // keys of a section that shares them
  StringHash section;
  const int count = TEBOShareRSectionGet("printers", &section.get);
  if (count > 0 && count < kWhole)
    LOG(LOG_ERR, "Section [Printers] should contain at least %d entries.[%d]", kWhole, count);
  return count >= kWhole;
}
