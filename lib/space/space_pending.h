// Declared here until the functions are written: their public declarations take the place of these.
#pragma once

#include <tebosdk/space.h>

extern "C" {
int TEBOSpaceBlockInit(const SPACE_BLOCK_INIT_IN *request, TEBO_BLOCK *block);
int TEBOSpaceDiskInit(SPACE_DISK_INPUT *request, PTLIBSZLIST *partitions, SPACE_PARTITION_LIST **list);
}
