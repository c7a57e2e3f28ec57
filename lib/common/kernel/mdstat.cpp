/*
 * Turns the md driver's status table into one record for each array, with the progress of a
 * running or waiting action.
 */
#include "common/common.h"

#include <inttypes.h>

#include "common/kernel/mdstat.h"

// "[==>..]  recovery = 43.5% (26112/59392) finish=0.1min" or "resync=DELAYED", in a line below the array's.
static void ReadSync(const std::string &line, MdStat &array) {
  for (const char *action : {"recovery", "resync", "reshape", "check"}) {
    const size_t start = line.find(action);
    if (start == std::string::npos) continue;
    const size_t numbers = line.find("% (", start);
    array.action = action;
    // "resync=DELAYED" has no numbers, so it waits; "43.5% (26112/59392)" sets done to 26112 and
    // total to 59392.
    array.waits = numbers == std::string::npos;
    if (!array.waits) sscanf(line.c_str() + numbers, "%% (%" SCNu64 "/%" SCNu64 ")", &array.done, &array.total);
    return;
  }
}

std::optional<std::vector<MdStat>> ReadMdStat(Place caller) {
  const auto text = ReadFile("/proc/mdstat");
  std::vector<MdStat> arrays;
  if (!text && errno == ENOENT) return arrays;
  if (!text) return FAIL_AT(caller, kErrOpen, "Failed to open /proc/mdstat, errno=%m");
  for (const std::string_view line : Split(*text, "\n")) {
    // A line that starts with "md" opens a record, and indented lines add to the latest one.
    // Others, such as "Personalities", are dropped.
    if (line.starts_with("md"))
      arrays.push_back({std::string(line.substr(0, line.find(' '))), {}, false, 0, 0});
    else if (!arrays.empty() && (line.starts_with(' ') || line.starts_with('\t')))
      ReadSync(std::string(line), arrays.back());
  }
  return arrays;
}
