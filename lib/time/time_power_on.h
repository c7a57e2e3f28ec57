// The hours at which the machine switches itself on.
#pragma once

#include "common/failure.h"

// The BIOS has them in its own time: it gets them again once the zone, or winter and summer time, may have changed. Callers
// have no locks.
void KeepPowerOnTimes(Place caller = Here());
