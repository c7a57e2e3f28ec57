#include "common/common.h"

#include <tebosdk/disk.h>

int TEBODiskScsiProtocolGet(const char *) { return 0; }
