/*
 * Reads the first sector of a disk to tell an MBR from a GPT, and to tell whether a partition is
 * an extended one.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "partition/partition_internal.h"

// The MBR type byte of partition 1 to 4.
static int TypeOffset(int number) { return 434 + 16 * number; }

int PartitionTableTypeGet(const char *disk, int *kind) {
  constexpr unsigned char kGpt = 0xEE;
  if (INVALID(!disk || !kind)) return -1;
  unsigned char sector[512];
  if (TEBOReadOneSectorFromDev(disk, 0, sector) < 0)
    return FAILED("TEBOReadOneSectorFromDev failed. szDevPath=[%s], errno=[0x%04X]", disk, TLIBCErrGet());
  *kind = sector[510] == 0x55 && sector[511] == 0xAA ? PARTITION_TABLE_MSDOS : PARTITION_TABLE_NONE;
  // A GPT disk carries the 55 AA signature too, for its protective MBR; an entry of type EE tells
  // them apart. The entries' type bytes are at 450, 466, 482 and 498.
  for (int number = 1; *kind == PARTITION_TABLE_MSDOS && number <= 4; number++)
    if (sector[TypeOffset(number)] == kGpt) *kind = PARTITION_TABLE_GPT;
  LOG(LOG_ERR, "pTable %d", *kind);
  return 0;
}

int PartitionIsExtended(const char *partition) {
  if (INVALID(!partition)) return 0;
  DISK_PATH path;
  char disk[128];
  unsigned char sector[512];
  if (DiskPathParse(partition, &path) < 0 || path.partition < 1 || path.partition > 4) return 0;
  if (DiskPartitionNumRemove(partition, disk, sizeof disk) < 0) return 0;
  if (TEBOReadOneSectorFromDev(disk, 0, sector) < 0) return FAILED_BY("Failed to read. %s", disk), 0;
  const int type = sector[TypeOffset(path.partition)];
  // Without the top bit, 85 counts as 05. An EE in entry 1 means a GPT.
  return sector[TypeOffset(1)] != 0xEE && (type == 0x0F || (type & 0x7F) == 0x05);
}
