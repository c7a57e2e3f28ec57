#pragma once

#include <string>
#include <string_view>

// The system image brings the zones offered to users: a compiled file for each, their descriptions and their short forms.
inline constexpr char kZones[] = "/usr/share/zoneinfo/Timezone";
inline constexpr char kZoneDescriptions[] = "/usr/share/zoneinfo/Timezone/tztable";
inline constexpr char kShortZones[] = "/usr/share/zoneinfo/Timezone/tzlist";
inline constexpr char kClock[] = "/etc/sysconfig/clock";

// Answers a question for a text that may first ask for its length: the result on success, 0 for a length, or -1.
int GiveZoneText(std::string_view text, char *buffer, int size, int *length, int success);
