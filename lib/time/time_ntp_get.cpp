#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/time.h>

#include "time/time_ntp_internal.h"

std::optional<NtpSettings> ReadNtpSettings() {
  const bool isClient = TLIBServiceIsEnabled(kNtpClient) == 1, isServer = TLIBServiceIsEnabled(kNtpServer) == 1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  const auto text = [](const char *key) { return KeyValue(kSettings, key).value_or(""); };
  return NtpSettings{isClient, isServer, text("ntpdate_period"), text("ntpdate_server"), text("ntpdate_server_backup")};
}

int TEBONtpGet(TEBONTP *ntp) {
  const AsRoot root;
  if (INVALID(!ntp)) return -1;
  const auto settings = ReadNtpSettings();
  if (!settings) return -1;
  *ntp = {settings->isClient, {}, {}, {}, settings->isServer};
  // A name cut short would be stored so when the record is set again.
  const bool fits = CopyText(ntp->period, sizeof ntp->period, settings->period) &&
                    CopyText(ntp->server, sizeof ntp->server, settings->server) &&
                    CopyText(ntp->backupServer, sizeof ntp->backupServer, settings->backupServer);
  return fits ? 1
              : FAIL(kErrTooSmall, "A time server's name is too long: [%s] [%s]", settings->server.c_str(),
                     settings->backupServer.c_str());
}
