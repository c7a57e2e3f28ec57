#include "common/common.h"
#include "ebox/ebox_internal.h"

static constexpr EBoxModel kModels[] = {
    {"Tebomark-EU5", EBoxChip::k3xxx, 5, 1, 0},
    {"Tebomark-EU5L", EBoxChip::k3xxx, 5, 2, kFansApart | kButtonLock},
    {"Tebomark-EU2L", EBoxChip::k3xxx, 2, 1, kButtonLock},
    {"Tebomark-EU4", EBoxChip::k3xxx, 4, 1, 0},
    {"Tebomark-EU4L", EBoxChip::k3xxx, 4, 3, kFansApart | kButtonLock},
    {"Tebomark-EU12", EBoxChip::k3xxx, 3, 4, kMoreChips | kFansApart},
    {"Tebomark-EU12R", EBoxChip::k3xxx, 3, 4, kMoreChips | kFansApart | kFansReversed},
    {"Tebomark-EU12RP", EBoxChip::k3xxx, 3, 4, kMoreChips | kFansApart | kFansReversed | kTwoSupplies},
    {"Tebomark-EU4S", EBoxChip::k9705, 4, 3, kFansApart | kButtonLock},
    {"Tebomark-EU12S", EBoxChip::k9705, 3, 4, kMoreChips | kFansApart | kButtonLock},
    {"Tebomark-EU12SP", EBoxChip::k9705, 3, 4, kMoreChips | kFansApart | kButtonLock | kTwoSupplies},
    {"Tebomark-EU12S2", EBoxChip::k9705, 3, 2, kMoreChips | kFansApart | kButtonLock},
};

const EBoxModel *FindEBoxModel(EBOX_UNIT_HANDLE *chip, EBoxChip family) {
  char model[32];
  if (!TEBOEBoxHostInfoDeviceUniqueGet(chip, model, sizeof model)) return nullptr;
  for (const EBoxModel &each : kModels)
    if (each.chip == family && strcmp(strchr(each.name, '-') + 1, model) == 0) return &each;
  return nullptr;
}

const EBoxModel *EBoxModelOf(EBOX_UNIT_HANDLE *chip) {
  const std::string_view name = chip->operations.UniqueGet ? chip->operations.UniqueGet(chip) : "";
  for (const EBoxModel &each : kModels)
    if (name == each.name) return &each;
  return nullptr;
}

int TEBOEBoxMaxDiskGet(EBOX_UNIT_HANDLE *chip) {
  const EBoxModel *model = INVALID(!chip) || IsEBoxBusy(chip) ? nullptr : EBoxModelOf(chip);
  return model ? model->disks : -1;
}

int TEBOEBoxFanNumberGet(EBOX_UNIT_HANDLE *chip) {
  const EBoxModel *model = INVALID(!chip) || IsEBoxBusy(chip) ? nullptr : EBoxModelOf(chip);
  return model ? model->fans : -1;
}
