#include "common/common.h"

#include <tebosdk/disk.h>

#include "fs/fs_internal.h"

namespace {

// What stands at one place of a device.
class Block {
 public:
  Block(const Fd &device, off_t offset)
      : ok_(pread(device.Get(), bytes_, sizeof bytes_, offset) == ssize_t{sizeof bytes_}) {}
  explicit operator bool() const { return ok_; }
  bool Has(size_t at, std::string_view text) const { return memcmp(bytes_ + at, text.data(), text.size()) == 0; }
  uint32_t Word(size_t at) const { return Half(at) | Half(at + 2) << 16; }
  uint32_t Half(size_t at) const { return bytes_[at] | static_cast<uint32_t>(bytes_[at + 1]) << 8; }

 private:
  uint8_t bytes_[256] = {};
  bool ok_;
};

constexpr uint32_t kExtMagic = 0xEF53;

int TypeOfBootSector(const Block &boot) {
  if (boot.Has(3, "NTFS")) return FS_NTFS;
  for (const char *name : {"FAT16   ", "FAT12   ", "FAT     ", "MSDOS"})
    if (boot.Has(54, name)) return FS_VFAT;
  return boot.Has(82, "FAT32   ") || boot.Has(82, "MSWIN") ? FS_VFAT : FS_UNKNOWN;
}

int Probe(const Fd &device) {
  const Block boot(device, 0), super(device, 1024), btrfs(device, 0x10000);
  if (!boot || !super || !btrfs) return RECORD(kErrRead);
  if (super.Has(0, {"H+\0\4", 4}) || super.Has(0, {"HX\0\5", 4}))
    return FS_HFSPLUS;  // an ext's number of inodes has half
  if (super.Half(56) == kExtMagic) return super.Word(96) & 0x40 ? FS_EXT4 : FS_EXT3;
  // Making a btrfs clears the boot sector, but what makes one leaves an old btrfs further in.
  for (const char *name : {"EXFAT   ", "-FVE-FS-", "ReFS"})
    if (boot.Has(3, name)) return RECORD(kErrNotSupported);
  const int type = TypeOfBootSector(boot);
  if (type != FS_UNKNOWN) return type;
  if (btrfs.Has(64, "_BHRfS_M")) return FS_BTRFS;
  for (const off_t offset : {0x21000, 0x24000}) {
    const Block zfs(device, offset);
    if (!zfs) return RECORD(kErrRead);
    if (zfs.Word(0) == 0x00BAB10C) return FS_ZFS;
  }
  return RECORD(kErrNotSupported);
}

}  // namespace

int TEBOFSTypeGetFromDisk(const char *path) {
  const AsRoot root;
  if (INVALID(!path)) return -1;
  char name[PATH_MAX];
  if (TEBOVolPathToDevPath(path, name, sizeof name) < 0) return -1;
  const Fd device = Open(name, O_RDONLY);
  return device ? Probe(device) : RECORD(kErrOpen);
}

int BlPartitionIsExt3(const char *device) {
  uint8_t sector[512];
  return device && TEBOReadOneSectorFromDev(device, 2, sector) == 0 && (sector[56] | sector[57] << 8) == kExtMagic;
}
