/*
 * Decides whether disks with larger sectors may join a space. LargestSectorOf measures the new
 * disks and SectorOf the arrays that exist; the answer is 0 to allow and negative to refuse or
 * when a sector size can't be read. RefuseMixedGroup looks at the arrays of the group first and
 * then hands over to RefuseLargerSectors, which asks what lies on top.
 */
#include "common/common.h"

#include "common/spaces/sectors.h"
#include "spacechange/spacechange_internal.h"

namespace {

// Initiators know a LUN by its sectors, and would find their partitions no more. A file system could not be mounted. A cache
// goes on writing single sectors, which never get to such a disk.
int RefuseSectorOn(const char *device, int type, int sector, Place caller) {
  if (type == SPACE_REF_ISCSI) return FAIL_AT(caller, kErrNotSupported, "%s is a LUN with smaller sectors", device);
  if (type == SPACE_REF_SSD_CACHE) return FAIL_AT(caller, kErrNotSupported, "%s has smaller sectors", device);
  if (type != SPACE_REF_VOLUME) return 0;
  const AsRoot root;
  constexpr int kNothingThere = 2;
  // blkid exits with 2 when it recognises nothing, and then there are no blocks that could be too
  // small.
  const ToolOutput found = RunForOutput({"/sbin/blkid", "-p", "-o", "value", "-s", "BLOCK_SIZE", device});
  if (found.status == kNothingThere) return 0;
  const auto block = ParseNumber(Trim(found.text));
  if (found.status != 0) return FAIL_AT(caller, kErrCommand, "Failed to find out what lies on %s", device);
  // For new sectors of 4096 bytes, blocks of 512 are refused and blocks of 4096 pass.
  return block && *block < sector
             ? FAIL_AT(caller, kErrNotSupported, "%s has blocks of %d bytes, too small for a disk", device, *block)
             : 0;
}

}  // namespace

int RefuseLargerSectors(const SPACE_INFO &space, PTLIBSZLIST disks, Place caller) {
  const int sector = LargestSectorOf(disks, caller);
  if (sector < 0) return -1;
  bool isLarger = false;
  for (const RAID_LIST &node : Each(space.raids)) {
    const int own = SectorOf(node.info->path, caller);
    if (own < 0) return -1;
    isLarger = isLarger || own < sector;
  }
  if (!isLarger) return 0;
  if (space.referenceType != SPACE_REF_POOL)
    return RefuseSectorOn(*space.topPath ? space.topPath : space.path, space.referenceType, sector, caller);
  // In a pool each LV is judged by its own use, and the first refusal counts for the whole pool.
  for (const LVM_LV &lv : Each(space.vg ? space.vg->lvs : nullptr))
    if (RefuseSectorOn(lv.path, lv.referenceType, sector, caller) < 0) return -1;
  return 0;
}

int RefuseMixedGroup(const SPACE_INFO &space, PTLIBSZLIST devices, Place caller) {
  const int sector = LargestSectorOf(devices, caller);
  if (sector < 0) return -1;
  int own = sector;
  // One array with the new sector size is enough, so the search stops there. A space without
  // arrays passes too, as own starts out equal.
  for (const RAID_LIST &node : Each(space.raids))
    if ((own = SectorOf(node.info->path, caller)) < 0 || own == sector) break;
  if (own < 0) return -1;
  if (own == sector) return RefuseLargerSectors(space, devices, caller);  // a volume that grows gets them
  return FAIL_AT(caller, kErrNotSupported, "%s has sectors of %d bytes, the new disks have %d", space.path, own,
                 sector);
}
