// What the members of an array can't read. The md driver notes it and goes on: a rebuild is over, and the array normal, though
// what lies there is lost.
#pragma once

#include <stdint.h>
#include <tebosdk/raid.h>

#include <map>
#include <optional>
#include <set>
#include <string>

#include "common/failure.h"

inline constexpr int kStripeKiB = 4;  // of each member: what the driver reads and notes at a time

// By the members' paths, counted from the beginning of their data. Nothing, recorded, when that can't be told.
using BadStripes = std::map<std::string, std::set<uint64_t>>;
std::optional<BadStripes> ReadBadStripes(const RAID_INFO &raid, Place caller = Here());

// -1, recorded for the caller, when more members than may fail can't read one stripe: a reshape would stop there for ever, and
// with it all that reads the array.
int RefuseLostStripes(const RAID_INFO &raid, Place caller = Here());
