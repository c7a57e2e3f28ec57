#include "common/common.h"

#include <tebosdk/fs.h>

void FSInfoFree(FS_INFO *info) { free(info); }
