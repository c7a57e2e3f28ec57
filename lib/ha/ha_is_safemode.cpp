#include "common/common.h"

#include <tebosdk/ha.h>

int TEBOHAIsSafemode() { return TLIBCFileExist("/var/lib/ha/ha.safemode.info"); }
