#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/fs.h>
#include <tebosdk/usb.h>

#include "volume/volume_external.h"

int MountAgain(const char *disk, const EXT_PART_VOL_INFO &partition, bool isUsb) {
  const int portType = isUsb ? EXTERNAL_USB_DEVICE : EXTERNAL_SATA_DEVICE, wanted = std::max(partition.number, 0);
  int number;
  const auto layout = std::make_unique<DISK_PARTITIONS_LAYOUT>();
  if (TEBOIDevGetPostfixNumber(disk, &number, portType) < 0 || DiskPartitionsLayoutGet(disk, layout.get()) < 0)
    return FAILED("%s is not mounted again", partition.path);
  DISK_PARTITION *const end = layout->partitions + layout->count;
  DISK_PARTITION *const found =
      std::find_if(layout->partitions, end, [wanted](const DISK_PARTITION &each) { return each.number == wanted; });
  if (found == end) return FAIL(kErrNotFound, "%s has no partition %d", disk, wanted);
  const bool isOneOfSeveral = std::string_view(partition.path).ends_with(Format("-%d", wanted));
  return TLIBVolumeExternalPartMount(found, TEBOFSTypeGetFromDisk(found->path), !isOneOfSeveral, number, portType);
}
