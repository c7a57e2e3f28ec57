#pragma once

#include <tebosdk/ebox.h>

enum class EBoxChip { k3xxx, k9705 };

struct EBoxModel {
  const char *name;  // the maker, '-' and what the unit calls itself
  EBoxChip chip;
  bool hasMoreChips;
};

// The model of a chip's unit; NULL when it is unknown or made with other chips.
const EBoxModel *FindEBoxModel(EBOX_UNIT_HANDLE *chip, EBoxChip family);

// 1 while the kernel handles an error of the chip's disks: then the chip is left alone. 0 or -1.
int IsEBoxBusy(EBOX_UNIT_HANDLE *chip);

// The result of the last read command.
std::optional<uint32_t> ReadGpioAnswer(const EBOX_UNIT_HANDLE *chip);
