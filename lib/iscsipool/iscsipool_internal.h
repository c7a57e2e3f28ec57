// The files of an extent pool.
#pragma once

#include <tebosdk/fs.h>
#include <tebosdk/iscsikernel.h>
#include <tebosdk/iscsilun.h>
#include <tebosdk/iscsipool.h>

#include "common/common.h"
#include "common/iscsi/iscsi_lun_files.h"

inline constexpr uint64_t kPoolBlockAt = 64, kPoolCountersAt = 4096, kPoolMoreCountersAt = 4160;

// A block of metadata. Numbers have their lowest byte first.
class PoolBlock {
 public:
  template <std::unsigned_integral Number>
  PoolBlock &Put(size_t place, Number number) {
    for (size_t byte = 0; byte < sizeof number; byte++) bytes_[place + byte] = static_cast<uint8_t>(number >> 8 * byte);
    return *this;
  }
  uint64_t Get64(size_t place) const {
    uint64_t number = 0;
    for (size_t byte = sizeof number; byte-- > 0;) number = number << 8 | bytes_[place + byte];
    return number;
  }
  int Write(FILE *file, uint64_t offset);  // with its checksum
  int Read(FILE *file, uint64_t offset) { return TEBOiSCSIVAAIMetaFileRW(bytes_, file, offset, sizeof bytes_, 0); }

 private:
  uint8_t bytes_[64] = {};
};

struct PlacedBlock {
  uint64_t offset;
  PoolBlock block;
};
// Writes the metadata of a new file, the header last: what has a header is whole.
int PoolFillFile(const std::string &path, int kind, const uint8_t *id, const std::vector<PlacedBlock> &blocks,
                 Place caller = Here());

using PoolFs = Owned<FS_INFO, FSInfoFree>;
PoolFs PoolFsGet(const char *volume, Place caller = Here());  // none, recorded, where no volume is mounted

std::string PoolFile(const std::string &volume, const char *name);  // "/volume1/@EP/EP_TBL"
bool IsPoolWhole(const std::string &volume);  // its table, free list and data are there, and belong together

inline constexpr char kKernelPools[] = "/sys/kernel/config/pool";
bool IsPoolSwitchOn(const std::string &attribute);  // of the kernel's
bool IsPoolInKernel(int volume);
