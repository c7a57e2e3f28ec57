#include "common/common.h"

#include "printer/printer_internal.h"

namespace {

constexpr char kCupsFolder[] = "/etc/cups", kPpdFolder[] = "/etc/cups/ppd";

// A serial number may hold a slash.
std::string KeptPpd(std::string printerId) {
  std::replace(printerId.begin(), printerId.end(), '/', '_');
  return Format("%s/%s.ppd", kPpdFolder, printerId.c_str());
}

int PrinterPpdBackup(const char *ppd, const char *printerId) {
  const auto text = ReadFile(ppd);
  if (!text) return RECORD(kErrCommand);
  const AsRoot root;
  for (const char *folder : {kCupsFolder, kPpdFolder}) mkdir(folder, 0755);
  return ReplaceFile(KeptPpd(printerId), *text) == 0 ? 0 : RECORD(kErrCommand);
}

}  // namespace

std::optional<Arguments> PpdArguments(const char *printerId, const char *given, Place caller) {
  if (!given) {
    const std::string kept = KeptPpd(printerId);
    return access(kept.c_str(), F_OK) == 0 ? Arguments{"-P", kept} : Arguments();
  }
  if (access(given, F_OK) != 0) {
    LogLine(LOG_ERR, caller.file, caller.line, "add cups printer, ppd file does not exist,path=%s", given);
    return std::nullopt;
  }
  return Arguments{"-P", given};
}

void KeepPpd(const char *printerId, const std::string &queue, Place caller) {
  const std::string ppd = QueuePpd(queue);
  if (PrinterPpdBackup(ppd.c_str(), printerId) < 0)
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to backup ppd file: %s", ppd.c_str());
}

std::string QueuePpd(const std::string &queue) { return Format("%s/%s.ppd", kPpdFolder, queue.c_str()); }

char *TEBOCupsGetPPD(const char *printerId) {
  const AsRoot root;
  if (!printerId) return RECORD(kErrBadParameter);
  const auto text = ReadFile(KeptPpd(printerId));
  if (!text) return RECORD(kErrOpen);
  return text->empty() ? nullptr : strdup(text->c_str());
}
