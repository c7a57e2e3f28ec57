#include "common/common.h"
#include "ebox/ebox_internal.h"

// The chip takes all its outputs as one word and can't be asked for it: a change of some of them takes the others from
// the inputs that echo them.

namespace {

constexpr uint32_t kPowerButton = 0x40, kFans = 0x420, kDiskLights = 0x1F, kRaidLights = 0x1800, kMute = 0x2000,
                   kButtonLocked = 0x8000;
constexpr useconds_t kPulse = 10;

int Change(EBOX_UNIT_HANDLE *chip, uint32_t mask, uint32_t bits) {
  const EBoxChange lock(chip);
  uint32_t outputs;
  return lock && TEBOEBox3xxxAllInputInfoGet(chip, &outputs) &&
         TEBOEBoxGPIOInfoSet(0, chip, (outputs & ~mask) | bits, 0);
}

}  // namespace

int TEBOEBox3xxxAllInputInfoGet(EBOX_UNIT_HANDLE *chip, uint32_t *outputs) {
  if (INVALID(!chip || !outputs)) return 0;
  *outputs = 0;
  char number[32];
  if (!TEBOEBoxHostInfoDeviceEMIDGet(chip, number, sizeof number)) return 0;
  const EBoxModel *model = FindEBoxModel(chip, EBoxChip::k3xxx);
  const bool isMain = strcmp(number, "0") == 0 || !model || !(model->features & kMoreChips);
  uint32_t lights, fans, others;
  if (!TEBOEBoxGPIOInfoGet(isMain ? 3 : 6, chip, &lights, 0) || TEBOEBox3xxxIsPowerOn(chip, &lights) != 1 ||
      !TEBOEBoxGPIOInfoGet(4, chip, &fans, 0) || !TEBOEBoxGPIOInfoGet(5, chip, &others, 0))
    return 0;
  // A button that is just pressed is no output to keep: pressed for long, it switches the unit off.
  *outputs =
      (lights >> 2 & kDiskLights) | (fans & 8) << 2 | (fans & 0x10) << 6 | (others & 0xC) << 9 | (others & 0x10) << 11;
  return 1;
}

int TEBOEBox3xxxWriteGpio(EBOX_UNIT_HANDLE *chip, uint32_t value) {
  if (INVALID(!chip)) return 0;
  const EBOX_OPERATIONS &offered = chip->operations;
  if (offered.EncodeValue) value = offered.EncodeValue(chip, value);
  return TEBOEBoxWriteGpioCore(chip->gpioPath, value) ? 1 : (RECORD(kErrCommand), 0);
}

int TEBOEBox3xxxFanCTL(EBOX_UNIT_HANDLE *chip, int speed) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (speed < 1 || speed > 9) return FAIL(kErrBadParameter, "Unsupport fan control"), 0;
  return Change(chip, kFans, speed == 1 ? 0x420 : speed < 5 ? 0x400 : speed == 5 ? 0x20 : 0);
}

int TEBOEBox3xxxLedRaidReadyCTL(EBOX_UNIT_HANDLE *chip, int state) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (state < 0 || state > 2) return FAIL(kErrBadParameter, "Unsupport raid ready led control"), 0;
  return Change(chip, kRaidLights, static_cast<uint32_t>(state) << 11);
}

int TEBOEBox3xxxLedDiskStatCTL(EBOX_UNIT_HANDLE *chip, int state, int disk) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (disk < 0 || disk >= TEBOEBoxMaxDiskGet(chip)) return 0;
  if (state != 3 && state != 4) return FAIL(kErrBadParameter, "Unsupport disk status led control"), 0;
  return Change(chip, 1U << disk, state == 4 ? 1U << disk : 0);
}

int TEBOEBox3xxxLedDiskStatAllCTL(EBOX_UNIT_HANDLE *chip, int state) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (state != 3 && state != 4) return FAIL(kErrBadParameter, "Unsupport disk status led control"), 0;
  return Change(chip, kDiskLights, state == 4 ? kDiskLights : 0);
}

int TEBOEBox3xxxPSUBuzzerMute(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  const EBoxChange lock(chip);
  uint32_t outputs;
  if (!lock || !TEBOEBox3xxxAllInputInfoGet(chip, &outputs)) return 0;
  outputs &= ~kMute;
  TEBOEBoxGPIOInfoSet(0, chip, outputs, 0);
  Pause(kPulse);
  TEBOEBoxGPIOInfoSet(0, chip, outputs | kMute, 0);
  Pause(kPulse);
  return TEBOEBoxGPIOInfoSet(0, chip, outputs, 0);
}

int TEBOEBox3826PowerBtnDisableSet(EBOX_UNIT_HANDLE *chip, int disable) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (!chip->operations.IsPowerBtnDisabled) return RECORD(kErrNotOffered), 0;
  const int now = chip->operations.IsPowerBtnDisabled(chip);
  if (now < 0) return 0;
  return now == !!disable || Change(chip, kButtonLocked, disable ? kButtonLocked : 0);
}

int TEBOEBox3xxxPowerCTL(EBOX_UNIT_HANDLE *chip, int on) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  const EBoxChange lock(chip);  // two that press the button one after the other would undo each other's work
  uint32_t inputs;
  if (!lock || !TEBOEBoxGPIOInfoGet(4, chip, &inputs, 0)) return 0;
  const int isOn = TEBOEBox3xxxIsPowerOn(chip, &inputs);
  if (isOn < 0 || isOn == !!on) return 0;
  TEBOEBoxGPIOInfoSet(0, chip, 0, 0);  // a process killed while it pressed the button has left it pressed
  Pause(kEBoxPressOn);
  const int isPressed = TEBOEBoxGPIOInfoSet(0, chip, kPowerButton, 0);
  if (isPressed) Pause(on ? kEBoxPressOn : kEBoxPressOff);
  return TEBOEBoxGPIOInfoSet(0, chip, 0, 0) && isPressed;
}
