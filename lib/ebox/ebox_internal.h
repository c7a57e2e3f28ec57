#pragma once

#include <tebosdk/ebox.h>

enum class EBoxChip { k3xxx, k9705 };

enum EBoxFeatures : uint8_t {
  kMoreChips = 1,     // beside the main one
  kFansApart = 2,     // it tells which of its fans fails
  kButtonLock = 4,    // its power button can be locked, and its switch be read
  kTwoSupplies = 8,   // of power
  kFansReversed = 16  // its first and its third fan answer for each other
};

struct EBoxModel {
  const char *name;  // the maker, '-' and what the unit calls itself
  EBoxChip chip;
  int disks, fans;  // the disks of one chip
  uint8_t features;
};

// The model of a chip's unit; NULL when it is unknown or made with other chips.
const EBoxModel *FindEBoxModel(EBOX_UNIT_HANDLE *chip, EBoxChip family);

// The same by the unit's name, as its operations tell it.
const EBoxModel *EBoxModelOf(EBOX_UNIT_HANDLE *chip);

// 1 while the kernel handles an error of the chip's disks: then the chip is left alone. 0 or -1.
int IsEBoxBusy(EBOX_UNIT_HANDLE *chip);

// The result of the last read command.
std::optional<uint32_t> ReadGpioAnswer(const EBOX_UNIT_HANDLE *chip);

// How long the power button is held to switch a unit on and off.
inline constexpr useconds_t kEBoxPressOn = 5000, kEBoxPressOff = 7000 * 1000;

// Keeps other processes from a chip, from before its state is judged until it is changed.
class EBoxLock {
 public:
  explicit EBoxLock(EBOX_UNIT_HANDLE *chip, Place caller = Here());
  ~EBoxLock();
  EBoxLock(const EBoxLock &) = delete;
  EBoxLock &operator=(const EBoxLock &) = delete;
  explicit operator bool() const { return held_; }

 private:
  EBOX_UNIT_HANDLE *chip_;
  Place caller_;
  bool held_;
};

// The lock for a change of a chip. False also when the chip got busy while others had the lock: a unit that is being
// switched off keeps it for seconds.
class EBoxChange {
 public:
  explicit EBoxChange(EBOX_UNIT_HANDLE *chip, Place caller = Here())
      : lock_(chip, caller), isFree_(lock_ && !IsEBoxBusy(chip)) {}
  explicit operator bool() const { return isFree_; }

 private:
  EBoxLock lock_;
  bool isFree_;
};
