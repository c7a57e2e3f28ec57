#include "common/common.h"

#include <signal.h>

#include "base/deadline.h"
#include "common/tmp_files.h"
#include "printer/printer_internal.h"

void TEBOStartupPapd(const char *printerId) {
  const AsRoot root;
  constexpr char kStarting[] = "/var/tmp/startapple";  // while AppleTalk starts
  constexpr char kLater[] = "/tmp/start_papd";         // has AppleTalk's start begin with this
  if (TEBOPrinterSupportPostScript(printerId) == 0) return;
  const pid_t daemon = TLIBCReadPidFile("/var/run/atalkd.pid");
  if (daemon <= 0 || (kill(daemon, 0) != 0 && errno == ESRCH)) {
    if (!MakeOwnFile(kLater)) LOG(LOG_ERR, "Failed to create %s, errno=%m", kLater);
    return;
  }
  for (Deadline end(300); IsOwnFile(kStarting) && end.Sleep();) continue;  // a start that was killed has left it
  if (Run({"/usr/tebo/sbin/papd", "-f", "/usr/tebo/etc/papd.conf", "-p", "/usr/tebo/etc/printcap"}) < 0)
    LOG(LOG_ERR, "Failed to papd");
}
