#include "common/common.h"

#include <tebosdk/time.h>

#include "time/time_zone_internal.h"

int GiveZoneText(std::string_view text, char *buffer, int size, int *length, int success) {
  *length = static_cast<int>(text.size());
  if (!buffer && size == 0) return 0;
  return CopyText(buffer, static_cast<size_t>(size), text) ? success : RECORD(kErrFailure);
}

int TEBOZoneEnum(char **zones, int size, int *needed) {
  const AsRoot root;
  if (INVALID(!needed || size < 0 || (size > 0 && !zones))) return -1;
  const auto table = ReadFile(kZoneDescriptions);
  if (!table) return RECORD(kErrOpen);
  std::vector<std::string_view> names;
  size_t bytes = 1;  // for the end of the list
  for (std::string_view line : Split(*table, "\n")) {
    if (line.find('=') == std::string_view::npos) continue;
    names.push_back(line.substr(0, line.find_first_of("= ")));
    bytes += names.back().size() + 1;
  }
  const size_t pointers = (names.size() + 1) * sizeof(char *);
  *needed = static_cast<int>(pointers + bytes);
  if (!zones) return 0;
  if (size < *needed) return RECORD(kErrFailure);
  char *text = reinterpret_cast<char *>(zones) + pointers;
  for (std::string_view name : names) {
    *zones++ = text;
    text = std::copy(name.begin(), name.end(), text);
    *text++ = '\0';
  }
  *zones = nullptr;
  return static_cast<int>(names.size());
}

int TEBOZoneDesc(const char *zone, char *description, int size, int *length) {
  const AsRoot root;
  if (INVALID(!zone || !length || size < 0 || (size > 0 && !description))) return -1;
  const auto text = KeyValue(kZoneDescriptions, zone);
  return text ? GiveZoneText(*text, description, size, length, 1) : RECORD(kErrKeyAbsent);
}

int TEBOZoneGet(char *zone, int size, int *length) {
  const AsRoot root;
  if (INVALID(!length || size < 0 || (size > 0 && !zone))) return -1;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5);
  if (!lock) return RECORD(kErrLock);
  const auto name = KeyValue(kSettings, "timezone");
  return name ? GiveZoneText(*name, zone, size, length, 0) : RECORD(kErrFailure);
}

int TEBOZoneIsDayLightSaving(int *flag) {
  const AsRoot root;
  if (!flag) return FAIL(kErrBadParameter, "TEBOZoneIsDayLightSaving: parameter error");
  const auto utc = KeyValue(kClock, "UTC");
  if (!utc) return FAIL(kErrKeyAbsent, "TEBOZoneIsDayLightSaving: fail to get UTC");
  *flag = strcasecmp(utc->c_str(), "true") == 0;
  return 0;
}
