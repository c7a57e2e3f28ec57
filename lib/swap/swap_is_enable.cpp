#include "common/common.h"

#include <tebosdk/swap.h>

#include "common/kernel/mounts.h"

int TEBOIsSwapEnable(const char *path) {
  const AsRoot root;
  if (!path) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  const std::string table = ReadFile("/proc/swaps").value_or("");
  const Heap<char> resolved(realpath(path, nullptr));  // a volume's device has more than one name
  for (const std::string_view line : Split(std::string_view(table), "\n")) {
    std::string place = DecodeField(Split(line).front());
    if (!place.starts_with('/')) continue;  // the titles
    constexpr std::string_view kDeleted = " (deleted)";
    if (place.ends_with(kDeleted)) place.resize(place.size() - kDeleted.size());
    if (place == path || (resolved && place == resolved.get())) return 1;
    if (!strchr(path, '/') && strcmp(BaseName(place), path) == 0) return 1;
  }
  return 0;
}
