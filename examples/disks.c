/* Lists the machine's disks. */
#include <tebosdk/disk.h>

#include "example.h"

/* Fetches the disks as a linked list and prints one table row for each, with small helpers turning
   codes into words. Place and Size return static buffers of their own, so one printf may use both,
   but a second call of the same helper would overwrite the first text. The list is freed after the
   last row. */
static const char *Place(const DISK_INFO *disk) {
  static char text[32];
  int unit, slot;
  switch (disk->path.container) {
    case DISK_CONTAINER_INTERNAL:
      snprintf(text, sizeof text, "bay %d", disk->path.disk);
      return text;
    case DISK_CONTAINER_EUNIT:
      if (DiskGetLocation(&disk->path, disk->device, &unit, &slot) < 0) return "a unit";
      snprintf(text, sizeof text, "unit %d, bay %d", unit, slot);
      return text;
    case DISK_CONTAINER_ESATA:
      return "eSATA";
    case DISK_CONTAINER_CACHE:
      return "cache slot";
    default:
      return "USB";
  }
}

static const char *Kind(const char *device) {
  /* Three answers: negative means unknown and shows "-", 0 is rotating, anything else is SSD. */
  const int ssd = TEBODiskIsSSD(device);
  return ssd < 0 ? "-" : ssd ? "SSD" : "rotating";
}

int main(void) {
  DISK_LIST *disks;
  if (DiskInfoEnum(NULL, &disks) < 0) return Fail("The disks can't be listed");
  const char *row = "%-5s  %-14s  %-16s  %-20s  %7s  %-8s  %s\n";
  printf(row, "DISK", "PLACE", "MODEL", "SERIAL NUMBER", "SIZE", "KIND", "TEMPERATURE");
  for (const DISK_LIST *each = disks; each; each = each->next) {
    const DISK_INFO *disk = each->info;
    const char *name = disk->device + 5; /* after "/dev/" */
    /* A disk being erased gets a short row, and its serial number and kind are not queried. */
    if (disk->secureErasing) {
      printf("%-5s  %-14s  is being erased\n", name, Place(disk));
      continue;
    }
    char serial[32] = "-", temperature[16] = "-";
    DiskSerialGet(disk->device, serial, sizeof serial);
    /* A negative reading keeps the "-"; 0 is a real temperature and is printed. */
    if (disk->temperature >= 0) snprintf(temperature, sizeof temperature, "%d °C", disk->temperature);
    printf(row, name, Place(disk), disk->model, serial, Size(disk->size), Kind(disk->device), temperature);
  }
  DiskInfoEnumFree(disks);
  return 0;
}
