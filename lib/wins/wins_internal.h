#pragma once

#include <tebosdk/wins.h>

#include "common/common.h"
#include "common/samba_global.h"

inline constexpr char kWorkgroupFile[] = "/usr/tebo/etc/private/workgroup";  // the domain's short name
