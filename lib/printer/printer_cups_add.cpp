#include "common/common.h"

#include "base/change.h"
#include "printer/printer_internal.h"

namespace {

// The name that the printer has had, unless another one has got it, or a free one.
std::string NameForPrinter(const char *printerId, const std::vector<CupsQueue> &queues) {
  char stored[64] = "";
  TEBOPrinterCupsNameGet(printerId, stored, sizeof stored);
  for (const char *name : {static_cast<const char *>(stored), kFirstQueue, kSecondQueue}) {
    const CupsQueue *queue = FindQueue(queues, name);
    if (*name && (!queue || queue->PrinterId() == printerId)) return name;
  }
  return {};
}

// The queue takes jobs, but prints none before it is enabled.
int AddStopped(const std::string &name, const std::string &uri, const Arguments &model) {
  for (int left = 2;; left--) {
    const int status = SetQueue(name, uri, model);
    if (status == 0) break;
    LOG(LOG_ERR, "add cups printer=%s, retry(%d) ... %s [%d]", name.c_str(), left, uri.c_str(), status);
    if (left == 0) return RECORD(kErrCommand);
    Pause(2'000'000);
  }
  LOG(LOG_INFO, "add cups printer=%s, ok", name.c_str());
  if (TellCups({CupsTool("cupsdisable"), name}) != 0) LOG(LOG_ERR, "disalbe printer=%s failed", name.c_str());
  return 0;
}

}  // namespace

int SetQueue(const std::string &name, const std::string &uri, const Arguments &model, Place caller) {
  if (model.empty() || model[0] != "-P") {
    const auto queues = CupsQueues(caller);
    if (!queues) return -1;
    // A queue that CUPS was made to forget has left its driver, and a new one would print with that.
    const AsRoot root;
    if (!FindQueue(*queues, name)) unlink(QueuePpd(name).c_str());
  }
  Arguments command = {CupsTool("lpadmin"), "-p", name, "-E"};
  char host[64] = "";
  if (gethostname(host, sizeof host - 1) == 0 && *host) command.insert(command.end(), {"-L", host});
  command.insert(command.end(), {"-v", uri});
  command.insert(command.end(), model.begin(), model.end());
  const int status = TellCups(command, 60, caller);
  if (status == 0) TellSambaOfPrinters();
  return status;
}

int TEBOPrinterCupsAdd(const char *printerId, const char *ppd) {
  const AsRoot root;
  if (INVALID(!printerId || !*printerId) || StartCups() < 0) return -1;
  const ChangeLock names(kCupsQueues, 60);  // nobody else takes the name meanwhile
  const auto queues = names.Code() == 0 ? CupsQueues() : std::nullopt;
  const std::string name = queues ? NameForPrinter(printerId, *queues) : "";
  if (name.empty()) return FAIL(kErrCommand, "cannot find cups printer name, printer=%s", printerId);
  if (SetPrinterSettings(printerId, {{kQueueKey, name}}) < 0)
    LOG(LOG_ERR, "save printer name=%s failed, printer=%s", name.c_str(), printerId);
  const auto model = PpdArguments(printerId, ppd);
  const std::string uri = UsbQueueUri(printerId);
  if (!model || AddStopped(name, uri, *model) < 0) return -1;
  if (ppd) KeepPpd(printerId, name);
  return name == kFirstQueue ? AddStopped(kFirstQueueAlias, uri, {}) : 0;
}
