/*
 * Returns 1 when the array_state of an array begins with "clean", 0 for another state such as
 * "active", and -1 when it can't be read.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

int TLIBRaidCheckActive(const char *mdPath) {
  const AsRoot root;
  const int number = RaidNumber(mdPath);
  if (number < 0) return -1;
  const std::string path = RaidAttribute(number, "array_state");
  const auto state = ReadFile(path);
  if (!state) return RECORD(kErrOpen);
  if (state->empty()) return FAIL(kErrRead, "Fail to get result from [%s]", path.c_str());
  return state->starts_with("clean");
}
