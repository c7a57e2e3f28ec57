/*
 * Partitions a disk by a layout row, making either data partition 3 or, after PartitionAddTable,
 * system partitions 1 and 2. Each place is computed as the tool will choose it and goes through
 * ClearEnds before the partition is made there.
 */
#include "common/common.h"

#include <inttypes.h>
#include <tebosdk/disk.h>
#include <tebosdk/ha.h>

#include "partition/partition_internal.h"

namespace {

std::string Option(const char *name, uint64_t value) { return Format("%s%" PRIu64, name, value); }

int CreateData(const char *disk, const TEBO_PART_LAYOUT &layout, int type) {
  const uint64_t peer = TEBOHAIsRunning() ? TEBOHAGetPartitionSizeDL(disk, 3) : 0;
  // A peer size of 0 means no fixed size: ClearEnds then takes the rest of the disk, as -z-1 makes
  // the tool do below.
  if (ClearEnds(disk, StartBehind(disk, 3, layout.creationSizes[2]), peer) < 0) return -1;
  Arguments arguments = {"-N3"};
  if (!peer && TEBODiskScsiProtocolGet(disk) == 2) arguments.emplace_back("-A");
  arguments.insert(arguments.end(), {"-uS", "-q", "-f", Option("-j", layout.creationSizes[2]),
                                     peer ? Option("-z", peer) : "-z-1", Format("-t%x", type), "-F"});
  return RunPartitionTool(disk, arguments) == 0 ? 0 : -1;
}

int CreateSystem(const char *disk, const TEBO_PART_LAYOUT &layout, int rootType, int swapType) {
  if (PartitionAddTable(disk) < 0) return FAILED("Failed to partition disk %s, err=%d", disk, 255);
  const uint64_t start = layout.partitions[0].start, rootSize = layout.creationSizes[0],
                 swapSize = layout.creationSizes[1];
  // Partition 2 follows 1 without a gap, which is why the second command has -j0. With a start of
  // 2048 and a root size of 1000, it begins at 3048.
  if (ClearEnds(disk, start, rootSize) < 0 || ClearEnds(disk, start + rootSize, swapSize) < 0) return -1;
  const int status = RunPartitionTool(
      disk, {"-N1", "-uS", "-q", "-f", Option("-j", start), Option("-z", rootSize), Format("-t%x", rootType), "-F"});
  if (status != 0) return FAILED("Failed to partition disk %s, err=%d", disk, status);
  const Arguments swap = {"-N2", "-uS", "-q", "-f", "-j0", Option("-z", swapSize), Format("-t%x", swapType), "-F"};
  return RunPartitionTool(disk, swap) == 0 ? 0 : -1;
}

}  // namespace

int PartitionCreate(const char *disk, int which, const int *version) {
  if (!disk || !(which & PARTITION_ALL)) return FAIL(kErrBadParameter, "Bad parameters");
  const TEBO_PART_LAYOUT *layout = ChooseLayout(disk, version);
  if (!layout) return -1;
  const bool isRaid = TLIBCSupportRAID();
  const int rootType = isRaid ? 0xfd : 0x83, swapType = isRaid ? 0xfd : 0x82;
  // The data bit decides: a mask that has it makes partition 3 alone, even if system bits are set
  // too.
  return which & PARTITION_DATA ? CreateData(disk, *layout, rootType) : CreateSystem(disk, *layout, rootType, swapType);
}
