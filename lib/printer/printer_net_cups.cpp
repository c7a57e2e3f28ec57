#include "common/common.h"

#include "base/deadline.h"
#include "printer/printer_internal.h"

int TEBOPrinterNetCupsAdd(const NP_CONF *conf, const char *ppd) {
  const AsRoot root;
  if (INVALID(!conf) || StartCups() < 0) return -1;
  if (!IsQueueName(conf->queue)) return FAIL(kErrBadParameter, "cannot find cups printer name, printer=%s", conf->id);
  auto model = PpdArguments(conf->id, ppd);
  if (!model) return -1;
  // Such printers describe themselves, a moment later. Without that, what they can't print vanishes.
  const bool isAsked = model->empty() && strcmp(conf->backend, "ipp") == 0;
  if (isAsked) model = {"-m", "everywhere"};
  if (SetQueue(conf->queue, NetQueueUri(*conf), *model) != 0)
    return FAIL(kErrCommand, "add cups network printer=%s, failed", conf->queue);
  if (ppd) KeepPpd(conf->id, conf->queue);
  for (Deadline end(5); isAsked && !HasPpd(conf->queue) && end.Sleep();) continue;
  LOG(LOG_INFO, "add cups network printer=%s, ok", conf->queue);
  return 0;
}

int TEBOPrinterNetCupsRm(const char *printerId) {
  char queue[128];
  if (INVALID(!printerId || !*printerId)) return -1;
  if (TEBOPrinterCupsNameGet(printerId, queue, sizeof queue) < 0)
    return FAILED_BY("cannot find cups printer name, printer=%s", printerId);
  return TEBOPrinterCupsRmByName(queue);
}
