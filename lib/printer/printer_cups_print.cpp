#include "common/common.h"

#include "common/run_with_input.h"
#include "common/time_limit.h"
#include "common/utf8.h"
#include "printer/printer_internal.h"

namespace {

std::string QueueOf(const char *printerId, Place caller = Here()) {
  char queue[128];
  if (TEBOPrinterCupsNameGet(printerId, queue, sizeof queue) == 0) return queue;
  LogLine(LOG_ERR, caller.file, caller.line, "cannot get cups printer name, printer=%s", printerId);
  return {};
}

constexpr int kFileSeconds = 600;   // a file may be large
constexpr size_t kShownTitle = 31;  // lpq cuts the rest off, also within a letter

// CUPS drops a title that it doesn't take as it is.
std::string JobTitle(const char *title) {
  constexpr size_t kLongest = 255;
  return std::string(CutUtf8(ValidUtf8(InOneLine(title)), kLongest));
}

}  // namespace

int TEBOPrinterCupsPrintFile(const char *printerId, const char *file, const char *title, int remove) {
  if (!printerId || !*printerId || !file || !*file) return RECORD(kErrBadParameter);
  const std::string queue = QueueOf(printerId);
  if (queue.empty()) return -1;
  Arguments command = {CupsTool("lpr"), "-P", queue};
  if (remove == 1) command.emplace_back("-r");
  if (title && *title) command.insert(command.end(), {"-T", JobTitle(title)});
  command.push_back(*file == '-' ? Format("./%s", file) : file);
  const int status = TellCups(command, kFileSeconds);
  if (status < 0) return FAILED("run cmd failed, cmd=%s", CommandLine(command).c_str());
  return status == 0 ? 0 : FAIL(kErrCommand, "run cmd failed, status=%d", status);
}

int TEBOPrinterCupsPrintTestPage(const char *printerId) {
  const AsRoot root;
  constexpr char kPages[] = "/usr/share/cups/data/";
  if (!printerId || !*printerId) return RECORD(kErrBadParameter);
  const std::string queue = QueueOf(printerId);
  if (queue.empty()) return -1;
  // Without a PPD the template would be printed as it is.
  std::string page = Format("%stestprint", kPages);
  int result = 0;
  if (HasPpd(queue)) {
    result = TEBOPrinterCupsPrintFile(printerId, page.c_str(), nullptr, 0);
  } else {
    char deviceId[4096], commands[4096] = "";
    if (TEBOPrinterConfStringIdGet(printerId, deviceId, sizeof deviceId) == 0 && *deviceId)
      TEBOPrinterConfStringIdGetCmd(deviceId, commands, sizeof commands);
    page = Format("%sdefault-testpage.pdf", kPages);
    if (strstr(commands, "PDF") && access(page.c_str(), R_OK) == 0)
      result = TEBOPrinterCupsPrintFile(printerId, page.c_str(), nullptr, 0);
    else
      result = RunWithInput(WithinSeconds(kFileSeconds, {CupsTool("lpr"), "-P", queue, "-T", "Test page"}),
                            Format("Test page\r\n\r\nPrinter: %s\r\nQueue: %s\r\n\f", printerId, queue.c_str()))
                   .status;
  }
  return result == 0 ? 0 : FAIL(kErrCommand, "cannot print test page, printer id=%s", printerId);
}

int TEBOPrinterCupsJobWaitComplete(const char *printerId, const char *job) {
  const AsRoot root;
  if (!printerId || !*printerId || !job || !*job) return RECORD(kErrBadParameter);
  const std::string queue = QueueOf(printerId), title(CutUtf8(JobTitle(job), kShownTitle));
  if (queue.empty()) return -1;
  const Arguments command = {CupsTool("lpq"), "-P", queue};
  for (bool isListed = true; isListed;) {
    Pause(1'000'000);
    const ToolOutput output = AskCups(command);
    if (output.status != 0) return FAIL(kErrOpen, "open pipe failed, cmd=%s", CommandLine(command).c_str());
    const size_t jobs = output.text.find("Rank");  // before it, the queue's state
    isListed = jobs != std::string::npos && output.text.find(title, output.text.find('\n', jobs)) != std::string::npos;
  }
  return 0;
}
