#include "common/common.h"

#include <tebosdk/time.h>

#include "base/deadline.h"
#include "time/time_ntp_internal.h"

int IsTimeUp(long seconds, long fraction, long thanSeconds, long thanFraction) {
  return seconds != thanSeconds ? seconds > thanSeconds : fraction > thanFraction;
}

// 1; 0 when nothing is to be synchronised; -1. Others may set something else at any moment, which stays.
static int ApplyAgain() {
  const NtpTurn turn;
  if (!turn) return -1;
  std::optional<NtpSettings> ntp;
  {
    const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
    if (!lock) return RECORD(kErrLock);
    ntp = ReadNtpSettings();
    if (!ntp) return -1;
    if (!ntp->isClient) return 0;
    if (WriteNtpConf(*ntp) < 0) return -1;
  }
  return SwitchNtpServices(*ntp) < 0 ? -1 : 1;
}

int TEBONtpdTriggerSync(int seconds) {
  const AsRoot root;
  if (const int begun = ApplyAgain(); begun < 1) return begun;
  const Deadline end = seconds < 0 ? Deadline::Never() : Deadline(seconds);
  do {
    TEBONTPDSTATUS status;
    if (TEBONtpdStatusGet(&status) < 0) return -1;
    const int isSynchronised = TEBOIsNtpdStatusSync(status.leap);
    if (isSynchronised < 0) return FAIL(kErrQuery, "Fail to check ntpd sync status");
    if (isSynchronised) return 0;
    Pause(100'000);
  } while (!end.IsOver());
  return seconds > 0;
}
