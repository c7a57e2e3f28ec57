/*
 * Matches disks with the table of known layouts and decides which layout version applies.
 * FindLayout goes from the partitions on a disk to a row, TEBOPartitionLayoutIdxGet from a version
 * to a row. ChooseLayout joins both: it takes the version it is given, else that of the disk
 * itself, else what PartitionLayoutGet finds on the system's other disks. In these searches
 * version 0 stands for "none found".
 */
#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/raid.h>

#include "common/spaces/layouts.h"
#include "partition/partition_internal.h"

namespace {

bool IsForThisModel(const TEBO_PART_LAYOUT &layout, int isRaid) {
  return layout.isRaid == isRaid && layout.hasBuiltinStorage == TLIBCSupportGet("support_buildin_storage") &&
         layout.bootsFromInternal == TLIBCSupportGet("support_boot_from_internal");
}

// The layout of the first disk in the system array; 0 when there is none, -1 when the members can't be listed.
int VersionOfSystemArray() {
  const auto members = Glob("/sys/block/md0/md/dev-*");
  if (!members) return -1;
  for (const std::string &member : *members) {
    // A member dev-sda1 gives sda1, and without its last character the disk sda.
    // RCPartitionConfigs puts /dev/ before such a bare name.
    const std::string partition = member.substr(member.rfind('-') + 1);
    int version = 0;
    // Members that match no layout are passed over; the first that matches decides.
    if (BlTEBOCheckPartitionLayout(partition.substr(0, partition.size() - 1).c_str(), 1, &version)) return version;
  }
  return 0;
}

int VersionOfDisk(const char *disk) {
  constexpr int kMostOfInternalArrays = 99;
  int version = 0, array = 0;
  if (!BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), &version)) return 0;
  // With RAID, a layout counts only on a disk that an array numbered up to 99 uses. One in array
  // 120, or in none, reads as 0 and the search goes on.
  const bool isInUse =
      !TLIBCSupportRAID() || (RAIDDiskIsUsedByRAID(disk, &array) == 1 && array <= kMostOfInternalArrays);
  return isInUse ? version : 0;
}

}  // namespace

const TEBO_PART_LAYOUT *FindLayout(const char *disk, int isRaid) {
  TEBO_PART_SPEC found[2] = {};
  for (int i = 0; i < 2; i++) {
    const int64_t size = RCPartitionConfigs(i + 1, disk, &found[i].start, &found[i].type);
    if (size < 0) return LOG(LOG_DEBUG, "%s: dont contain partition [%d]", disk, i + 1), nullptr;
    found[i].size = static_cast<uint64_t>(size);
  }
  // The comparison is byte for byte, so a start that is off by a single sector matches no row.
  for (const auto &layout : grgAllTeboPartLayout)
    if (IsForThisModel(layout, isRaid) && memcmp(layout.partitions, found, sizeof found) == 0) return &layout;
  return nullptr;
}

int BlTEBOCheckPartitionLayout(const char *disk, int isRaid, int *version) {
  if (INVALID(!disk)) return 0;
  const TEBO_PART_LAYOUT *layout = FindLayout(disk, isRaid);
  // Without a match the version stays as it was. Callers set it to 0 first and rely on that.
  if (layout && version) *version = layout->version;
  return layout != nullptr;
}

int TEBOPartitionLayoutIdxGet(int version, int isRaid) {
  for (int i = 0; i < static_cast<int>(std::size(grgAllTeboPartLayout)); i++) {
    const auto &layout = grgAllTeboPartLayout[i];
    if (layout.version == (version ? version : kNewestLayout) && IsForThisModel(layout, isRaid)) return i;
  }
  return -1;
}

const TEBO_PART_LAYOUT *ChooseLayout(const char *disk, const int *version) {
  const int isRaid = TLIBCSupportRAID();
  int wanted = version ? *version : 0;
  // PartitionLayoutGet is asked only if no version was given and the disk has no known layout of
  // its own.
  if (!version && !BlTEBOCheckPartitionLayout(disk, isRaid, &wanted) && PartitionLayoutGet(&wanted) < 0)
    return FAILED("Failed to get partition version"), nullptr;
  const int row = TEBOPartitionLayoutIdxGet(wanted, isRaid);
  if (row >= 0) return &grgAllTeboPartLayout[row];
  const TEBO_PART_LAYOUT *newest = nullptr;
  // Only a wish for the newest layout may fall back to the highest version this model has. Any
  // other version without a row is an error.
  if (wanted == 0 || wanted == kNewestLayout)
    for (const auto &layout : grgAllTeboPartLayout)
      if (IsForThisModel(layout, isRaid) && (!newest || layout.version > newest->version)) newest = &layout;
  if (!newest) FAIL(kErrNotSupported, "Failed to get partition layout: version=%d", wanted);
  return newest;
}

int PartitionLayoutGet(int *version) {
  if (INVALID(!version)) return -1;
  *version = VersionOfSystemArray();
  if (*version < 0) return -1;
  StringList disks;
  // The disks are listed only if the system array gave no version; the first disk with one then
  // decides.
  if (*version == 0 && TEBODiskPortEnum(TLIBCSupportDualhead() ? EUNIT_DEVICE : INTERNAL_DEVICE, &disks.get) < 0)
    return -1;
  for (const char *disk : disks)
    if (*version == 0) *version = VersionOfDisk(Format("/dev/%s", disk).c_str());
  if (*version == 0) *version = kNewestLayout;
  return 0;
}

int PartitionLayoutGetByDisk(PTLIBSZLIST disks, int *version) {
  if (!disks || disks->count == 0 || !version) return FAIL(kErrBadParameter, "BAD PARAMETERS");
  int common = 0;
  for (int i = 0; i < disks->count; i++) {
    const char *disk = disks->items[i];
    int own = 0;
    if (!BlTEBOCheckPartitionLayout(disk, TLIBCSupportRAID(), &own))
      return FAIL(kErrFailure, "Partition layout is not recognized on disk '%s'", disk);
    // The first disk sets the version that the others must have: with 7, 7 and 8 the third one
    // fails. The caller's version is written only after all have agreed.
    if (i > 0 && own != common) {
      return FAIL(kErrFailure,
                  "Partition layout is not the same of disk '%s' (layout version: %d), last version layout is '%d'",
                  disk, own, common);
    }
    common = own;
  }
  *version = common;
  return 0;
}
