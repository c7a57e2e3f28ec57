#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/time.h>

#include "time/time_ntp_internal.h"

static void Switch(const char *service, bool on) {
  if (!on)
    TLIBServiceStop(service, 0);
  else if (TLIBServiceIsEnabled(service))
    TLIBServiceRestart(service);
  else
    TLIBServiceStart(service, 0);
}

int TEBONtpSet(const TEBONTP *ntp) {
  if (INVALID(!ntp)) return -1;
  if (TEBONtpSetConfig(ntp) < 0) return -1;
  Switch(kNtpClient, ntp->clientEnabled == 1);
  Switch(kNtpServer, ntp->serverEnabled == 1);
  return 1;
}
