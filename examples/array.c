/* Builds a RAID 5 array out of the blank disks that are given, shows its state while it syncs, and takes it apart:
 * array /dev/sda ... */
#include <tebosdk/partition.h>
#include <tebosdk/raid.h>
#include <unistd.h>

#include "example.h"

/* Partitions each disk, collects the partition names in a list and creates the array from it. It
   then polls the array, printing one line a pass, until no rebuild is reported, and only then
   stops it. Any failing step ends the program through Fail. */
static const char kArray[] = "/dev/md2";

static void Show(const RAID_INFO *array) {
  const char *status = array->status == RAID_NORMAL     ? "normal"
                       : array->status == RAID_DEGRADED ? "degraded"
                                                        : "crashed";
  /* A total of 0 would divide by zero, so it gives 0; 50 done of 200 gives 25. */
  const double done = array->rebuild.total ? 100.0 * (double)array->rebuild.done / (double)array->rebuild.total : 0;
  printf("%s  RAID 5 over %d disks  %s  %s  ", array->path, array->raidDisks, Size(array->size), status);
  if (array->rebuild.state)
    printf("syncing %3.0f %%\n", done);
  else
    printf("in sync\n");
}

int main(int count, char **disks) {
  PTLIBSZLIST devices = TLIBCSzListAlloc(count);
  for (int i = 1; i < count; i++) {
    const PARTITION_SPEC data = {1, 0xfd, 2048, 200 * 2048};
    char partition[64];
    if (PartitionExec(1, disks[i], &data) < 0) return Fail(disks[i]);
    snprintf(partition, sizeof partition, "%s1", disks[i]);
    TLIBCSzListPush(&devices, partition);
  }
  /* The program's own name is counted too: three disks make count 4 and raidDevices 3. */
  const RAID_CREATE_INFO request = {
      .path = kArray, .level = RAID_5, .raidDevices = count - 1, .devices = devices, .resync = 1};
  if (RAIDCreate(&request) < 0) return Fail(kArray);
  TLIBCSzListFree(devices);

  /* Starting at 1 shows the array at least once, even when nothing is syncing. */
  for (int isSyncing = 1; isSyncing; sleep(1)) {
    RAID_INFO *array;
    if (RAIDInfoGet(kArray, &array) != 1) return Fail(kArray);
    Show(array);
    /* Taken before the record is freed, because the loop condition needs it afterwards. */
    isSyncing = array->rebuild.state != 0;
    RAIDInfoFree(array);
  }
  return RAIDStop(kArray) < 0 ? Fail(kArray) : 0;
}
