#include "common/common.h"

#include "printer/printer_internal.h"

int TEBOPrinterCupsNameGet(const char *printerId, char *queue, int size) {
  if (!printerId || !queue || size < 1) return RECORD(kErrBadParameter);
  const AsRoot root;
  if (TLIBCFileGetSectionValue(kPrinterConf, printerId, kQueueKey, queue, size) < 0 || !*queue)
    return FAILED("get cups printer name failed, printer=%s", printerId);
  return 0;
}

int TEBOPrinterCupsNameCheck(const char *printerId, const char *queue) {
  const AsRoot root;
  if (INVALID(!printerId || !*printerId || !queue || !*queue)) return -1;
  const auto queues = CupsQueues();
  if (!queues) return -1;
  const CupsQueue *found = FindQueue(*queues, queue);
  return !found ? 0 : found->PrinterId() == printerId ? 1 : 2;
}

int TEBOPrinterCupsNameToPrinterId(const char *queue, char *printerId, int size) {
  const AsRoot root;
  if (INVALID(!queue || !*queue || !printerId || size < 1)) return -1;
  const auto queues = CupsQueues();
  if (!queues) return -1;
  const CupsQueue *found = FindQueue(*queues, queue);
  if (!found) return 0;
  const std::string id = found->PrinterId();
  if (id.empty()) return RECORD(kErrSeek), 0;
  CopyText(printerId, static_cast<size_t>(size), id);
  return 1;
}
