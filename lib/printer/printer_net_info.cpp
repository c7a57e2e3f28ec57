#include "common/common.h"

#include <arpa/inet.h>

#include "common/run_with_input.h"
#include "common/time_limit.h"
#include "common/tool_at.h"
#include "printer/printer_internal.h"

namespace {

// What a printer tells by SNMP, line by line. The tool takes other addresses for ways to files and programs.
ToolOutput AskBySnmp(const char *ip, Place caller = Here()) {
  constexpr size_t kMost = 16 << 20;
  constexpr int kSeconds = 120;  // some have thousands of values, and are slow
  const char *tool = ToolAt("/usr/tebo/sbin/snmpwalk", "/usr/bin/snmpwalk");
  const Arguments command = {tool, "-v", "1", "-c", "public", "-Oa", ip, ".1.3.6.1.4.1"};
  ToolOutput output = RunForBeginning(kMost, WithinSeconds(kSeconds, command), caller);
  if (output.status < 0) TLIBCErrSetEx(kErrOpen, caller.file, caller.line);
  return output;
}

}  // namespace

bool IsIPv4(const char *text) {
  in_addr address;
  return text && inet_pton(AF_INET, text, &address) == 1;
}

std::string TakeToQuote(std::string_view *text) {
  std::string taken;
  while (!text->empty() && text->front() != '"') {
    const bool isEscaped = text->front() == '\\' && text->size() > 1;
    const auto code = isEscaped && text->size() > 3 ? ParseNumber(text->substr(1, 3)) : std::nullopt;
    taken += code ? static_cast<char>(*code) : (*text)[isEscaped];
    text->remove_prefix(code ? 4 : isEscaped ? 2 : 1);
  }
  text->remove_prefix(std::min<size_t>(1, text->size()));
  return InOneLine(taken);
}

std::string DeviceIdIn(std::string_view line) {
  line.remove_prefix(std::min(line.find("MFG:"), line.size()));
  return TakeToQuote(&line);
}

int IdentifyByDeviceId(NP_INFO *info, Place caller) {
  const char *missing = TEBOPrinterConfStringIdGetVendor(info->deviceId, info->brand, sizeof info->brand) < 0 ? "brand"
                        : TEBOPrinterConfStringIdGetModel(info->deviceId, info->model, sizeof info->model) < 0
                            ? "model"
                            : nullptr;
  if (!missing) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to get network printer %s from string ID.", missing);
  return -1;
}

int TEBOPrinterNetGetStringId(const char *ip, char *deviceId, int size) {
  const AsRoot root;
  if (INVALID(!IsIPv4(ip) || !deviceId || size < 1)) return -1;
  const ToolOutput output = AskBySnmp(ip);
  if (output.status < 0) return -1;
  std::string longest;
  for (const std::string_view line : output.Lines()) {
    const std::string id = DeviceIdIn(line);
    if (line.find("MDL:") != std::string_view::npos && id.size() >= longest.size()) longest = id;
  }
  if (longest.empty()) return 1;
  return CopyText(deviceId, static_cast<size_t>(size), longest) ? 0 : RECORD(kErrBufferTooSmall);
}

int TEBOPrinterNetGetStringBackend(const char *ip, char *backend, int backendSize, char *remoteQueue, int queueSize) {
  const AsRoot root;
  if (INVALID(!IsIPv4(ip) || !backend || backendSize < 1 || !remoteQueue || queueSize < 1)) return -1;
  const ToolOutput output = AskBySnmp(ip);
  if (output.status < 0) return -1;
  std::string last;
  for (std::string_view line : output.Lines()) {
    const size_t quote = line.find('"');
    if (quote == std::string_view::npos || line.find("://") == std::string_view::npos) continue;
    line.remove_prefix(quote + 1);
    last = TakeToQuote(&line);
    const size_t colon = last.find("://");
    if (colon == std::string::npos) continue;
    std::string scheme = last.substr(0, colon);
    TLIBCStrCaseLower(scheme.data());
    if (scheme == "lpr") scheme = "lpd";
    if (scheme != "lpd" && scheme != "ipp" && scheme != "socket" && scheme != "bjnp") continue;
    const size_t slash = last.find('/', colon + 3);
    CopyText(backend, static_cast<size_t>(backendSize), scheme);
    CopyText(remoteQueue, static_cast<size_t>(queueSize), slash == std::string::npos ? "" : last.substr(slash + 1));
    return 0;
  }
  LOG(LOG_ERR, "Failed to parse SnmpInfo: [%s]", last.c_str());
  return 1;
}

int TEBOPrinterNetInfoGetByIP(const char *ip, NP_INFO *info) {
  if (INVALID(!ip || !info)) return -1;
  *info = {};
  const int backend = TEBOPrinterNetGetStringBackend(ip, info->backend, sizeof info->backend, info->remoteQueue,
                                                     sizeof info->remoteQueue);
  if (backend < 0) return FAILED_BY("Failed to get network printer string Backend.");
  const int deviceId = TEBOPrinterNetGetStringId(ip, info->deviceId, sizeof info->deviceId);
  if (deviceId < 0) return FAILED_BY("Failed to get network printer string ID.");
  if (deviceId == 0 && IdentifyByDeviceId(info) < 0) return -1;
  return backend == 0 && deviceId == 0 ? 0 : 1;
}
