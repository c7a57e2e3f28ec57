#include "common/common.h"

#include <inttypes.h>
#include <linux/fs.h>
#include <sys/ioctl.h>
#include <tebosdk/disk.h>
#include <tebosdk/ha.h>
#include <tebosdk/partition.h>

#include "common/spaces/layouts.h"
#include "space/space_internal.h"

namespace {

// Another machine that mirrors this one may have smaller disks.
uint64_t UsableSectors(const char *disk) {
  uint64_t sectors;
  if (DiskSizeGet(disk, &sectors) != 1) return 0;
  const uint64_t peer = TEBOHAIsRunning() ? TEBOHAGetPartitionSizeDL(disk, 0) : 0;
  if (peer == 0 || peer >= sectors) return sectors;
  LOG(LOG_ERR, "Change the ullDiskSize from %" PRIu64 " => %" PRIu64 ".", sectors, peer);
  return peer;
}

}  // namespace

uint64_t TEBOSpaceDiskReservedSizeGet(const SPACE_DISK_RESERVE *request) {
  constexpr uint64_t kAlignment = 32;
  if (!request) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  int layout = request->layout ? *request->layout : 0;
  if (request->parts & SPACE_RESERVE_SYSTEM && !request->layout && PartitionLayoutGet(&layout) < 0)
    return FAILED("Failed to get layout partition, errno=0x%X", TLIBCErrGet()), 0;
  if (request->parts & SPACE_RESERVE_ALIGNMENT && request->diskSize == 0)
    return FAIL(kErrBadParameter, "Bad parameters"), 0;
  uint64_t sectors = 0;
  if (request->parts & SPACE_RESERVE_GAP) sectors += kBeforeLogical;
  if (request->parts & SPACE_RESERVE_SYSTEM) sectors += SystemSectors(layout);
  if (request->parts & SPACE_RESERVE_ALIGNMENT) sectors += request->diskSize % kAlignment;
  return sectors;
}

int TEBOSpaceDiskSizeEnum(PTLIBSZLIST disks, int layout, SPACE_DISK_SIZE **sizes) {
  if (!disks || !sizes || *sizes) return FAIL(kErrBadParameter, "Bad parameters");
  const auto count = static_cast<size_t>(disks->count);
  Heap<SPACE_DISK_SIZE> found(static_cast<SPACE_DISK_SIZE *>(calloc(std::max<size_t>(count, 1), sizeof **sizes)));
  if (!found) return FAIL(kErrNoMemory, "Failed to alloc for disk size, errno=%m");
  for (size_t i = 0; i < count; i++) {
    SPACE_DISK_SIZE &disk = found.get()[i];
    disk.size = UsableSectors(disks->items[i]);
    if (disk.size == 0) return FAIL(kErrNoDisk, "failed to get disk '%s' size", disks->items[i]);
    if (!CopyText(disk.disk, sizeof disk.disk, disks->items[i])) return RECORD(kErrNameTooLong);
    const SPACE_DISK_RESERVE alignment = {SPACE_RESERVE_ALIGNMENT, disk.size, &layout},
                             both = {SPACE_RESERVE_ALIGNMENT | SPACE_RESERVE_SYSTEM, disk.size, &layout};
    disk.alignedSize = disk.size - TEBOSpaceDiskReservedSizeGet(&alignment);
    disk.freeSize = disk.size - std::min(disk.size, TEBOSpaceDiskReservedSizeGet(&both));
  }
  *sizes = found.release();
  return disks->count;
}

int TEBOSpaceDevSizeGet(const char *path, uint64_t *bytes) {
  const AsRoot root;
  if (!path || !bytes) return FAIL(kErrBadParameter, "Bad parameters");
  const Fd device = Open(path, O_RDONLY);
  if (!device) return RECORD(kErrOpen);
  if (ioctl(device.Get(), BLKGETSIZE64, bytes) == 0) return 0;
  return FAIL(kErrIoctl, "Failed to get size of device : %s , errno = %m", path);
}

int TEBOSpaceDiskLimitCheck(PTLIBSZLIST disks, const SPACE_DISK_LIMIT *limit) {
  if (!limit) return FAIL(kErrBadParameter, "bad parameters");
  int count = 0;
  for (int i = 0; disks && i < disks->count; i++) {
    uint64_t sectors = 0;
    const bool isKnown = limit->size == 0 || DiskSizeGet(disks->items[i], &sectors) == 1;
    if (!isKnown) LOG(LOG_ERR, "Failed to get disk information '%s'", disks->items[i]);
    count += isKnown && sectors * 512 >= limit->size;
  }
  if (count < limit->least) {
    return FAIL(kErrBadParameter, "Disks is not enough for building : diskCount=%d, minimal: %d", count, limit->least);
  }
  if (static_cast<unsigned>(count) > static_cast<unsigned>(limit->most)) {
    return FAIL(kErrBadParameter, "Disks count is too much for building : diskCount=%d, maximal: %d", count,
                limit->most);
  }
  return 0;
}
