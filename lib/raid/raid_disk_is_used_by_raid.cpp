#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "raid/raid_internal.h"

// The number of the array that a device is a member of; -1 for none, which may be only because it can't be read.
static int ArrayOf(const char *device, bool *isReadable) {
  RAID_SB sb;
  const int found = access(device, F_OK) == 0 ? RAIDSBGet(device, &sb) : 0;
  if (found < 0) *isReadable = false;
  if (found != 1) return -1;
  const int number = RaidNumber(sb.mdPath);
  if (number < 0) LOG(LOG_ERR, "Failed to sscanf [%s], errno=%m", sb.mdPath);
  return number;
}

int RAIDDiskIsUsedByRAID(const char *disk, int *number) {
  constexpr int kFirstOfExpansionUnits = 101;
  if (INVALID(!disk)) return -1;
  int found = -1;
  bool isReadable = true;
  for (const int partition : {3, 5}) {  // the data partition, or the first of several
    char device[128];
    if (found < 0 && TEBODiskDevicePartitionPathGet(disk, partition, device, sizeof device) == 0)
      found = ArrayOf(device, &isReadable);
  }
  if (found < 0 && !BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), nullptr)) {
    found = ArrayOf(disk, &isReadable);
    if (found < kFirstOfExpansionUnits) found = -1;
  }
  if (found < 0) return isReadable ? 0 : -1;  // an unreadable disk may belong to any
  if (number) *number = found;
  return 1;
}
