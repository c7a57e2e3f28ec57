// The super block as it lies on a disk, in the gap before the first partition.
#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/disk.h>
#include <tebosdk/external.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "space/space_internal.h"

namespace {

constexpr size_t kMostRaids = 128, kUuidSize = 64, kFieldsEnd = 1628;
constexpr size_t kMostBytes = kFieldsEnd + kMostRaids * kUuidSize;
constexpr uint64_t kBehindLargeGap = 512000, kBehindSmallGap = 20480;

// Numbers are big-endian, but for those of the oldest blocks, which some models wrote as they were in memory.
int Decode(const char *bytes, bool mayBeLittle) {
  uint32_t big = 0, little = 0;
  for (int i = 0; i < 4; i++) {
    big = big << 8 | static_cast<uint8_t>(bytes[i]);
    little |= uint32_t{static_cast<uint8_t>(bytes[i])} << 8 * i;
  }
  return static_cast<int>(mayBeLittle && big >= 0x1000000 ? little : big);
}

struct BlockReader {
  std::string_view bytes;
  bool mayBeLittle;

  bool operator()(int &number) {
    if (bytes.size() < 4) return false;
    number = Decode(bytes.data(), mayBeLittle);
    bytes.remove_prefix(4);
    return true;
  }
  template <size_t size>
  bool operator()(char (&text)[size]) {
    if (bytes.size() < size) return false;
    CopyText(text, size, bytes.substr(0, strnlen(bytes.data(), size)));
    bytes.remove_prefix(size);
    return true;
  }
};

struct BlockWriter {
  std::string bytes;

