#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

namespace {

// A cylinder, head and sector address as one number. The cylinder's high bits share the sector's byte.
int Address(const unsigned char *chs) {
  const int cylinder = (chs[1] & 0xC0) << 2 | chs[2];
  return cylinder * 16384 + chs[0] * 64 + (chs[1] & 0x3F);
}

bool IsPartitionEntry(const unsigned char *entry) {
  if ((entry[0] & ~0x80) != 0 || Address(entry + 1) > Address(entry + 5)) return false;
  for (const TEBO_PART_TYPE *type = PartType; type->name; type++)
    if (type->id == entry[4]) return true;
  return false;
}

bool IsBootSector(const unsigned char *sector) {
  if (sector[0] != 0xEB || sector[2] != 0x90) return false;
  const auto holds = [sector](int offset, const char *name) {
    return memcmp(sector + offset, name, strlen(name)) == 0;
  };
  return (sector[1] == 0x3C && holds(54, "FAT16")) || (sector[1] == 0x58 && holds(82, "FAT32")) ||
         (sector[1] == 0x52 && holds(3, "NTFS"));
}

// Tools leave zeros there in the boot sector of a disk without partitions, which would pass for empty entries.
bool HasPartitionTable(const unsigned char *entries) {
  return IsPartitionEntry(entries) && std::any_of(entries, entries + 64, [](unsigned char byte) { return byte != 0; });
}

}  // namespace

int TEBOIsUSBDiskFATNoPartition(const char *disk) {
  unsigned char sector[512];
  if (INVALID(!disk) || TEBOReadOneSectorFromDev(disk, 0, sector) < 0) return 0;
  if (sector[510] != 0x55 || sector[511] != 0xAA) return 0;
  return !HasPartitionTable(sector + 446) && IsBootSector(sector);
}
