#include "common/common.h"
#include "ebox/ebox_internal.h"

namespace {

constexpr int kSamples = 3;  // the lines of fans flicker
constexpr useconds_t kBetweenSamples = 100 * 1000;

// In every register the same line tells that the unit is off.
bool IsOff(uint32_t inputs) { return inputs & 2; }

}  // namespace

int TEBOEBox3xxxIsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *input) {
  if (const int busy = IsEBoxBusy(chip)) return busy;
  uint32_t inputs;
  if (!input && !TEBOEBoxGPIOInfoGet(4, chip, &inputs, 1)) return -1;
  return !IsOff(input ? *input : inputs);
}

int TEBOEBox3xxxIsFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *input) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 0 : -1;
  const auto fails = [](uint32_t inputs) { return (inputs & 3) == 1; };
  if (input) return fails(*input);
  for (int sample = 0; sample < kSamples; sample++) {
    if (sample > 0) Pause(kBetweenSamples);
    uint32_t inputs;
    if (!TEBOEBoxGPIOInfoGet(4, chip, &inputs, 1)) return sample == 0 ? -1 : 0;
    if (fails(inputs)) return 1;
  }
  return 0;
}

int TEBOEBox3xxxWhichFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 0 : -1;
  const EBoxModel *model = EBoxModelOf(chip);
  if (!model) return -1;
  const uint32_t all = (1U << model->fans) - 1;
  uint32_t failed = 0;
  for (int sample = 0; sample < kSamples; sample++) {
    if (sample > 0) Pause(kBetweenSamples);
    uint32_t inputs;
    if (!TEBOEBoxGPIOInfoGet(model->features & kMoreChips ? 6 : 1, chip, &inputs, 1)) return -1;
    if (IsOff(inputs)) return 0;
    failed |= inputs >> 2 & all;
  }
  if (model->features & kFansReversed) failed = (failed & ~5U) | (failed & 1) << 2 | (failed >> 2 & 1);
  return static_cast<int>(failed);
}

int TEBOEBox3xxxFanSpeedGet(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 6 : 1;
  uint32_t inputs;
  if (!TEBOEBoxGPIOInfoGet(4, chip, &inputs, 1) || IsOff(inputs) || inputs & 1) return 1;
  return inputs & 8 ? 4 : 6;
}

int TEBOEBox3xxxRedundantPowerStatGet(EBOX_UNIT_HANDLE *chip, uint32_t *supplies) {
  if (INVALID(!chip || !supplies)) return -1;
  *supplies = 0;
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 255 : -1;
  uint32_t inputs;
  if (!TEBOEBoxGPIOInfoGet(4, chip, &inputs, 1)) return -1;
  *supplies = inputs >> 5 & 3;
  return __builtin_popcount(*supplies);
}

int TEBOEBox3826IsPowerBtnDisabled(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? 0 : -1;
  uint32_t inputs;
  return TEBOEBoxGPIOInfoGet(5, chip, &inputs, 1) ? static_cast<int>(inputs >> 4 & 1) : -1;
}

int TEBOEBox3826SwitchModeGet(EBOX_UNIT_HANDLE *chip) {
  if (const int busy = IsEBoxBusy(chip)) return busy > 0 ? (RECORD(kErrCommand), -2) : -1;
  uint32_t inputs;
  return TEBOEBoxGPIOInfoGet(5, chip, &inputs, 1) ? static_cast<int>(inputs >> 5 & 1) : -1;
}
