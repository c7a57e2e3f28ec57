#include "common/common.h"

#include "volume/volume_internal.h"

namespace {

int WhyNot(const MOUNT_VOL_INFO &volume, uint64_t size) {
  if (!volume.mounted) return VOLUME_NOT_MOUNTED;
  return (volume.writable ? 0 : VOLUME_READ_ONLY) | (volume.total < size ? VOLUME_TOO_SMALL : 0);
}

bool FindOnUsb(uint64_t size, MOUNT_VOL_INFO *info, int *reasons) {
  const Volumes volumes(TEBOMountVolAllEnum(0, VOLUME_LOC_USB, 0));
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next) {
    GiveVolume(*volume, info);
    const int why = WhyNot(*volume, size);
    if (why == 0) return *reasons = 0, true;
    *reasons |= why;
  }
  return false;
}

}  // namespace

int VolumeAvailGet(uint64_t size, MOUNT_VOL_INFO *info, int *reasons, int flags) {
  if (!info || !reasons) return RECORD(kErrBadParameter);
  *reasons = 0;
  if (TLIBCSupportGet("support_usb_volume") && FindOnUsb(size, info, reasons)) return 1;
  const auto rows = ReadVolumeTable(VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT);
  if (!rows) return -1;
  if (!*rows) return *reasons = VOLUME_NONE, 0;
  *reasons = 0;
  const auto mounted = MountedAt(rows->get());
  size_t index = 0;
  for (const VOLUME_TABLE_ROW *row = rows->get(); row; row = row->next, index++) {
    if (!(flags & 1) && TEBOVolumeIsUsedByGlusterFs(row->path) == 1) continue;
    MOUNT_VOL_INFO volume;
    if (DescribeVolume(*row, mounted[index].get(), &volume) < 0) return -1;
    GiveVolume(volume, info);
    int why = WhyNot(volume, size);
    if (row->status == 2 && volume.mounted) why = (why & ~VOLUME_READ_ONLY) | VOLUME_CRASHED;
    if (row->task == 2) why |= VOLUME_IS_BUILDING;
    if (why == 0) return *reasons = 0, 1;
    *reasons |= why;
  }
  return 0;
}
