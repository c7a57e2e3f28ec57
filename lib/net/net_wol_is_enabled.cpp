#include "common/common.h"

#include <tebosdk/net.h>

int TEBONetWOLIsEnabled(const char *interface) {
  if (INVALID(!interface)) return 0;
  if (!TLIBCSupportGet("support_wol")) return 0;
  const auto letters = KeyValue(kSettings, Format("%s_wol_options", interface).c_str());
  return letters && *letters != "d";
}
