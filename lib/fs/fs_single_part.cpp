// One partition of an external disk, unmounted to be formatted and mounted again.
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/fs.h>
#include <tebosdk/usb.h>
#include <tebosdk/volume.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"

int TEBOSinglePartMount(const char *disk, int partition, int type, int portType) {
  const AsRoot root;
  if (!disk || partition < 1 || type >= FS_TYPE_COUNT) return RECORD(kErrBadParameter);
  const ExternalTables *tables = TablesOfPort(portType);
  if (!tables) return FAIL(kErrPortType, "DISK_PORT_TYPE unsupported %d", portType);
  const char *const kind = IsUsbPort(portType) ? "USB" : "ESATA";
  const auto layout = std::make_unique<DISK_PARTITIONS_LAYOUT>();
  if (DiskPartitionsLayoutGet(disk, layout.get()) < 0) return FAILED("mount usb disk %s failed.", disk);
  DISK_PARTITION *const end = layout->partitions + layout->count;
  DISK_PARTITION *const found = std::find_if(
      layout->partitions, end, [partition](const DISK_PARTITION &each) { return each.number == partition; });
  if (found == end) return FAIL(kErrNotFound, "%s has no partition %d", disk, partition);
  const auto guid = OwnKeyValue(tables->guids, disk);
  if (!guid) return FAIL(kErrKeyAbsent, "Failed to Get Device GUID from %s [%s]", tables->guids, disk);
  int number;
  if (TEBOExternalRegisterPostFixNumber(disk, &number, nullptr, 0, 0, portType) < 0)
    return FAILED_BY("TEBOExternalRegisterPostFixNumber failed.");
  if (TLIBVolumeExternalPartMount(found, type, 0, number, portType) < 0)
    return FAILED_BY("Failed to Mount %s Device :%s After Format", kind, found->path);
  return 0;
}

int TEBOSinglePartUnMount(const char *disk, int partition) {
  if (!disk || partition < 1) return RECORD(kErrBadParameter);
  const bool isUsb = IsUsbPort(TEBODiskPortCheck(disk));
  const int usbVolumes = isUsb ? TLIBCSupportGet("support_usb_volume") : 0;
  const auto volumes = std::make_unique<EXT_DISK_VOL_INFO>();
  if (const int result = TEBODiskDevPartsGetVolInfo(disk, volumes.get(), isUsb)) return result;
  for (int i = 0; i < volumes->count; i++) {
    EXT_PART_VOL_INFO &volume = volumes->parts[i];
    if (volume.number == partition && TLIBVolumeExternalPartUnmount(disk, &volume, 1, isUsb, 1, usbVolumes) != 0)
      return FAILED_BY("Failed to Unmount %s Device, %s Partition %d After Format", isUsb ? "USB" : "ESATA", disk,
                       partition);
  }
  return 0;
}
