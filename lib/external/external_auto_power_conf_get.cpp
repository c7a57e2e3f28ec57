#include "common/common.h"

#include "external/external_power_schedule.h"

// An entry is stored as one number, its fields from the high byte down.
static SCHEDULE_ENTRY ParseEntry(const std::string &line) {
  const auto value = static_cast<uint32_t>(strtoul(line.c_str(), nullptr, 10));
  return {static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8),
          static_cast<uint8_t>(value)};
}

int TEBOAutoPowerConfGet(int which, int max, SCHEDULE_ENTRY *entries) {
  if (INVALID(!entries || max < 0)) return -1;
  const auto text = ReadFile(kPowerSchedule);
  if (!text) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  const char *wanted = which == 0 ? kPowerOnSection : kPowerOffSection;
  bool inside = false, found = false;
  int count = 0;
  for (std::string_view piece : Split(*text, "\n")) {
    const std::string line(piece);
    if (line[0] == '[') {
      inside = !found && TLIBCIFileMatchSection(line.c_str(), wanted) == 1;
      found = found || inside;
    } else if (inside && count < max && isdigit(static_cast<unsigned char>(line[0]))) {
      entries[count++] = ParseEntry(line);
    }
  }
  return found ? count : RECORD(kErrSectionAbsent);
}
