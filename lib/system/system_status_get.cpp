#include "common/common.h"

#include <tebosdk/system.h>
#include "common/kernel/bios.h"

int TEBOSysStatusGet(uint32_t words[TEBO_STATUS_WORDS]) {
  const AsRoot root;
  if (!words) return FAIL(kErrBadParameter, "argument can't be NULL");
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "open tebios fail");
  BiosStatus status = {};
  if (ioctl(bios.Get(), BIOS_STATUS_READ, &status) < 0) return FAIL(kErrIoctl, "TEBOIO_GET_SYS_STATUS fail");
  std::copy(std::begin(status.words), std::end(status.words), words);
  return 0;
}
