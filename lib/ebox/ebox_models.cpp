#include "common/common.h"
#include "ebox/ebox_internal.h"

static constexpr EBoxModel kModels[] = {
    {"Tebomark-EU5", EBoxChip::k3xxx, false},   // five disks
    {"Tebomark-EU5L", EBoxChip::k3xxx, false},  // L: its power button can be locked
    {"Tebomark-EU2L", EBoxChip::k3xxx, false},  {"Tebomark-EU4", EBoxChip::k3xxx, false},
    {"Tebomark-EU4L", EBoxChip::k3xxx, false},  {"Tebomark-EU12", EBoxChip::k3xxx, true},
    {"Tebomark-EU12R", EBoxChip::k3xxx, true},   // R: its fans count the other way round
    {"Tebomark-EU12RP", EBoxChip::k3xxx, true},  // P: it has two power supplies
    {"Tebomark-EU4S", EBoxChip::k9705, false},  {"Tebomark-EU12S", EBoxChip::k9705, true},
    {"Tebomark-EU12SP", EBoxChip::k9705, true}, {"Tebomark-EU12S2", EBoxChip::k9705, true},  // 2: it has two fans
};

const EBoxModel *FindEBoxModel(EBOX_UNIT_HANDLE *chip, EBoxChip family) {
  char model[32];
  if (!TEBOEBoxHostInfoDeviceUniqueGet(chip, model, sizeof model)) return nullptr;
  for (const EBoxModel &each : kModels)
    if (each.chip == family && strcmp(strchr(each.name, '-') + 1, model) == 0) return &each;
  return nullptr;
}
