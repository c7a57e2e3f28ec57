#pragma once

#include <tebosdk/wins.h>

#include "common/common.h"
#include "common/samba_global.h"
