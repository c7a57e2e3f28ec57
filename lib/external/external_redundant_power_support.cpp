/*
 * Looks at the lowest two bits of the module type's third byte, which must be 10: 6 passes, 7
 * doesn't.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

int TEBORedundantPowerSupport() {
  const AsRoot root;
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "Fail to open tebobios."), 0;
  BiosPowerModule module = {};
  if (ioctl(bios.Get(), BIOS_POWER_MODULE, &module) < 0) return FAIL(kErrIoctl, "Fail to get module type"), 0;
  return (module.type[2] & 3) == 2;
}
