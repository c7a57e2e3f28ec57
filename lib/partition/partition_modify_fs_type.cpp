/*
 * Sets the type of one partition to suit its file system: b for 0, 83 for 1 and 2.
 */
#include "common/common.h"

#include "partition/partition_internal.h"

int TEBOPartitionModifyPartitionFSType(const char *device, int number, int fileSystem) {
  constexpr int kVfat = 0, kExt4 = 2, kLast = 12;
  if (!device || fileSystem < 0 || fileSystem > kLast)
    return FAIL(kErrBadParameter, "bad parameter, device:%s, type:%d", device ? device : "NULL", fileSystem);
  // Numbers 3 to 12 pass the range check and are refused here.
  if (fileSystem > kExt4) return FAIL(kErrBadParameter, "Unknow filesystem type:%d", fileSystem);
  return RunPartitionTool(device, {Format("-N%d", number), fileSystem == kVfat ? "-tb" : "-t83"}) == 0 ? 0 : -1;
}
