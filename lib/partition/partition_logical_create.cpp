/*
 * Creates a logical partition, numbered 5 or higher, on an MBR or a GPT disk. Number 5 replaces
 * the data partitions, and on an MBR an extended partition 3 is made first to hold it; higher
 * numbers go behind their predecessor. The start is computed here and given to the tool as an
 * absolute sector, so that the place cleared and the place used are the same.
 */
#include "common/common.h"

#include <inttypes.h>
#include <tebosdk/disk.h>
#include <tebosdk/ha.h>

#include "common/run_logged.h"
#include "common/spaces/layouts.h"
#include "partition/partition_internal.h"

namespace {

// 255 heads of 63 sectors make 16065 sectors.
constexpr uint64_t kCylinder = 255 * 63;
// An MBR has entries for partitions 1 to 4 only, so logical ones count from 5. A GPT disk gets the
// same numbers here.
constexpr int kFirstLogical = 5;

// How large the extended partition is; 0, recorded, where the disk has no room for one.
uint64_t ExtendedSize(const char *disk, const TEBO_PART_LAYOUT &layout) {
  uint64_t sectors = 0;
  if (DiskSizeGet(disk, &sectors) != 1 || sectors == 0)
    return FAIL(kErrFailure, "Fail to get disk size of [%s]", disk), 0;
  const uint64_t reserved = SystemSectors(layout.version);
  // Rounded down to whole cylinders, then to a multiple of 32. With 100000 sectors left, 6
  // cylinders make 96390, which becomes 96384. A disk no larger than the reserved part gives 0,
  // where the unsigned subtraction would wrap around.
  const uint64_t size = sectors > reserved ? (sectors - reserved) / kCylinder * kCylinder / 32 * 32 : 0;
  LOG(LOG_DEBUG, "disk %s, size: %" PRIu64 ", reserved: %" PRIu64 ", after cylin: %" PRIu64, disk, sectors, reserved,
      size);
  if (size == 0) FAIL(kErrFailure, "Fail to calculate extended partition size of [%s], size=%" PRIu64, disk, sectors);
  return size;
}

int CreateExtended(const char *disk, const TEBO_PART_LAYOUT &layout, uint64_t size) {
  // Type f is an extended partition, one of those that PartitionIsExtended accepts.
  const Arguments extended = {
      "-N3", "-E", "-uS", "-q", "-f", Format("-j%" PRIu64, layout.creationSizes[2]), Format("-z%" PRIu64, size),
      "-tf", "-F"};
  return RunPartitionTool(disk, extended) == 0 ? 0 : -1;
}

// Where a logical partition begins: in the extended one, or behind the partition before it.
std::optional<uint64_t> Start(const char *disk, const TEBO_PART_LAYOUT &layout, int number, int table) {
  const bool isFirst = number == kFirstLogical, isGpt = table == PARTITION_TABLE_GPT;
  // Number 5 is placed by the extended partition 3 on an MBR, and by system partition 2 on a GPT,
  // which has no extended one. Number 7 is placed by 6 on both.
  const int reference = !isFirst ? number - 1 : isGpt ? 2 : 3;
  uint64_t start;
  uint32_t type;
  const int64_t size = RCPartitionConfigs(reference, disk, &start, &type);
  if (size < 0) return FAILED("Failed to RCPartitionConfigs: %d", reference), std::nullopt;
  if (isFirst && !isGpt) return start + kBeforeLogical;
  // The layout's gap before the data belongs only to number 5 on a GPT. On an MBR it already lies
  // before the extended partition.
  return start + static_cast<uint64_t>(size) + (isFirst ? layout.creationSizes[2] : 0) + kBeforeLogical;
}

// What the extended partition has from a place on; 0 where there is none, as on a GPT.
uint64_t RoomBehind(const char *disk, uint64_t place, int table) {
  uint64_t start;
  uint32_t type;
  const int64_t size = table == PARTITION_TABLE_MSDOS ? RCPartitionConfigs(3, disk, &start, &type) : 0;
  return size > 0 ? start + static_cast<uint64_t>(size) - place : 0;
}

// What a GPT leaves for data, with the gap before a logical partition; 0, recorded, when that can't be told.
uint64_t RoomOnGpt(const char *disk, const TEBO_PART_LAYOUT &layout) {
  const auto start = Start(disk, layout, kFirstLogical, PARTITION_TABLE_GPT);
  uint64_t sectors;
  if (!start || DiskSizeGet(disk, &sectors) != 1) return 0;
  // Start has added kBeforeLogical, which is taken off again, as the room is to include that gap.
  // On a disk of 1000000 sectors with data from 200000 on, 799960 remain. The minimum keeps the
  // result from wrapping below 0.
  return sectors - std::min(sectors, *start - kBeforeLogical + kSecondTable);
}

// The first logical partition takes the place of all data partitions: one that can't be made costs none of them.
int ReplaceData(const char *disk, const TEBO_PART_LAYOUT &layout, int table, uint64_t size) {
  const bool isMsdos = table == PARTITION_TABLE_MSDOS;
  if (!isMsdos && table != PARTITION_TABLE_GPT) return FAIL(kErrFailure, "bad partition type: %d", table);
  const uint64_t room = isMsdos ? ExtendedSize(disk, layout) : RoomOnGpt(disk, layout);
  if (room == 0) return -1;
  // The first test must come first, or the subtraction in the second could wrap. A size of 0, for
  // all the room, passes if anything is left behind the gap.
  if (room <= kBeforeLogical || size > room - kBeforeLogical)
    return FAIL(kErrNoSpace, "%s has no room for a partition of %" PRIu64 " sectors", disk, size);
  if (PartitionClean(disk, PARTITION_DATA) < 0) return -1;
  return isMsdos ? CreateExtended(disk, layout, room) : 0;
}

}  // namespace

