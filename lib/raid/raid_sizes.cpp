/*
 * Works out how far an array could grow and how much its layout takes or holds. The check for
 * growth finds the smallest member's usable size, caps it with an optional limit and compares it
 * with what a member contributes now; the size of the whole array then follows from the number of
 * data disks. Units change on the way: sectors from disk and driver, KiB for members and limits,
 * bytes for whole arrays.
 */
#include "common/common.h"

#include <tebosdk/disk.h>

#include "raid/raid_internal.h"

int RAIDSizeLimitGet(uint32_t *kibibytes) {
  const AsRoot asRoot;
  if (INVALID(!kibibytes)) return 0;
  *kibibytes = 0;
  // The limit in GiB is the ending of a file's name. Anybody may make files there: only root's count, and only sizes.
  for (const std::string &path : Glob("/tmp/volume.*").value_or(std::vector<std::string>())) {
    struct stat file;
    const auto limit = ParseNumber<uint32_t>(path.substr(path.rfind('.') + 1));
    if (lstat(path.c_str(), &file) != 0 || !S_ISREG(file.st_mode) || file.st_uid != 0) continue;
    // The shift from GiB to KiB must fit into 32 bits: 4095 gives 4293918720, while 4096 would
    // overflow and is skipped.
    if (!limit || *limit == 0 || *limit > UINT32_MAX >> 20) continue;
    *kibibytes = *limit << 20;
    return 1;
  }
  return 0;
}

// What a member could contribute, in KiB: the superblock keeps some of a device, of a large one many MiB.
static std::optional<uint64_t> Capacity(int number, const char *device) {
  uint64_t sectors;
  if (DiskSizeGet(device, &sectors) != 1) return std::nullopt;
  const std::string dataStart = RaidAttribute(number, Format("dev-%s/offset", BaseName(device)).c_str());
  // Half the sectors of 512 bytes are KiB: 2000000 sectors with the data starting at 2048 give
  // 998976. An offset that can't be read counts as 0, and std::min keeps the unsigned difference
  // from wrapping.
  return (sectors - std::min(sectors, ParseNumber<uint64_t>(ReadFirstLine(dataStart).value_or("")).value_or(0))) / 2;
}

// Gives 1 if the members have room to grow, 0 if not and a negative value on failure. *kibibytes,
// the new size per member, is written just for 1.
int RAIDExpansible(const RAID_INFO *info, uint64_t *kibibytes) {
  const AsRoot root;
  constexpr uint64_t kWorthwhile = 2048;
  if (INVALID(!info || !kibibytes)) return -1;
  if (!(info->level & (RAID_1 | RAID_5 | RAID_6))) return 0;
  uint64_t smallest = UINT64_MAX;
  // A member whose size can't be read drops out of the comparison; it is an error only if none is
  // left.
  for (const RAID_DISK *disk = info->disks; disk; disk = disk->next)
    smallest = std::min(smallest, Capacity(info->number, disk->path).value_or(UINT64_MAX));
  if (smallest == UINT64_MAX) return FAIL(kErrNoDisk, "Failed to get minimal device size, %s", info->path);
  uint32_t limit;
  if (RAIDSizeLimitGet(&limit)) smallest = std::min<uint64_t>(smallest, limit);
  // A gain of up to 2 MiB isn't worth it: with 1000000 KiB in use, 1002048 still gives 0 and
  // 1002049 gives 1.
  if (info->componentSize / 1024 + kWorthwhile >= smallest) return 0;
  *kibibytes = smallest;
  return 1;
}

int RAIDSizeUnallocGet(const RAID_INFO *info, uint64_t *bytes) {
  if (INVALID(!info || !bytes)) return -1;
  uint64_t kibibytes;
  const int expansible = RAIDExpansible(info, &kibibytes);
  *bytes = info->size;
  if (expansible == 1) {
    // Parity and copies add no room: a RAID 5 of 4 disks with 1000 KiB each comes to 3 * 1000 *
    // 1024 = 3072000 bytes. If it can't grow, the present size stands.
    const int dataDisks = info->raidDisks - RAIDParityDiskCount(info->level, info->raidDisks);
    *bytes = static_cast<uint64_t>(dataDisks) * kibibytes * 1024;
  }
  return expansible;
}

uint64_t DataOffset(const RAID_INFO &info) {
  constexpr uint64_t kSector = 512;
  const AsRoot root;
  uint64_t most = 0;
  // Members may start their data at different places, so the largest offset counts.
  for (const std::string &start : Glob(RaidAttribute(info.number, "dev-*/offset")).value_or(std::vector<std::string>()))
    most = std::max(most, ParseNumber<uint64_t>(ReadFirstLine(start).value_or("")).value_or(0) * kSector);
  return most;
}

int RAIDReservedSizeGet(const RAID_INFO *info) {
  constexpr uint64_t kLeast = 65536;
  return static_cast<int>(std::max(kLeast, info ? DataOffset(*info) : 0));
}

int RAIDMdStripeSizeGet(const char *mdPath) {
  const AsRoot root;
  const RaidInfo info = ReadRaid(mdPath);
  if (!info) return RECORD(kErrBadParameter);
  if (info->level & (RAID_1 | RAID_LINEAR)) return 0;
  if (!(info->level & (RAID_0 | RAID_5 | RAID_6))) return FAIL(kErrFailure, "unknown raid type [%d]", info->level);
  const std::string path = RaidAttribute(info->number, "chunk_size");
  const auto chunk = ParseNumber(ReadFirstLine(path).value_or(""));
  if (!chunk) return FAIL(kErrOpen, "failed to get value from '%s'", path.c_str());
  // The data in one stripe, in KiB: chunks of 65536 bytes on a RAID 5 of 4 disks give 64 * 3 =
  // 192.
  return *chunk / 1024 * (info->raidDisks - RAIDParityDiskCount(info->level, info->raidDisks));
}
