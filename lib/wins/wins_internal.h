#pragma once

#include <tebosdk/wins.h>

#include "common/common.h"

inline constexpr char kSambaConf[] = "/usr/tebo/etc/smb.conf";

// A key of the [global] section; nothing when it is absent or empty. The error record stays as it was.
std::optional<std::string> SambaGlobal(const char *key);
