#include "common/common.h"
#include "ebox/ebox_internal.h"

namespace {

// A register's value while nobody else asks the chip.
std::optional<uint32_t> Input(EBOX_UNIT_HANDLE *chip, int chipRegister) {
  uint32_t value;
  if (!TEBOEBoxGPIOInfoGet(chipRegister, chip, &value, 1)) return RECORD(kErrCommand);
  return value;
}

}  // namespace

int TEBOEBox9705IsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 1 : RECORD(kErrCommand);
  const auto inputs = Input(chip, 18);
  return inputs ? static_cast<int>(*inputs >> 5 & 1) : -1;
}

int TEBOEBox9705WhichFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 0 : RECORD(kErrCommand);
  const int isOn = TEBOEBox9705IsPowerOn(chip, nullptr);
  if (isOn < 1) return isOn;
  const int fans = TEBOEBoxFanNumberGet(chip);
  if (fans < 1) return fans;
  const auto inputs = Input(chip, 18);
  return inputs ? static_cast<int>(*inputs & ((1U << fans) - 1)) : -1;
}

int TEBOEBox9705FanSpeedGet(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 6 : 1;
  if (TEBOEBox9705IsPowerOn(chip, nullptr) < 1 || TEBOEBox9705WhichFanErr(chip, nullptr) != 0) return 1;
  constexpr int kSpeeds[] = {6, 5, 4, 1};
  const auto speed = Input(chip, 20);
  return speed ? kSpeeds[*speed & 3] : 1;
}

int TEBOEBox9705RedundantPowerStatGet(EBOX_UNIT_HANDLE *chip, uint32_t *supplies) {
  if (INVALID(!chip || !supplies)) return -1;
  *supplies = 0;
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 255 : RECORD(kErrCommand);
  const int isOn = TEBOEBox9705IsPowerOn(chip, nullptr);
  if (isOn < 1) return isOn;
  const auto inputs = Input(chip, 18);
  if (!inputs) return -1;
  *supplies = *inputs >> 6 & 3;
  return __builtin_popcount(*supplies);
}

int TEBOEBox9705IsPowerBtnDisabled(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 0 : RECORD(kErrCommand);
  const auto inputs = Input(chip, 20);
  return inputs ? static_cast<int>(*inputs >> 5 & 1) : -1;
}

int TEBOEBox9705SwitchModeGet(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? -2 : RECORD(kErrCommand);
  const auto inputs = Input(chip, 19);
  return inputs ? static_cast<int>(*inputs & 1) : -1;
}