  bool operator()(const int &number) {
    for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(static_cast<uint32_t>(number) >> shift);
    return true;
  }
  template <size_t size>
  bool operator()(const char (&text)[size]) {
    const size_t length = strnlen(text, size - 1);
    bytes.append(text, length).append(size - length, '\0');
    return true;
  }
};

// The fields behind the version, in their order on the disk.
template <class Codec, class Block>
bool Fields(Codec &codec, int version, Block &block) {
  return codec(block.referenceType) && codec(block.reference) &&
         (version < 4 || (codec(block.reuseId) && codec(block.description))) &&
         (version < 3 || codec(block.crossesUnits)) &&
         (version < 5 || (codec(block.cacheMode) && codec(block.cache))) && codec(block.hasVg) && codec(block.vgPath) &&
         codec(block.vgUuid) && codec(block.pvCount);
}

bool ReadUuids(BlockReader &read, TEBO_BLOCK &block) {
  int count;
  if (!read(count) || count < 0 || static_cast<size_t>(count) > kMostRaids) return false;
  while (count-- > 0) {
    char uuid[kUuidSize];
    if (!read(uuid) || TLIBCSzListPush(&block.raidUuids, uuid) < 0) return false;
  }
  return true;
}

// 1, 0 when the bytes are no block, -1.
int ParseBlock(std::string_view bytes, const char *path, TEBO_BLOCK &block) {
  char magic[sizeof block.magic];
  int version;
  BlockReader start{bytes, true};
  if (!start(magic)) return FAIL(kErrRead, "Fail to read tebo block magic");
  if (strcmp(magic, kBlockMagic) != 0) return 0;
  if (!start(version)) return FAIL(kErrRead, "failed to read teboblock from %s", path);
  if (version == 0) return 0;
  if (version < 0 || version > kNewestBlock)
    return FAIL(kErrMalformed, "bad teboblock version %d of %s", version, path);
  BlockReader read{start.bytes, version == 1};
  if (!Fields(read, version, block) || (version > 1 && !ReadUuids(read, block))) {
    TEBOSpaceBlockClean(&block);
    return FAIL(kErrMalformed, "failed to read teboblock from %s", path);
  }
  CopyText(block.magic, sizeof block.magic, kBlockMagic);
  block.version = version;
  return 1;
}

// A block that was read in an older version is written in the newest, which has room for all fields.
std::string FormatBlock(const TEBO_BLOCK &block) {
  BlockWriter write;
  write(block.magic);
  write(kNewestBlock);
  Fields(write, kNewestBlock, block);
  write(block.raidUuids->count);
  for (int i = 0; i < block.raidUuids->count; i++) {
    char uuid[kUuidSize];
    CopyText(uuid, sizeof uuid, block.raidUuids->items[i]);
    write(uuid);
  }
  return write.bytes;
}

// After each write to a disk the device manager has its partitions read anew, and for that moment there are none. It keeps
// away from a disk that is locked.
Fd OpenAtRest(const char *disk, int flags) {
  Fd device = KeptFromForks::Opened([=] { return Open(disk, flags); });
  for (Deadline end(5); device && flock(device.Get(), LOCK_SH | LOCK_NB) != 0 && end.Sleep();) {
  }
  return device;
}

// Where the first partition of a disk starts, in bytes; 0 when the disk has none, -1 when it can't be told.
int64_t FirstPartition(const char *disk) {
  const std::string name = BaseName(disk), folder = "/sys/class/block/" + name;
  const auto start = ReadFirstLine(Format("%s/%s1/start", folder.c_str(), name.c_str()));
  const auto sector = start ? ParseNumber<int64_t>(*start) : std::nullopt;
  if (sector) return *sector * 512;
  return access(folder.c_str(), F_OK) == 0 ? 0 : RECORD(kErrNoDisk);
}

uint64_t OffsetFor(int64_t firstPartition) { return firstPartition == 2048 * 512 ? kBehindLargeGap : kBehindSmallGap; }

// The whole disk of a path, when it is one that can carry a block.
std::optional<std::string> DiskOf(const char *path) {
  char disk[128];
  const DISK_PORT_TYPE port = path ? TEBODiskPortCheck(path) : UNKNOWN_DEVICE;
  if (port == UNKNOWN_DEVICE || port == BOOT_DEVICE || DiskPartitionNumRemove(path, disk, sizeof disk) < 0)
    return FAIL(kErrBadParameter, "bad paramters: disk path: %s", path ? path : "(null)");
  return disk;
}

// Arrays of expansion units carry no block on their disks. 1, 0 or -1.
int IsUnitMember(const char *path) {
  constexpr int kLastInternalArray = 100;
  const auto arrays = Glob(Format("/sys/block/md*/md/dev-%s", BaseName(path)));
  if (!arrays) return -1;
  return std::any_of(arrays->begin(), arrays->end(), [](const std::string &array) {
    return atoi(array.c_str() + strlen("/sys/block/md")) > kLastInternalArray;
  });
}

// An earlier layout of the disk had its block at the other place: two valid ones would contradict each other. Where a
// partition lies there now, the bytes are somebody's data.
void CleanStale(const Fd &device, const char *disk, uint64_t offset, int64_t firstPartition) {
  constexpr char kNothing[sizeof(TEBO_BLOCK::magic)] = {};
  char magic[sizeof kNothing];
  const auto place = static_cast<off_t>(offset);
  if (offset >= static_cast<uint64_t>(firstPartition)) return;
  const ssize_t length = pread(device.Get(), magic, sizeof magic, place);
  if (length == sizeof magic && memcmp(magic, kBlockMagic, sizeof kBlockMagic) != 0) return;
  if (length == sizeof magic && pwrite(device.Get(), kNothing, sizeof kNothing, place) == sizeof kNothing)
    LOG(LOG_ERR, "[Info] Clean magic of [%s] in offset [%d]", disk, static_cast<int>(offset));
  else
    LOG(LOG_ERR, "Fail to clean magic of [%s] in offset [%d]", disk, static_cast<int>(offset));
}

// Both places are multiples of 4096: one write of a disk's physical sector, so that a power failure leaves the old block or
// the new one.
int WriteBlock(const char *path, const std::string &bytes) {
  const int isUnitMember = IsUnitMember(path);
  if (isUnitMember != 0) return isUnitMember < 0 ? -1 : 0;
  const auto disk = DiskOf(path);
  if (!disk) return -1;
  const Fd device = OpenAtRest(disk->c_str(), O_RDWR);
  if (!device) return FAIL(kErrOpen, "Failed to open path: %s, errno=%m", disk->c_str());
  const int64_t end = FirstPartition(disk->c_str());
  if (end <= 0) return FAIL(kErrNoDisk, "Fail to get partition 1 layout of [%s]", disk->c_str());
  const uint64_t offset = OffsetFor(end);
  if (offset + bytes.size() > static_cast<uint64_t>(end))
    return FAIL(kErrNoRoom, "no room before partition 1 of [%s]", disk->c_str());
  const ssize_t written = pwrite(device.Get(), bytes.data(), bytes.size(), static_cast<off_t>(offset));
  if (written != static_cast<ssize_t>(bytes.size()) || fsync(device.Get()) != 0)
    return FAIL(kErrWrite, "failed to write teboblock into %s", disk->c_str());
  CleanStale(device, disk->c_str(), kBehindLargeGap + kBehindSmallGap - offset, end);
  return fsync(device.Get()) == 0 ? 0 : FAIL(kErrWrite, "failed to write teboblock into %s", disk->c_str());
}

// A dead disk keeps none of the others from being written.
int WriteBlocks(PTLIBSZLIST disks, const std::string &bytes) {
  int result = 0;
  for (int i = 0; i < disks->count; i++)
    if (WriteBlock(disks->items[i], bytes) < 0) result = -1;
  return result;
}

}  // namespace

