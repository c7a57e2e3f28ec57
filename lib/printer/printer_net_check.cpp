#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterNetPingStatus(const char *ip, char *status, int size) {
  const AsRoot root;
  if (INVALID(!IsIPv4(ip) || !status || size < 1)) return -1;
  const ToolOutput output = RunForOutput({"/bin/ping", "-w", "1", ip});
  if (output.status < 0) return RECORD(kErrOpen);
  // "... 1 received, +2 errors, 50% packet loss": without a route there is no such line.
  const std::string_view text = output.text;
  const size_t percent = text.rfind("% packet loss"), number = text.find_last_of(" ,", percent) + 1;
  const bool isOnline = percent != std::string_view::npos && text.substr(number, percent - number) != "100";
  CopyText(status, static_cast<size_t>(size), isOnline ? "Online" : "Offline");
  return 0;
}

int TEBOPrinterNetIPCheck(const char *ip) {
  const AsRoot root;
  if (INVALID(!ip || !*ip)) return -1;
  const int printers = PrinterEnumCount();
  if (printers < 0) return FAILED_BY("Failed to Enum Printers.");
  if (printers == 0) return 1;
  const auto queues = CupsQueues();
  if (!queues) return 0;
  for (const CupsQueue &queue : *queues)
    if (queue.Host() == ip) return -1;
  return 1;
}

int TEBOPrinterNetCupsNameAndIPCheck(const char *ip, const char *queue) {
  const AsRoot root;
  if (INVALID(!ip || !*ip || !queue || !*queue)) return -1;
  const int printers = PrinterEnumCount();
  if (printers < 0) return FAILED_BY("Failed to Enum Printers.");
  if (printers == 0) return 0;
  const auto queues = CupsQueues();
  if (!queues) return FAILED("Failed to get cups printer info due to lpstat timeout.");
  const CupsQueue *found = FindQueue(*queues, queue);
  return !found ? 0 : found->Host() == ip ? 1 : 2;
}
