// The device by which a cached space is used. Over a "back" cache it stands on a loop device, which has the cache write
// down what is forced to the disk: Linux before 6.1.194 passes over that otherwise. Where the cache has larger sectors
// than the space, the loop device also gives it those of the space: whoever has partitioned it wouldn't find anything
// any more, and small file systems couldn't be mounted. That makes large writes several times slower, and is left out
// where it isn't needed.
#include <linux/fs.h>
#include <linux/loop.h>
#include <sys/ioctl.h>

#include "base/loop_module.h"
#include "flashcache/flashcache_internal.h"

namespace {

std::optional<uint32_t> SectorSize(const char *device) {
  int size;
  const Fd file = Open(device, O_RDONLY);
  if (!file || ioctl(file.Get(), BLKSSZGET, &size) != 0) return RECORD(TLIBC_ERR_OPEN);
  return static_cast<uint32_t>(size);
}

constexpr size_t kExt = 1024, kBtrfs = 65536;  // where the superblocks are

// Of the cache: the space below may have older blocks.
std::optional<std::vector<uint8_t>> ReadStart(const std::string &device) {
  std::vector<uint8_t> start(kBtrfs + kBlock);
  const Fd file = Open(device.c_str(), O_RDONLY);
  if (!file || pread(file.Get(), start.data(), start.size(), 0) != static_cast<ssize_t>(start.size()))
    return RECORD(TLIBC_ERR_READ);
  return start;
}

// Whether partitions are counted in such sectors, which older versions showed to the clients of a LUN.
bool IsPartitionedIn(uint32_t sector, const std::vector<uint8_t> &start) {
  constexpr size_t kTable = 446, kPartition = 16, kSignature = 510;
  constexpr uint32_t kGpt = 0xEE, kMebibyte = 1 << 20;
  if (Little(&start[kSignature], 2) != 0xAA55) return false;
  uint64_t first = 0;
  for (const uint8_t *entry = &start[kTable]; entry < &start[kSignature]; entry += kPartition) {
    if (entry[0] & 0x7F) return false;  // a file system's code
    if (entry[4] == kGpt) return memcmp(&start[sector], "EFI PART", 8) == 0;
    const uint64_t place = entry[4] ? Little(entry + 8, 4) : 0;
    if (place && (!first || place < first)) first = place;
  }
  // All tools begin at a whole mebibyte.
  return first && first % (kMebibyte / sector) == 0 && first % (kMebibyte / 512) != 0;
}

// Whether a file system never asks for less than such a sector. Of two, one was there before: both must say so.
bool HasBlocksOf(uint32_t sector, const std::vector<uint8_t> &start) {
  const bool isExt = Little(&start[kExt + 56], 2) == 0xEF53, isBtrfs = memcmp(&start[kBtrfs + 64], "_BHRfS_M", 8) == 0;
  const uint64_t extBlock = 1024 << std::min<uint64_t>(Little(&start[kExt + 24], 4), 6);
  const uint64_t btrfsBlock = Little(&start[kBtrfs + 144], 4);
  return (isExt || isBtrfs) && (!isExt || extBlock >= sector) && (!isBtrfs || btrfsBlock >= sector);
}

// A loop device with such sectors. It goes with its last user, which is this process at first.
Fd MakeLoop(uint32_t sector, bool isDirect, const std::string &device) {
  LoadLoopModule();
  const Fd file = Open(device.c_str(), O_RDWR), control = Open(kLoopControl, O_RDWR);
  loop_config config = {};
  config.fd = static_cast<uint32_t>(file.Get());
  config.block_size = sector;
  config.info.lo_flags = LO_FLAGS_AUTOCLEAR | (isDirect ? LO_FLAGS_DIRECT_IO : 0);
  for (int attempt = 0; file && control && attempt < 100; attempt++) {
    Fd loop = Open(Format("/dev/loop%d", ioctl(control.Get(), LOOP_CTL_GET_FREE)).c_str(), O_RDWR);
    if (loop && ioctl(loop.Get(), LOOP_CONFIGURE, &config) == 0) return loop;
    if (errno != EBUSY) break;  // else another process was faster
  }
  return TLIBCErrSetEx(TLIBC_ERR_OPEN, __FILE_NAME__, __LINE__), Fd();
}

}  // namespace

int MakeLayer(const std::string &name, const char *spaceDevice, uint64_t length, bool isVolume) {
  const std::string cache = PathOf(CacheName(name));
  const auto wanted = SectorSize(spaceDevice), made = SectorSize(cache.c_str());
  if (!wanted || !made) return -1;
  uint32_t sector = *wanted;
  if (*made > *wanted) {
    const auto start = ReadStart(cache);
    if (!start) return -1;
    if (IsPartitionedIn(*made, *start) || (isVolume && HasBlocksOf(*made, *start))) sector = *made;
  }
  if (*made < kBlock) return MakeDevice(name, length, Format("linear %s 0", cache.c_str()));
  const Fd loop = MakeLoop(sector, sector == *made, cache);
  // By this path it is found only as long as we hold it: once we are killed, its number may be another one's.
  return loop ? MakeDevice(name, length, Format("linear /proc/%d/fd/%d 0", getpid(), loop.Get())) : -1;
}
