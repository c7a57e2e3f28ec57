#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEUnit3xxxChip(const char *deviceID) {
  return deviceID && (strstr(deviceID, "3726") || strstr(deviceID, "3826"));
}

uint32_t TEBOEBox3xxxEncodeCmd(EBOX_UNIT_HANDLE *, uint32_t chipRegister) { return chipRegister << 7; }

int TEBOEBox3xxxReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value) {
  const AsRoot root;
  if (INVALID(!chip || !value || chipRegister == 0)) return 0;
  const auto encode = chip->operations.EncodeCmd;
  if (!TEBOEBoxWriteGpioCore(chip->gpioPath, encode ? encode(chip, chipRegister) : chipRegister))
    return RECORD(kErrCommand), 0;
  const auto answer = ReadGpioAnswer(chip);
  if (!answer) return RECORD(kErrCommand), 0;
  *value = *answer;
  return 1;
}
