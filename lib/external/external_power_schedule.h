// The file that holds the power-on and the power-off schedule.
#pragma once

#include <tebosdk/external.h>

inline constexpr char kPowerSchedule[] = "/etc/power_sched.conf";
inline constexpr char kPowerOnSection[] = "Power On schedule";
inline constexpr char kPowerOffSection[] = "Power Off schedule";
