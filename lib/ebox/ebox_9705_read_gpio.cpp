#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEUnit9705Chip(const char *deviceID) { return deviceID && strstr(deviceID, "9705"); }

uint32_t TEBOEBox9705EncodeCmd(EBOX_UNIT_HANDLE *, uint32_t chipRegister) {
  return chipRegister >= 16 && chipRegister <= 30 ? (chipRegister - 16) << 10 : 0xFF;
}

// The chip takes a command when one of its two strobe lines, both high at rest, goes down; the answer lasts until then.
int TEBOEBox9705ReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value) {
  const AsRoot root;
  if (INVALID(!chip || !value)) return 0;
  constexpr uint32_t kRest = 0x300, kRead = 0x100;
  const uint32_t command = TEBOEBox9705EncodeCmd(chip, chipRegister);
  if (command == 0xFF || !TEBOEBoxWriteGpioCore(chip->gpioPath, command | kRest) ||
      !TEBOEBoxWriteGpioCore(chip->gpioPath, command | kRead))
    return RECORD(kErrCommand), 0;
  const auto answer = ReadGpioAnswer(chip);
  if (!TEBOEBoxWriteGpioCore(chip->gpioPath, command | kRest) || !answer) return RECORD(kErrCommand), 0;
  *value = *answer;
  return 1;
}
