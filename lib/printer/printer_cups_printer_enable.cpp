#include "common/common.h"

#include <strings.h>

#include "printer/printer_internal.h"

int TEBOPrinterCupsPrinterEnable(const char *queue, int enable) {
  const AsRoot root;
  if (!IsQueueName(queue)) return RECORD(kErrBadParameter);
  const std::string tool = CupsTool(enable ? "cupsenable" : "cupsdisable");
  if (TellCups({tool, queue}) != 0) return FAIL(kErrCommand, "run cmd failed, cmd=%s %s", tool.c_str(), queue);
  if (strcasecmp(queue, kFirstQueue) == 0) TellCups({tool, kFirstQueueAlias});
  return 0;
}
