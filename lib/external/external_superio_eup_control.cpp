/*
 * Turns the EuP mode on or off by changing two bits of a Super I/O register.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

int TEBOSuperioEUPControl(int on) {
  const AsRoot root;
  constexpr uint8_t kEupBits = 0x12;
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "open tebobios faild.");
  SuperIoRegister eup = {4, 0xFA, 0};
  if (ioctl(bios.Get(), BIOS_SUPERIO_READ, &eup) < 0) return FAIL(kErrIoctl, "superio read faild.");
  // The register is read first so that its other bits survive: on makes 0x81 into 0x93, off makes
  // it 0x81 again.
  eup.value = static_cast<uint8_t>(on ? eup.value | kEupBits : eup.value & ~kEupBits);
  if (ioctl(bios.Get(), BIOS_SUPERIO_WRITE, &eup) < 0) return FAIL(kErrIoctl, "superio write faild.");
  return 0;
}
