#include "common/common.h"

#include "printer/printer_internal.h"

namespace {

// lpadmin fails for a queue that isn't there, too.
int RemoveQueue(const char *queue) {
  const std::string tool = CupsTool("lpadmin");
  if (TellCups({tool, "-x", queue}) == 0) {
    TellSambaOfPrinters();
    return 0;
  }
  const auto queues = CupsQueues();
  if (queues && !FindQueue(*queues, queue)) return 0;
  return FAIL(kErrCommand, "Execute error, cmd=%s -x %s", tool.c_str(), queue);
}

}  // namespace

int TEBOPrinterCupsRmByName(const char *queue) {
  const AsRoot root;
  if (INVALID(!queue || !*queue) || RemoveQueue(queue) < 0) return -1;
  return strcmp(queue, kFirstQueue) == 0 ? RemoveQueue(kFirstQueueAlias) : 0;
}

int TEBOPrinterCupsRm(const char *printerId) {
  char queue[128];
  if (!printerId) return RECORD(kErrBadParameter);
  if (TEBOPrinterCupsNameGet(printerId, queue, sizeof queue) < 0 || TEBOPrinterCupsNameCheck(printerId, queue) != 1)
    return FAILED("cannot find cups printer name, printer=%s", printerId);
  return TEBOPrinterCupsRmByName(queue);
}
