#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterNetBjnpInfoGet(const char *ip, NP_INFO *info) {
  const AsRoot root;
  constexpr int kRuns = 11;  // a printer that has just woken up doesn't know its name yet
  if (INVALID(!IsIPv4(ip) || !info)) return -1;
  const std::string printer = Format("/%s:8611", ip);
  for (int run = 0; run < kRuns; run++) {
    const ToolOutput output = RunForOutput({"/usr/lib/cups/backend/bjnp"});
    if (output.status < 0) return RECORD(kErrOpen);
    std::string_view found;
    for (const std::string_view line : output.Lines()) {
      if (line.find("\"Unknown\"") != std::string_view::npos) return 1;
      if (found.empty() && line.find(printer) != std::string_view::npos) found = line;
    }
    if (found.empty()) return 1;
    if (found.find("\"Unidentified printer\"") != std::string_view::npos) continue;
    const std::string deviceId = DeviceIdIn(found);
    const bool fits = CopyText(info->deviceId, sizeof info->deviceId, deviceId);
    if (deviceId.empty() || !fits) {
      RECORD(fits ? kErrSeek : kErrBufferTooSmall);
      return FAILED_BY("Failed to set network printer BJNP info: %s", std::string(found).c_str());
    }
    if (IdentifyByDeviceId(info) < 0) return -1;
    CopyText(info->backend, sizeof info->backend, "bjnp");
    return 0;
  }
  return 1;
}
