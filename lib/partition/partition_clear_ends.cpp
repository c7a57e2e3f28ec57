// The super blocks that an older partition has left at its ends show in a new one that lies there, too: the device manager
// would put it into their array as soon as the kernel knows of it.
#include "common/common.h"

#include <tebosdk/disk.h>

#include "partition/partition_internal.h"

namespace {

constexpr uint64_t kSector = 512;

// What a partition has now isn't left over.
std::optional<bool> HasPartition(const std::string &disk, uint64_t start, uint64_t end) {
  const auto partitions = Glob(Format("/sys/class/block/%s/%s*", disk.c_str(), disk.c_str()));
  if (!partitions) return std::nullopt;
  return std::any_of(partitions->begin(), partitions->end(), [=](const std::string &partition) {
    const auto read = [&partition](const char *what) {
      return ParseNumber<uint64_t>(ReadFirstLine(partition + what).value_or(""));
    };
    const auto first = read("/start"), size = read("/size");
    return !first || !size || (*first < end && start < *first + *size);
  });
}

bool Clear(const Fd &device, uint64_t start, uint64_t end) {
  const std::string nothing((end - start) * kSector, '\0');
  return lseek(device.Get(), static_cast<off_t>(start * kSector), SEEK_SET) >= 0 && WriteAll(device.Get(), nothing);
}

// Where the room for a partition without a size ends.
uint64_t EndOfRoom(const char *disk, uint64_t sectors) {
  int table;
  return PartitionTableTypeGet(disk, &table) == 0 && table != PARTITION_TABLE_GPT ? sectors : sectors - kSecondTable;
}

}  // namespace

uint64_t StartBehind(const char *disk, int number, uint64_t gap) {
  const KeepRecord keep;
  uint64_t start;
  uint32_t type;
  while (--number > 0)
    if (const int64_t size = RCPartitionConfigs(number, disk, &start, &type); size >= 0)
      return start + static_cast<uint64_t>(size) + gap;
  return gap;
}

int ClearEnds(const char *disk, uint64_t start, uint64_t size, Place caller) {
  constexpr uint64_t kBlocks = 512;  // the sectors at an end that may have any
  constexpr uint64_t kRest = 16384;  // where it fills the disk, it may end up to a cylinder before that does
  uint64_t sectors;
  if (RefuseDiskInUse(disk, caller) < 0) return -1;
  if (DiskSizeGet(disk, &sectors) != 1) return FAIL_AT(caller, kErrDevice, "Failed to get the size of %s", disk);
  const uint64_t end = size ? start + size : EndOfRoom(disk, sectors);
  if (start >= end || end > sectors) return 0;  // the tool finds no room for it
  const auto isTaken = HasPartition(BaseName(disk), start, end);
  if (!isTaken || *isTaken) return isTaken ? 0 : -1;
  const AsRoot root;
  const Fd device = Open(disk, O_WRONLY);
  const uint64_t last = std::min(end - start, size ? kBlocks : kRest);
  if (device && Clear(device, start, std::min(start + kBlocks, end)) && Clear(device, end - last, end) &&
      fsync(device.Get()) == 0)
    return 0;
  return FAIL_AT(caller, kErrWrite, "Failed to clear the place of a partition on %s, errno=%m", disk);
}
