#include "common/common.h"

#include <tebosdk/time.h>

int TEBONtpdStatusGet(TEBONTPDSTATUS *status) {
  const AsRoot root;
  if (INVALID(!status)) return -1;
  const ToolOutput output = RunForOutput({"/usr/sbin/ntpq", "-c", "rv", "0"});
  if (output.status != 0) return RECORD(kErrCommand);
  const std::string line = output.text.substr(0, output.text.find('\n'));
  unsigned short word;  // "associd=0 status=0615 leap_none, sync_ntp, ..."
  if (sscanf(line.c_str(), "%*s %*[^=]=%hx", &word) != 1)
    return FAIL(kErrCommand, "Fail to parse ntpq output: [%s]", line.c_str());
  const auto bits = [word](int from, int mask) { return static_cast<uint16_t>(word >> from & mask); };
  *status = {bits(14, 3), bits(8, 63), bits(4, 15), bits(0, 15)};
  return 0;
}

int TEBOIsNtpdStatusSync(int leap) {
  if (leap >= 0 && leap <= 2) return 1;
  return leap == 3 ? 0 : -1;
}
