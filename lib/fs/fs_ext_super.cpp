// What the superblock of an ext file system tells.
#include "common/common.h"

#include <array>

#include "fs/fs_internal.h"

namespace {

using Super = std::array<uint8_t, 1024>;

// The superblock begins 1024 bytes into the device whatever the block size, so it can be read
// before anything is known of the file system. A short read fails as well, so that callers may
// index all 1024 bytes.
std::optional<Super> ReadSuper(const char *path, Place caller = Here()) {
  char device[PATH_MAX];
  if (TEBOVolPathToDevPath(path, device, sizeof device) < 0) return std::nullopt;
  const Fd disk = Open(device, O_RDONLY);
  if (!disk) return FAIL_AT(caller, kErrOpen, "Failed to open %s, errno=%m", device);
  Super super;
  if (pread(disk.Get(), super.data(), super.size(), 1024) != ssize_t{super.size()})
    return FAIL_AT(caller, kErrRead, "Failed to read %s, errno=%m", device);
  return super;
}

// Numbers lie on the disk with their lowest byte first, so the loop goes from the last byte down:
// 53 EF at 56 gives 0xEF, then 0xEF53.
uint64_t Read(const Super &super, size_t at, size_t bytes) {
  uint64_t value = 0;
  while (bytes-- > 0) value = value << 8 | super[at + bytes];
  return value;
}

}  // namespace

std::optional<ExtSuper> ReadExtSuper(const char *device, Place caller) {
  const auto super = ReadSuper(device, caller);
  if (!super) return std::nullopt;
  if (Read(*super, 56, 2) != 0xEF53) return FAIL_AT(caller, kErrFsNotSupported, "%s holds no ext file system", device);
  const uint64_t features = Read(*super, 96, 4);
  const bool is64bit = features & 0x80;
  // The upper half of the block count holds only with the 64-bit flag. The block size is stored as
  // a power: 2 gives 1024 << 2 = 4096.
  return ExtSuper{.blocks = Read(*super, 4, 4) | (is64bit ? Read(*super, 0x150, 4) << 32 : 0),
                  .blockSize = 1024ULL << Read(*super, 24, 1),
                  .is64bit = is64bit,
                  .isMetaBg = (features & 0x10) != 0,
                  .reservedGdtBlocks = static_cast<unsigned int>(Read(*super, 206, 2))};
}

int TEBOFSGetExt4Uuid(const char *path, char *uuid, int size) {
  const AsRoot root;
  if (INVALID(!path) || INVALID(!uuid) || INVALID(size < 1)) return -1;
  const auto super = ReadSuper(path);
  if (!super) return -1;
  std::string text;
  // Dashes before bytes 4, 6, 8 and 10 give the usual groups of 8-4-4-4-12 digits, 36 characters
  // in all.
  for (size_t i = 0; i < 16; i++)
    text += Format(i == 4 || i == 6 || i == 8 || i == 10 ? "-%02x" : "%02x", (*super)[104 + i]);
  return CopyText(uuid, static_cast<size_t>(size), text) ? 0 : RECORD(kErrBufferTooSmall);
}