int PartitionLogicalCreate(const char *disk, const int *version, int number, uint64_t size, int type) {
  if (!disk || !version || number <= 4) return FAIL(kErrBadParameter, "Bad parameters");
  LOG(LOG_ERR, "partition layout: %d", *version);
  const TEBO_PART_LAYOUT *layout = ChooseLayout(disk, version);
  int table;
  if (!layout) return -1;
  if (PartitionTableTypeGet(disk, &table) < 0) return FAILED("Failed to get partition layout of '%s'", disk);
  // While HA runs, a size known from the peer overrides the one asked for; 0 from both means all
  // the room.
  const uint64_t peer = TEBOHAIsRunning() ? TEBOHAGetPartitionSizeDL(disk, 2) : 0, wanted = peer ? peer : size;
  // ReplaceData has to run before Start: on an MBR, Start reads the extended partition that it has
  // just made.
  if (RefuseDiskInUse(disk) < 0 || (number == kFirstLogical && ReplaceData(disk, *layout, table, wanted) < 0))
    return -1;
  const auto start = Start(disk, *layout, number, table);
  if (!start || ClearEnds(disk, *start, wanted ? wanted : RoomBehind(disk, *start, table)) < 0) return -1;
  const Arguments command = {kPartitionTool,
                             Format("-N%d", number),
                             "-uS",
                             "-q",
                             "-f",
                             Format("-o%" PRIu64, *start),
                             wanted ? Format("-z%" PRIu64, wanted) : "-z-1",
                             Format("-t%x", type),
                             "-F",
                             disk};
  LOG(LOG_DEBUG, "%s", CommandLine(command).c_str());
  const AsRoot root;
  int status = RunLogged(command, "/var/log/partition", O_APPEND);
  // A failed command gets one more try, and the status of that one counts.
  if (status != 0) status = RunLogged(command, "/var/log/partition", O_APPEND);
  return status == 0 ? 0 : FAIL(kErrCommand, "Failed to [%s], err=%d", CommandLine(command).c_str(), status);
}
