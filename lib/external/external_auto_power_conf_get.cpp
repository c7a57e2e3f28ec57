#include "common/common.h"

#include "external/external_power_schedule.h"

// An entry is stored as one number, its fields from the high byte down.
static SCHEDULE_ENTRY ParseEntry(const std::string &line) {
  const auto value = static_cast<uint32_t>(strtoul(line.c_str(), nullptr, 10));
  return {static_cast<uint8_t>(value >> 24), static_cast<uint8_t>(value >> 16), static_cast<uint8_t>(value >> 8),
          static_cast<uint8_t>(value)};
}

std::optional<std::vector<SCHEDULE_ENTRY>> ParsePowerSchedule(std::string_view text, const char *section) {
  std::optional<std::vector<SCHEDULE_ENTRY>> entries;
  bool inside = false;
  for (std::string_view piece : Split(text, "\n")) {
    const std::string line(piece);
    if (line[0] == '[') {
      inside = !entries && TLIBCIFileMatchSection(line.c_str(), section) == 1;
      if (inside) entries.emplace();
    } else if (inside && isdigit(static_cast<unsigned char>(line[0]))) {
      entries->push_back(ParseEntry(line));
    }
  }
  return entries;
}

int TEBOAutoPowerConfGet(int which, int max, SCHEDULE_ENTRY *entries) {
  const AsRoot root;
  if (INVALID(!entries || max < 0)) return -1;
  const auto text = ReadFile(kPowerSchedule);
  if (!text) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  const auto stored = ParsePowerSchedule(*text, which == 0 ? kPowerOnSection : kPowerOffSection);
  if (!stored) return RECORD(kErrSectionAbsent);
  const size_t count = std::min(stored->size(), static_cast<size_t>(max));
  std::copy_n(stored->begin(), count, entries);
  return static_cast<int>(count);
}
