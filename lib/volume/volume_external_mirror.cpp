#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>

#include "volume/volume_external.h"

// Where the copy of a disk's table belongs, as its header says: an older one may lie behind it. 0 without a copy, nothing when
// that can't be told.
static std::optional<uint64_t> PlaceOfCopy(const char *device) {
  constexpr int kSector = 512, kPlace = 32, kPlaceEnd = 40;
  int table, block;
  unsigned char header[kSector];
  if (PartitionTableTypeGet(device, &table) < 0) return std::nullopt;
  if (table != PARTITION_TABLE_GPT) return 0;
  if (DiskLogicalBlockSizeGet(device, &block) != 1 ||
      TEBOReadOneSectorFromDev(device, static_cast<uint64_t>(block / kSector), header) < 0)
    return std::nullopt;
  uint64_t place = 0;
  for (int i = kPlaceEnd; i-- > kPlace;) place = place << 8 | header[i];
  return memcmp(header, "EFI PART", 8) == 0 ? place * static_cast<uint64_t>(block) : 0;
}

std::optional<std::vector<std::string>> FindArrayMarks(const std::string &device, Place caller) {
  const ToolOutput found = RunForOutput({"/sbin/wipefs", "-i", "-O", "OFFSET,USAGE", device}, caller);
  const auto copy = PlaceOfCopy(device.c_str());
  if (found.status != 0 || !copy) return std::nullopt;
  const uint64_t end = std::max<uint64_t>(1 << 20, *copy);  // of the data
  std::vector<std::string> marks;
  for (const std::string_view line : found.Lines()) {  // "0xc7fe000 raid"
    const auto words = Split(line);
    // The disk was partitioned anew, without the array, when the mark lies before the copy of its table.
    if (words.size() == 2 && words[1] == "raid" && ParseNumber<uint64_t>(words[0], 16).value_or(0) >= end)
      marks.emplace_back(words[0]);
  }
  return marks;
}
