#include "common/common.h"

#include <tebosdk/system.h>
#include "common/kernel/bios.h"

int TEBOSysStatusCommit(uint32_t *word) {
  const AsRoot root;
  if (!word) return FAIL(kErrBadParameter, "argument can't be NULL");
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "open tebios fail");
  return ioctl(bios.Get(), BIOS_STATUS_WRITE, word) < 0 ? FAIL(kErrIoctl, "TEBOIO_SET_SYS_STATUS fail") : 0;
}
