#include "common/common.h"

#include "base/deadline.h"
#include "common/outlive_caller.h"
#include "common/turn.h"
#include "printer/printer_internal.h"

namespace {

// Whether it takes a connection. One that has slept may need a while for its first answer.
bool IsSwitchedOn(const char *address) {
  const ToolOutput connect = RunForOutput({"/usr/bin/curl", "-q", "-s", "-o", "/dev/null", "--noproxy", "*", "-m", "5",
                                           "-w", "%{time_connect}", Format("http://%s:631/", address)});
  return connect.text.find_first_of("123456789") != std::string::npos;  // "0.000000" seconds: never
}

// Such printers describe themselves, some time after their queue is there, and what they can't print vanishes until then, or for
// good. So another queue gets the description, and the printer's own one changes only with it.
int AddDescribed(const NP_CONF &conf, Place caller = Here()) {
  // CUPS asks for a minute. Without the queue it would end when a printer that has slept answers at last.
  constexpr int kCupsAsks = 70;
  const std::string uri = NetQueueUri(conf);
  const Turn turn(Format("/run/%s-driver", conf.queue), 120, caller);
  if (!turn) return -1;
  if (!IsSwitchedOn(conf.address)) return FAIL_AT(caller, kErrHostDown, "%s doesn't answer", conf.address);
  const std::string trial = kAskingQueue + std::to_string(getpid()), note = "/run/" + trial;
  if (const int code = ReplaceFile(note, "")) return FAIL_AT(caller, code, "Failed to make %s, errno=%m", note.c_str());
  int status = SetQueue(trial, uri, {"-m", "everywhere"}, caller);
  for (Deadline end(kCupsAsks); status == 0 && !HasPpd(trial) && end.Sleep();) continue;
  if (status == 0) status = HasPpd(trial) ? SetQueue(conf.queue, uri, {"-P", QueuePpd(trial)}, caller) : -1;
  TEBOPrinterCupsRmByName(trial.c_str());
  unlink(note.c_str());
  return status;
}

}  // namespace

int TEBOPrinterNetCupsAdd(const NP_CONF *conf, const char *ppd) {
  const AsRoot root;
  if (INVALID(!conf) || StartCups() < 0) return -1;
  if (!IsQueueName(conf->queue)) return FAIL(kErrBadParameter, "cannot find cups printer name, printer=%s", conf->id);
  const auto model = PpdArguments(conf->id, ppd);
  if (!model) return -1;
  const bool isDescribed = model->empty() && strcmp(conf->backend, "ipp") == 0;
  // The other queue goes also when the caller is killed.
  const int status = isDescribed ? OutliveCaller([conf] { return AddDescribed(*conf); }).value_or(-1)
                                 : SetQueue(conf->queue, NetQueueUri(*conf), *model);
  if (status != 0) return FAIL(kErrCommand, "add cups network printer=%s, failed", conf->queue);
  if (ppd) KeepPpd(conf->id, conf->queue);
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
