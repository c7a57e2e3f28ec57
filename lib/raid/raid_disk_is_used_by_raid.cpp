#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "raid/raid_internal.h"

// The number of the array that a device is a member of; -1 for none.
static int ArrayOf(const char *device) {
  RAID_SB sb;
  if (RAIDSBGet(device, &sb) != 1) return -1;
  const int number = RaidNumber(sb.mdPath);
  if (number < 0) LOG(LOG_ERR, "Failed to sscanf [%s], errno=%m", sb.mdPath);
  return number;
}

int RAIDDiskIsUsedByRAID(const char *disk, int *number) {
  constexpr int kFirstOfExpansionUnits = 101;
  if (INVALID(!disk)) return -1;
  int found = -1;
  for (const int partition : {3, 5}) {  // the data partition, or the first of several
    char device[128];
    if (found < 0 && TEBODiskDevicePartitionPathGet(disk, partition, device, sizeof device) == 0)
      found = ArrayOf(device);
  }
  if (found < 0 && !BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), nullptr)) {
    found = ArrayOf(disk);
    if (found < kFirstOfExpansionUnits) found = -1;
  }
  if (found < 0) return 0;
  if (number) *number = found;
  return 1;
}
