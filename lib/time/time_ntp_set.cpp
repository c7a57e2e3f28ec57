#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/time.h>

#include "common/lines.h"
#include "time/time_ntp_internal.h"

static int Switch(const char *service, bool on) {
  if (!on) return TLIBServiceStop(service, 0);
  return TLIBServiceIsEnabled(service) ? TLIBServiceRestart(service) : TLIBServiceStart(service, 0);
}

int SwitchNtpServices(const NtpSettings &wanted) {
  const int client = Switch(kNtpClient, wanted.isClient), server = Switch(kNtpServer, wanted.isServer);
  return client < 0 || server < 0 ? FAILED_BY("Failed to switch the time services. ") : 0;
}

int TEBONtpSet(const TEBONTP *ntp) {
  const AsRoot root;
  if (INVALID(!ntp || !IsText(ntp->server) || !IsText(ntp->backupServer))) return -1;
  const NtpSettings wanted = {ntp->clientEnabled == 1, ntp->serverEnabled == 1, {}, ntp->server, ntp->backupServer};
  const NtpTurn turn;
  return turn && WriteNtpConf(wanted) == 0 && SwitchNtpServices(wanted) == 0 ? 1 : -1;
}
