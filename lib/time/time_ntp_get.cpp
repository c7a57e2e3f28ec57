#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/time.h>

#include "time/time_ntp_internal.h"

int TEBONtpGet(TEBONTP *ntp) {
  if (INVALID(!ntp)) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  *ntp = {};
  ntp->clientEnabled = TLIBServiceIsEnabled(kNtpClient);
  ntp->serverEnabled = TLIBServiceIsEnabled(kNtpServer);
  CopyText(ntp->period, sizeof ntp->period, KeyValue(kSettings, "ntpdate_period").value_or(""));
  CopyText(ntp->server, sizeof ntp->server, KeyValue(kSettings, "ntpdate_server").value_or(""));
  CopyText(ntp->backupServer, sizeof ntp->backupServer, KeyValue(kSettings, "ntpdate_server_backup").value_or(""));
  return 1;
}
