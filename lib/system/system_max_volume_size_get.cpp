#include "common/common.h"

#include <tebosdk/system.h>

// Memory sets no limit to the size of a volume here.
int TLIBGetMaxVolumeSize() { return RECORD(kErrNotSupported); }