TEBO_BLOCK *TEBOSpaceBlockAlloc() {
  Block block(static_cast<TEBO_BLOCK *>(calloc(1, sizeof(TEBO_BLOCK))));
  if (!block) return FAIL(kErrNoMemory, "failed to alloc TEBO_BLOCK, errno=%m");
  block->cacheMode = kNoCacheMode;
  block->raidUuids = TLIBCSzListAlloc(0);
  return block->raidUuids ? block.release() : nullptr;
}

void TEBOSpaceBlockFree(TEBO_BLOCK *block) {
  if (block) TLIBCSzListFree(block->raidUuids);
  free(block);
}

void TEBOSpaceBlockClean(TEBO_BLOCK *block) {
  if (INVALID(!block)) return;
  const PTLIBSZLIST uuids = block->raidUuids;
  *block = {};
  block->version = kNewestBlock;
  block->cacheMode = kNoCacheMode;
  block->raidUuids = uuids;
  TLIBCSzListRemoveAll(uuids);
}

int TEBOSpaceBlockIsValid(const TEBO_BLOCK *block, PTLIBSZLIST raidUuids) {
  if (!block || !raidUuids) return FAIL(kErrBadParameter, "Bad parameters"), 0;
  if (block->raidUuids->count == 0) return 1;
  return std::any_of(raidUuids->items, raidUuids->items + raidUuids->count,
                     [block](const char *uuid) { return TLIBCSzListFind(block->raidUuids, uuid) >= 0; });
}

int TLIBSpaceDiskBlockGetByOffset(const char *path, uint64_t offset, TEBO_BLOCK *block) {
  const AsRoot root;
  if (!path || !block || (offset != kBehindLargeGap && offset != kBehindSmallGap))
    return FAIL(kErrBadParameter, "Bad parameters");
  const auto disk = DiskOf(path);
  if (!disk) return -1;
  TEBOSpaceBlockClean(block);
  const Fd device = Open(disk->c_str(), O_RDONLY);
  if (!device) return FAIL(kErrOpen, "Failed to open path: %s, errno=%m", disk->c_str());
  char bytes[kMostBytes];
  const ssize_t length = pread(device.Get(), bytes, sizeof bytes, static_cast<off_t>(offset));
  if (length < 0) return FAIL(kErrRead, "failed to read teboblock from %s", disk->c_str());
  return ParseBlock({bytes, static_cast<size_t>(length)}, disk->c_str(), *block);
}

int TEBOSpaceDiskBlockGet(const char *path, TEBO_BLOCK *block) {
  const AsRoot root;
  if (!path || !block) return FAIL(kErrBadParameter, "Bad parameters");
  const auto disk = DiskOf(path);
  if (!disk) return -1;
  const Fd device = OpenAtRest(disk->c_str(), O_RDONLY);
  const int64_t firstPartition = FirstPartition(disk->c_str());
  if (firstPartition <= 0) LOG(LOG_ERR, "Fail to get partition 1 layout of [%s]", disk->c_str());
  if (firstPartition <= 0) return firstPartition < 0 ? -1 : 0;
  return TLIBSpaceDiskBlockGetByOffset(path, OffsetFor(firstPartition), block);
}

int TEBOSpaceDiskBlockSet(PTLIBSZLIST disks, const TEBO_BLOCK *block) {
  const AsRoot root;
  if (!disks || !block || !block->raidUuids) return FAIL(kErrBadParameter, "bad paramters");
  if (static_cast<size_t>(block->raidUuids->count) > kMostRaids)
    return FAIL(kErrListFull, "failed to set teboblock with %d arrays", block->raidUuids->count);
  return WriteBlocks(disks, FormatBlock(*block));
}

int TEBOSpaceDiskBlockRemove(PTLIBSZLIST disks) {
  const AsRoot root;
  if (!disks) return FAIL(kErrBadParameter, "Bad parameters");
  return WriteBlocks(disks, std::string(kFieldsEnd, '\0')) == 0 ? 0 : FAILED("Failed to clean tebo block");
}
