/*
 * Gets the state of both power supplies from the BIOS driver and turns it round: a 0 becomes 1,
 * another value 0. On failure neither output is written.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

int TEBORedundantPowerStatusGet(int *first, int *second) {
  const AsRoot root;
  if (INVALID(!first || !second)) return -1;
  if (!TEBORedundantPowerSupport()) return -1;
  const Fd bios(OpenBiosDev());
  if (!bios) return FAIL(kErrOpen, "Fail to open tebobios.");
  BiosPowerSupplies supplies = {};
  if (ioctl(bios.Get(), BIOS_POWER_SUPPLIES, &supplies) < 0) return RECORD(kErrIoctl);
  *first = supplies.first == 0;
  *second = supplies.second == 0;
  return 0;
}
