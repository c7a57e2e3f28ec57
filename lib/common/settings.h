// The settings of the machine and the defaults of its model: flat files of keys and quoted values.
#pragma once

#include <optional>
#include <string>

#include "common/failure.h"

inline constexpr char kSettings[] = "/etc/teboinfo.conf";
inline constexpr char kDefaults[] = "/etc.defaults/teboinfo.conf";

// The value of a key file's key; nothing when it is absent or empty. The error record stays as it was.
std::optional<std::string> KeyValue(const char *path, const char *key);

// Writes a key of /etc/teboinfo.conf; 0, or -1 recorded for the caller. No value: the key goes.
[[nodiscard]] int SetSetting(const char *key, const std::optional<std::string> &value, Place caller = Here());
