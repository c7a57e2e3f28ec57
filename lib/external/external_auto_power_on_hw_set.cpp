#include "common/common.h"

#include "common/kernel/bios.h"
#include "common/local_time.h"

namespace {

// The minutes that the BIOS's clock, which runs in UTC, is ahead of local time.
int BiosOffset() { return static_cast<int>(-LocalTime(time(nullptr)).tm_gmtoff / 60); }

// Moves times of the week by some minutes: what leaves a day goes to the one before or after it.
void Shift(AUTO_POWERON_RECORD &record, int minutes) {
  constexpr int kDay = 24 * 60;
  for (int i = 0; i < record.count; i++) {
    auto &entry = record.entries[i];
    const int time = entry.hour * 60 + entry.minute + minutes + kDay;  // from the beginning of the day before
    const int days = time / kDay + 6;                                  // 6: the day before, 7: the same day
    entry.hour = static_cast<uint8_t>(time % kDay / 60);
    entry.minute = static_cast<uint8_t>(time % 60);
    int moved = 0;
    for (int day = 0; day < 7; day++)
      if (entry.days >> day & 1) moved |= 1 << (day + days) % 7;
    entry.days = static_cast<uint8_t>(moved);
  }
}

bool HoldsItsEntries(const AUTO_POWERON_RECORD &record) {
  return record.count >= 0 && record.count <= AUTO_POWERON_ENTRIES;
}

}  // namespace

int TEBOAutoPoweronHWSet(const AUTO_POWERON_RECORD *record) {
  const AsRoot root;
  if (INVALID(!record || !HoldsItsEntries(*record))) return -1;
  const Fd bios(OpenBiosDev());
  if (!bios) return RECORD(kErrOpen);
  AUTO_POWERON_RECORD converted = {record->count, record->enabled, {}};
  if (record->enabled) {
    std::copy_n(record->entries, record->count, converted.entries);
    Shift(converted, BiosOffset());
  }
  if (ioctl(bios.Get(), BIOS_POWERON_WRITE, &converted) < 0) return RECORD(kErrIoctl);
  TEBOHWExternalControl(record->enabled ? 0x5700 : 0x5701, 0, nullptr);
  return 0;
}

int TEBOAutoPoweronHWGet(AUTO_POWERON_RECORD *record) {
  const AsRoot root;
  if (INVALID(!record)) return -1;
  const Fd bios(OpenBiosDev());
  if (!bios) return RECORD(kErrOpen);
  AUTO_POWERON_RECORD read = {};
  if (ioctl(bios.Get(), BIOS_POWERON_READ, &read) < 0) return RECORD(kErrIoctl);
  if (!HoldsItsEntries(read)) return FAIL(kErrMalformed, "The BIOS claims %d power-on entries", read.count);
  Shift(read, -BiosOffset());
  *record = read;
  return 0;
}
