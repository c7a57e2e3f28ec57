// The file that holds the power-on and the power-off schedule.
#pragma once

#include <tebosdk/external.h>

#include <optional>
#include <string_view>
#include <vector>

#include "common/turn.h"

inline constexpr char kPowerSchedule[] = "/etc/power_sched.conf";
inline constexpr char kPowerOnSection[] = "Power On schedule";
inline constexpr char kPowerOffSection[] = "Power Off schedule";

// Held from before the schedules are read until the BIOS and the Super I/O chip have what follows from them: the last
// process that writes there has read the newest ones.
struct PowerOnLock : Turn {
  explicit PowerOnLock(Place caller = Here()) : Turn(kPowerSchedule + std::string(".bios"), 30, caller) {}
};

// The entries of a section in the file's text; nothing when it has no such section.
std::optional<std::vector<SCHEDULE_ENTRY>> ParsePowerSchedule(std::string_view text, const char *section);
