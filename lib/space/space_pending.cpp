// What is not written yet says that it is not supported. A real definition takes the place of the weak one here.
#include "common/common.h"

#include "space/space_pending.h"

#pragma GCC diagnostic ignored "-Wunused-parameter"
#define PENDING [[gnu::weak]]

PENDING int TEBOSpaceBlockInit(const SPACE_BLOCK_INIT_IN *request, TEBO_BLOCK *block) {
  return RECORD(kErrNotSupported);
}
PENDING int TEBOSpaceDiskInit(SPACE_DISK_INPUT *request, PTLIBSZLIST *partitions, SPACE_PARTITION_LIST **list) {
  return RECORD(kErrNotSupported);
}
