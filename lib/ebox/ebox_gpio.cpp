#include "common/common.h"
#include "ebox/ebox_internal.h"

int TEBOEBoxWriteGpioCore(const char *gpioPath, uint32_t value) {
  const AsRoot root;
  return gpioPath && WriteInto(gpioPath, Format("0x%x", value));
}

std::optional<uint32_t> ReadGpioAnswer(const EBOX_UNIT_HANDLE *chip) {
  return ParseNumber<uint32_t>(KeyValue(chip->gpioPath, "gpio").value_or(""), 16);
}

int IsEBoxBusy(EBOX_UNIT_HANDLE *chip) {
  if (INVALID(!chip)) return -1;
  uint32_t busy = 0;
  if (chip->operations.EHProcessGet && !chip->operations.EHProcessGet(chip, &busy)) return -1;
  return busy != 0;
}

EBoxLock::EBoxLock(EBOX_UNIT_HANDLE *chip, Place caller)
    : chip_(chip), caller_(caller), held_(TEBOEBox3xxxWait(chip) != 0) {
  if (!held_) FAIL_AT(caller_, kErrCommand, "Wait fail");
}
EBoxLock::~EBoxLock() {
  if (held_ && !TEBOEBox3xxxSignal(chip_)) FAIL_AT(caller_, kErrCommand, "Signal fail");
}

// An access to the chip, alone with it when the caller isn't already.
template <class Access>
static int Alone(EBOX_UNIT_HANDLE *chip, int lock, Access access, const char *failure) {
  std::optional<EBoxLock> own;
  if (lock) own.emplace(chip);
  if (own && !*own) return 0;
  return access() ? 1 : (FAILED("%s", failure), 0);
}

int TEBOEBoxGPIOInfoGet(int chipRegister, EBOX_UNIT_HANDLE *chip, uint32_t *value, int lock) {
  if (chipRegister == 0 || !chip || !value) return 0;
  const auto read = chip->operations.ReadGpio;
  if (!read) return RECORD(kErrNotOffered), 0;
  return Alone(
      chip, lock, [&] { return read(chip, static_cast<uint32_t>(chipRegister), value); }, "Read GPIO fail");
}

int TEBOEBoxGPIOInfoSet(int, EBOX_UNIT_HANDLE *chip, uint32_t value, int lock) {
  if (!chip) return 0;
  const auto write = chip->operations.WriteGpio;
  if (!write) return RECORD(kErrNotOffered), 0;
  return Alone(
      chip, lock, [&] { return write(chip, value); }, "Write GPIO fail");
}
