#pragma once

#include <tebosdk/quota.h>

#include "common/failure.h"

// Runs a command of the kernel's quotas on a device; 0, or -1 recorded for the caller.
int QuotaControl(int command, const char *device, uint32_t id, void *data, Place caller = Here());

// The user's number; nothing, recorded, when there is no such user.
std::optional<uint32_t> UserNumber(const char *name, Place caller = Here());
