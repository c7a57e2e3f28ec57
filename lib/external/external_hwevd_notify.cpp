#include "common/common.h"

#include <signal.h>
#include <tebosdk/external.h>

int TLIBHwevdNotify(int number) {
  const AsRoot root;
  // The daemon takes these as signals, all others through its connector.
  if (number == SIGTERM || number == SIGCONT || number == SIGTSTP) {
    const int pid = TLIBCReadPidFile("/var/run/hwevd.pid");
    return pid < 1 || kill(pid, number) == 0 ? 0 : -1;
  }
  return Run({"/usr/tebo/bin/tebo_hwevd_connector", "-signal", std::to_string(number)}) == 0 ? 0 : -1;
}

int TLIBChangeHwevdLight(int number) { return TLIBHwevdNotify(number); }
