// What the md driver tells about all arrays at once.
#pragma once

#include <stdint.h>

#include <optional>
#include <string>
#include <vector>

#include "common/failure.h"

struct MdStat {
  std::string name;      // "md2"
  std::string action;    // "recovery", "resync", "reshape" or "check"; empty when nothing runs or waits
  bool waits;            // for its turn or for the first write
  uint64_t done, total;  // in KiB; 0 while it waits
};

// An entry for each array, none without the driver; nothing when the table can't be read, which is recorded.
std::optional<std::vector<MdStat>> ReadMdStat(Place caller = Here());
