/*
 * Asks the BIOS driver for the value of one capability; a failure gives 0 as well.
 */
#include "common/common.h"

#include "common/kernel/bios.h"

int TEBOHWCapabilityGet(int id) {
  const AsRoot root;
  if (id == -1) return 0;
  BiosCapability capability = {id, 0};
  const Fd bios(OpenBiosDev());
  return bios && ioctl(bios.Get(), BIOS_CAPABILITY, &capability) >= 0 ? capability.value : 0;
}
