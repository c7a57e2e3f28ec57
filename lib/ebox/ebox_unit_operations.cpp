#include "common/common.h"

#include <tebosdk/ebox.h>

// What a unit does through its chips: the main one, and those that hold more of its disks.

namespace {

// The main chip's answer, or another when it doesn't offer the operation.
template <auto operation, class Result, class... Arguments>
Result ByMainChip(EBOX_UNIT_HANDLE *unit, Result without, Arguments... arguments) {
  EBOX_UNIT_HANDLE *chip = INVALID(!unit) ? nullptr : unit->next;
  const auto call = chip ? chip->operations.*operation : nullptr;
  return call ? call(chip, arguments...) : without;
}

// Calls an operation of each chip that offers it, until it says to stop.
template <auto operation, class Use>
void ByEachChip(EBOX_UNIT_HANDLE *unit, Use use) {
  for (EBOX_UNIT_HANDLE *chip = unit->next; chip; chip = chip->next)
    if (const auto call = chip->operations.*operation)
      if (!use(chip, call)) return;
}

using Offered = EBOX_OPERATIONS;

}  // namespace

uint32_t TEBOEBoxUnitEncodeCmd(EBOX_UNIT_HANDLE *unit, uint32_t chipRegister) {
  return ByMainChip<&Offered::EncodeCmd>(unit, chipRegister, chipRegister);
}
int TEBOEBoxUnitReadGpio(EBOX_UNIT_HANDLE *unit, uint32_t chipRegister, uint32_t *value) {
  return ByMainChip<&Offered::ReadGpio>(unit, 0, chipRegister, value);
}
int TEBOEBoxUnitWriteGpio(EBOX_UNIT_HANDLE *unit, uint32_t value) {
  return ByMainChip<&Offered::WriteGpio>(unit, 0, value);
}
int TEBOEBoxUnitIsPowerOn(EBOX_UNIT_HANDLE *unit, const uint32_t *input) {
  return ByMainChip<&Offered::IsPowerOn>(unit, -1, input);
}
int TEBOEBoxUnitIsFanErr(EBOX_UNIT_HANDLE *unit, const uint32_t *input) {
  return ByMainChip<&Offered::FanErr>(unit, -1, input);
}
int TEBOEBoxUnitFanSpeedGet(EBOX_UNIT_HANDLE *unit) { return ByMainChip<&Offered::FanSpeedGet>(unit, 1); }
int TEBOEBoxUnitFanNumberGet(EBOX_UNIT_HANDLE *unit) { return ByMainChip<&Offered::FanNumberGet>(unit, -1); }
int TEBOEBoxUnitFanCTL(EBOX_UNIT_HANDLE *unit, int speed) { return ByMainChip<&Offered::FanCTL>(unit, 0, speed); }
const char *TEBOEBoxUnitUniqueGet(EBOX_UNIT_HANDLE *unit) {
  return ByMainChip<&Offered::UniqueGet, const char *>(unit, "Unknown");
}
int TEBOEBoxUnitPowerCTL(EBOX_UNIT_HANDLE *unit, int on) { return ByMainChip<&Offered::PowerCTL>(unit, 0, on); }
int TEBOEBoxUnitLedRaidReadyCTL(EBOX_UNIT_HANDLE *unit, int state) {
  return ByMainChip<&Offered::LedRaidReadyCTL>(unit, 0, state);
}
int TEBOEBoxUnitPSUBuzzerMute(EBOX_UNIT_HANDLE *unit) { return ByMainChip<&Offered::PSUBuzzerMute>(unit, -1); }
int TEBOEBoxUnitPowerBtnDisableSet(EBOX_UNIT_HANDLE *unit, int disable) {
  return ByMainChip<&Offered::PowerBtnDisableSet>(unit, 0, disable);
}
int TEBOEBoxUnitIsPowerBtnDisabled(EBOX_UNIT_HANDLE *unit) { return ByMainChip<&Offered::IsPowerBtnDisabled>(unit, 0); }
int TEBOEBoxUnitSwitchModeGet(EBOX_UNIT_HANDLE *unit) { return ByMainChip<&Offered::SwitchModeGet>(unit, -1); }
int TEBOEBoxUnitDeepSleepLedCTL(EBOX_UNIT_HANDLE *unit, int on) {
  return ByMainChip<&Offered::DeepSleepLedCTL>(unit, unit ? 1 : 0, on);
}
int TEBOEBoxUnitRedundantPowerStatGet(EBOX_UNIT_HANDLE *unit, uint32_t *supplies) {
  if (INVALID(!unit || !unit->next || !supplies)) return -1;
  return ByMainChip<&Offered::RedundantPowerStatGet>(unit, 0, supplies);
}
int TEBOEBoxUnitIsSupportPowerBtnDisable(EBOX_UNIT_HANDLE *unit) {
  if (INVALID(!unit) || !unit->next) return -1;
  return unit->next->operations.IsPowerBtnDisabled != nullptr;
}

