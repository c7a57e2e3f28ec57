#include "common/common.h"
#include "ebox/ebox_internal.h"

namespace {

constexpr uint32_t kPressed = 0x10, kMuted = 0x20;  // of registers 20 and 17
constexpr useconds_t kMutePulse = 10;

// What a register holds, as a word that writes it again. It has eight bits; a button that is just pressed isn't kept:
// pressed for long, it switches the unit off.
std::optional<uint32_t> Kept(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister) {
  uint32_t value;
  if (!TEBOEBoxGPIOInfoGet(static_cast<int>(chipRegister), chip, &value, 0)) return std::nullopt;
  const uint32_t pulsed = chipRegister == 20 ? kPressed : kMuted;
  return (value & 0xFF & ~pulsed) | TEBOEBox9705EncodeCmd(chip, chipRegister);
}

int ChangeRegister(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t mask, uint32_t bits) {
  const EBoxChange lock(chip);
  const auto word = lock ? Kept(chip, chipRegister) : std::nullopt;
  if (word && TEBOEBoxGPIOInfoSet(0, chip, (*word & ~mask) | bits, 0)) return 1;
  return RECORD(kErrCommand), 0;
}

// What an operation gives while the chip is busy, or can't tell whether it is.
int WhenBusy(int busy, int answer) { return busy > 0 ? answer : (RECORD(kErrCommand), 0); }

}  // namespace

// The chip takes a word when its other strobe line goes down.
int TEBOEBox9705WriteGpio(EBOX_UNIT_HANDLE *chip, uint32_t value) {
  if (INVALID(!chip)) return 0;
  constexpr uint32_t kAtRest = 0x300, kWrite = 0x200;
  const bool given = TEBOEBoxWriteGpioCore(chip->gpioPath, value | kAtRest) &&
                     TEBOEBoxWriteGpioCore(chip->gpioPath, (value & ~kAtRest) | kWrite);
  if (TEBOEBoxWriteGpioCore(chip->gpioPath, value | kAtRest) && given) return 1;
  return RECORD(kErrCommand), 0;
}

int TEBOEBox9705FanCTL(EBOX_UNIT_HANDLE *chip, int speed) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  if (INVALID(speed < 1 || speed > 9)) return 0;
  return ChangeRegister(chip, 20, 3, speed == 1 ? 3 : speed < 5 ? 2 : speed == 5 ? 1 : 0);
}

int TEBOEBox9705LedRaidReadyCTL(EBOX_UNIT_HANDLE *chip, int state) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  if (INVALID(state < 0 || state > 2)) return 0;
  return ChangeRegister(chip, 20, 0xC, static_cast<uint32_t>(state) << 2);
}

int TEBOEBox9705LedDiskStatCTL(EBOX_UNIT_HANDLE *chip, int state, int disk) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  if (disk < 0 || disk >= TEBOEBoxMaxDiskGet(chip) || INVALID(state != 3 && state != 4)) return 0;
  return ChangeRegister(chip, 17, 1U << disk, state == 4 ? 1U << disk : 0);
}

int TEBOEBox9705LedDiskStatAllCTL(EBOX_UNIT_HANDLE *chip, int state) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0;
  if (INVALID(state != 3 && state != 4)) return 0;
  return ChangeRegister(chip, 17, 0x1F, state == 4 ? 0x1F : 0);
}

int TEBOEBox9705DeepSleepLedCTL(EBOX_UNIT_HANDLE *chip, int on) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 0);
  return ChangeRegister(chip, 17, 0x80, on ? 0x80 : 0);
}

int TEBOEBox9705LedDiskLightCTL(EBOX_UNIT_HANDLE *chip, int on) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 0);
  return ChangeRegister(chip, 17, 0x40, on ? 0 : 0x40);
}

int TEBOEBox9705PowerBtnDisableSet(EBOX_UNIT_HANDLE *chip, int disable) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  if (!chip->operations.IsPowerBtnDisabled) return RECORD(kErrNotOffered), 0;
  const int now = chip->operations.IsPowerBtnDisabled(chip);
  if (now < 0) return RECORD(kErrCommand), 0;
  return now == !!disable || ChangeRegister(chip, 20, 0x20, disable ? 0x20 : 0);
}

int TEBOEBox9705PSUBuzzerMute(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  const EBoxChange lock(chip);
  const auto word = lock ? Kept(chip, 17) : std::nullopt;
  if (!word) return RECORD(kErrCommand), 0;
  TEBOEBoxGPIOInfoSet(0, chip, *word, 0);
  Pause(kMutePulse);
  TEBOEBoxGPIOInfoSet(0, chip, *word | kMuted, 0);
  Pause(kMutePulse);
  return TEBOEBoxGPIOInfoSet(0, chip, *word, 0) ? 1 : (RECORD(kErrCommand), 0);
}

int TEBOEBox9705PowerCTL(EBOX_UNIT_HANDLE *chip, int on) {
  if (const int busy = IsEBoxBusy(chip)) return WhenBusy(busy, 1);
  const EBoxChange lock(chip);  // two that press the button one after the other would undo each other's work
  uint32_t inputs;
  if (!lock || !TEBOEBoxGPIOInfoGet(18, chip, &inputs, 0)) return RECORD(kErrCommand), 0;
  if ((inputs >> 5 & 1) == static_cast<uint32_t>(!!on)) return 0;
  const uint32_t command = TEBOEBox9705EncodeCmd(chip, 20);
  TEBOEBoxGPIOInfoSet(0, chip, command, 0);  // a process killed while it pressed the button has left it pressed
  Pause(kEBoxPressOn);
  const int isPressed = TEBOEBoxGPIOInfoSet(0, chip, command | kPressed, 0);
  if (isPressed) Pause(on ? kEBoxPressOn : kEBoxPressOff);
  return TEBOEBoxGPIOInfoSet(0, chip, command, 0) && isPressed ? 1 : (RECORD(kErrCommand), 0);
}
