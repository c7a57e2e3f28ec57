/*
 * Reads what synchronisation an array is doing from the driver's sync_action and gives it as a
 * number.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int RAIDSyncStatusGet(int number, int *action) {
  const AsRoot root;
  if (INVALID(!action)) return -1;
  // The position in this table is the result, from 0 for "idle" to 6 for "recover", so reordering
  // the names or inserting one changes what callers get.
  constexpr const char *kActions[] = {"idle", "frozen", "reshape", "resync", "check", "repair", "recover"};
  const std::string path = RaidAttribute(number, "sync_action");
  const auto text = ReadFile(path);
  if (!text) return FAIL(kErrOpen, "open \"%s\" failed", path.c_str());
  if (text->empty()) return FAIL(kErrRead, "failed to get line from \"%s\"", path.c_str());
  const std::string_view line = Trim(*text);
  const auto *found = std::find_if(std::begin(kActions), std::end(kActions),
                                   [line](std::string_view name) { return name.starts_with(line); });
  if (found == std::end(kActions)) return RECORD(kErrMalformed);
  *action = static_cast<int>(found - kActions);
  return 0;
}
