#include "common/common.h"

#include "base/change.h"
#include "common/lines.h"
#include "common/tree.h"
#include "printer/printer_internal.h"

namespace {

constexpr char kOldQueues[] = "/etc/cups/printers.conf.O";  // which CUPS reads when the other is missing

std::string WithoutUsbQueues(std::string_view text) {
  std::string kept;
  bool skip = false;
  ForEachLine(text, [&](std::string_view line) {
    for (const std::string_view kind : {"<Printer ", "<DefaultPrinter "})
      if (line.starts_with(kind)) {
        const std::string_view name = line.substr(kind.size(), line.find('>') - kind.size());
        skip = name == kFirstQueueAlias || name == kFirstQueue || name == kSecondQueue;
      }
    if (!skip) kept += line;
    if (line.starts_with("</")) skip = false;
  });
  return kept;
}

bool IsCupsStopped(Place caller = Here()) {
  if (!TLIBCIsProcAlive("/cupsd")) return true;
  FAIL_AT(caller, kErrServerAlive, "skip remove printer, cupsd alive");
  return false;
}

}  // namespace

int TEBOPrinterCleanSpool() {
  const AsRoot root;
  constexpr char kSpool[] = "/var/services/printer";
  if (TellCups({CupsTool("cancel"), "-a"}) != 0) LOG(LOG_ERR, "lprm all failed. (strerror=%m)");
  const Fd spool = Open(kSpool, O_RDONLY | O_DIRECTORY);
  if (!spool && errno == ENOENT) return 0;
  const auto files = spool ? ListFolder(spool.Get()) : std::nullopt;
  if (!files) return FAIL(kErrOpen, "remove %s failed. (strerror=%m)", kSpool);
  for (const FolderEntry &file : *files)
    if (file.name.find('.', 1) != std::string::npos && file.name[0] != '.' && RemoveTree(spool.Get(), file.name) < 0)
      return FAILED("remove %s failed. (strerror=%m)", kSpool);
  return 0;
}

int TEBOPrinterCupsRmAll() {
  const AsRoot root;
  if (!IsCupsStopped()) return -1;
  for (const char *file : {kOldQueues, kCupsQueues})
    if (unlink(file) != 0 && errno != ENOENT) return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", file);
  return 0;
}

int TEBOPrinterCupsUsbConfRmAll() {
  const AsRoot root;
  if (!IsCupsStopped()) return -1;
  for (const char *file : {kOldQueues, kCupsQueues}) {
    if (access(file, F_OK) != 0 && errno == ENOENT) continue;
    const auto change = [](std::string &text) {
      text = WithoutUsbQueues(text);
      return true;
    };
    if (const int code = ChangeFile(file, change)) return FAIL(code, "Failed to change %s, errno=%m", file);
  }
  return 0;
}
