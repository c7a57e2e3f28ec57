// What the kernel's write-back cache keeps on its SSDs: a superblock, then 16 bytes for each block of the cache.
#include <linux/fs.h>
#include <sys/ioctl.h>

#include "flashcache/flashcache_internal.h"

namespace {

constexpr uint32_t kMagic = 0x23489321;
constexpr size_t kSuperblock = 64, kEntry = 16, kChunk = 1 << 20;

// Reads past the page cache, which the kernel's caches don't know.
class Reader {
 public:
  explicit Reader(const char *device)
      : file_(Open(device, O_RDONLY | O_DIRECT)), bytes_(static_cast<uint8_t *>(aligned_alloc(kBlock, kChunk))) {}
  // Gives the chunk at this place, or null when less than a whole mebibyte comes back. Direct
  // reads need aligned memory, offsets and lengths, so the place has to be a multiple of the block
  // size. The next call overwrites what the last one returned.
  const uint8_t *Read(off_t place) {
    const bool isRead = file_ && bytes_ && pread(file_.Get(), bytes_.get(), kChunk, place) == kChunk;
    return isRead ? bytes_.get() : nullptr;
  }

 private:
  Fd file_;
  Heap<uint8_t> bytes_;
};

}  // namespace

// Starts at the highest byte and shifts: the bytes 21 93 48 23 become 0x23489321. The size may be
// 8 at most.
uint64_t Little(const uint8_t *bytes, int size) {
  uint64_t number = 0;
  while (size-- > 0) number = number << 8 | bytes[size];
  return number;
}

std::optional<uint64_t> SectorsOf(const char *device) {
  uint64_t bytes;
  const Fd file = device ? Open(device, O_RDONLY) : Fd();
  if (!file || ioctl(file.Get(), BLKGETSIZE64, &bytes) != 0) return RECORD(TLIBC_ERR_OPEN);
  return bytes / 512;
}

std::optional<Contents> ReadContents(const char *cacheDevice) {
  Reader reader(cacheDevice);
  const uint8_t *chunk = reader.Read(0);
  if (!chunk) return RECORD(TLIBC_ERR_READ);
  if (Little(chunk, 4) != kMagic) return Contents::kNone;
  const uint64_t end = kSuperblock + Little(chunk + 16, 8) * kEntry;
  for (uint64_t place = kSuperblock; place < end; place += kEntry) {
    // Entries start at 64 and take 16 bytes, so none crosses a chunk and the place meets each
    // border exactly. With 65533 blocks the last entry lies at 1048576, where the second chunk is
    // read.
    if (place % kChunk == 0) chunk = reader.Read(static_cast<off_t>(place));
    if (!chunk) return RECORD(TLIBC_ERR_READ);
    if (Little(chunk + place % kChunk + 8, 8) != UINT64_MAX) return Contents::kDirty;  // the time of its last change
  }
  return Contents::kClean;
}

std::optional<uint64_t> LaidOutSectors(const char *cacheDevice) {
  Reader reader(cacheDevice);
  const uint8_t *superblock = reader.Read(0);
  if (!superblock) return RECORD(TLIBC_ERR_READ);
  const uint64_t blocks = Little(superblock + 16, 8), entries = kSuperblock + blocks * kEntry;
  // The entries are rounded up to whole blocks, and the data follows: 1000 blocks have 16064 bytes
  // of entries, which fill 4 blocks, so 1004 blocks or 8032 sectors.
  return ((entries + kBlock - 1) / kBlock + blocks) * (kBlock / 512);
}

// Overwrites the first block only: without the magic, ReadContents answers kNone, whatever entries
// follow.
int ForgetContents(const char *cacheDevice) {
  const Fd file = Open(cacheDevice, O_WRONLY | O_EXCL);  // not while anything uses it
  if (!file) return RECORD(TLIBC_ERR_OPEN);
  return WriteAll(file.Get(), std::string(kBlock, '\0')) && fsync(file.Get()) == 0 ? 0 : RECORD(TLIBC_ERR_WRITE);
}