int TEBOEBoxUnitMaxDiskGet(EBOX_UNIT_HANDLE *unit) {
  if (INVALID(!unit)) return -1;
  int sum = 0;
  ByEachChip<&Offered::MaxDiskGet>(unit, [&](EBOX_UNIT_HANDLE *chip, auto count) {
    const int disks = count(chip);
    sum = disks < 0 ? FAILED("failed to get disk number of host %u", chip->host) : sum + disks;
    return disks >= 0;
  });
  return sum;
}

int TEBOEBoxUnitLedDiskStatAllCTL(EBOX_UNIT_HANDLE *unit, int state) {
  if (INVALID(!unit)) return 0;
  int result = 0;
  ByEachChip<&Offered::LedDiskStatAllCTL>(unit, [&](EBOX_UNIT_HANDLE *chip, auto set) {
    result = set(chip, state);
    return true;
  });
  return result;
}

int TEBOEBoxUnitLedDiskStatCTL(EBOX_UNIT_HANDLE *unit, int state, int disk) {
  if (INVALID(!unit || disk < 0)) return 0;
  int result = 0;
  ByEachChip<&Offered::LedDiskStatCTL>(unit, [&](EBOX_UNIT_HANDLE *chip, auto set) {
    const int disks = TEBOEBoxMaxDiskGet(chip);
    if (disks >= 0 && disk >= disks) return disk -= disks, true;
    if (disks >= 0) result = set(chip, state, disk);
    return false;
  });
  return result;
}

int TEBOEBoxUnitLedDiskLightCTL(EBOX_UNIT_HANDLE *unit, int on) {
  if (INVALID(!unit)) return 0;
  int result = 1;
  ByEachChip<&Offered::LedDiskLightCTL>(unit,
                                        [&](EBOX_UNIT_HANDLE *chip, auto set) { return (result = set(chip, on)); });
  return result;
}

int TEBOEBoxUnitInfoEHProcessGet(EBOX_UNIT_HANDLE *unit, uint32_t *busy) {
  if (INVALID(!unit || !busy)) return 0;
  *busy = 0;
  int result = 1;
  ByEachChip<&Offered::EHProcessGet>(
      unit, [&](EBOX_UNIT_HANDLE *chip, auto ask) { return (result = ask(chip, busy)) && !*busy; });
  return result;
}

int TEBOEBoxUnitDiskPathGet(EBOX_UNIT_HANDLE *unit, char *paths, int size) {
  if (INVALID(!unit || !paths || size < 1)) return 0;
  std::string all;
  int result = 1;
  ByEachChip<&Offered::DiskPathGet>(unit, [&](EBOX_UNIT_HANDLE *chip, auto get) {
    char own[1024];
    result = get(chip, own, sizeof own);
    if (!result) return FAILED("Failed to get disk path of Host %u", chip->host), false;
    all.append(all.empty() ? "" : ",").append(own);
    return true;
  });
  return result && CopyText(paths, static_cast<size_t>(size), all);
}

// The chips are locked one by one.
int TEBOEBoxUnitWait(EBOX_UNIT_HANDLE *) { return LOG(LOG_ERR, "This function should not be called!!!"), 1; }
int TEBOEBoxUnitSignal(EBOX_UNIT_HANDLE *) { return LOG(LOG_ERR, "This function should not be called!!!."), 1; }
