// What can be told of a file system's growth without growing it.
#include "common/common.h"

#include <linux/fs.h>
#include <sys/ioctl.h>
#include <tebosdk/system.h>

#include "fs/fs_internal.h"

namespace {

enum Question { kOnline = 1, kExpansible = 2, k64bit = 3, kMetaBg = 4 };

constexpr uint64_t kBlockGroup = 8 << 20;  // less than that is too little to add one

}  // namespace

int TEBOVolDevSize(const char *device, uint64_t *sectors) {
  const AsRoot root;
  if (!device || !sectors) return RECORD(kErrBadParameter);
  *sectors = 0;
  uint64_t bytes = 0;
  const Fd disk = Open(device, O_RDONLY);
  if (!disk) return FAIL(kErrOpen, "Failed to open device = %s , errno=%m", device);
  if (ioctl(disk.Get(), BLKGETSIZE64, &bytes) != 0)
    return FAIL(kErrIoctl, "Failed to get size of device : %s , errno=%m", device);
  *sectors = bytes >> 9;
  return 0;
}

int FSResizeQuery(const char *device, int question) {
  const AsRoot root;
  if (!device || !*device || question < kOnline || question > kMetaBg) return RECORD(kErrBadParameter);
  const auto super = ReadExtSuper(device);
  uint64_t sectors;
  if (!super) return -1;
  if (question == kOnline) return 0;  // the kernel grows them all
  if (question == kExpansible)
    return TEBOVolDevSize(device, &sectors) == 0 && sectors << 9 >= super->Size() + kBlockGroup ? 0 : -1;
  return (question == k64bit ? super->is64bit : super->isMetaBg) ? 0 : -1;
}

int FSCheckMetabgFeature(const char *device) { return FSResizeQuery(device, kMetaBg); }
int FSCheck64bitFeature(const char *device) { return FSResizeQuery(device, k64bit); }

int TEBOVolExpansible(const char *device) {
  const int type = TEBOFSTypeGetFromDisk(device);
  if (type == FS_BTRFS) return TEBOBtrfsResizeQuery(device);
  if (type == FS_EXT3 || type == FS_EXT4) return FSResizeQuery(device, kExpansible);
  return type == FS_ZFS ? 0 : FAILED_BY("device %s with fs %d not support resize.", device ? device : "(null)", type);
}

int TEBOFSReserveSpaceForOnlineResizeGet(const char *device, uint64_t *blocks) {
  const AsRoot root;
  if (!device || !blocks) return RECORD(kErrBadParameter);
  const auto super = ReadExtSuper(device);
  if (!super) return FAILED_BY("Get reserved GDT value failed.");
  *blocks = super->reservedGdtBlocks;
  return 0;
}

int FSOnlineResizable(const char *device) {
  const int type = TEBOFSTypeGetFromDisk(device);
  if (TEBOKernelVersionCheck(3, 2, 30) == 1)
    return type != FS_BTRFS && type != FS_ZFS && FSResizeQuery(device, kOnline) != 0;
  uint64_t reserved;
  return FSResizeQuery(device, kOnline) != 0 || TEBOFSReserveSpaceForOnlineResizeGet(device, &reserved) < 0 ||
         reserved == 0;
}
