/*
 * Brings room that the disks of a space already have into use, layer by layer: the arrays first,
 * then the volume group and its volume, then the virtual spaces on top. A layer can only grow into
 * what the one below offers, so TEBOSpaceExpandUnalloc waits for the arrays to sync and reads the
 * space anew between steps. Missing bitmaps are set after the arrays have grown and settled.
 */
#include "common/common.h"

#include <inttypes.h>
#include <tebosdk/ha.h>
#include <tebosdk/steps/spacechange.h>
#include <tebosdk/vspace.h>

#include "common/spaces/raid_bitmap.h"
#include "common/spaces/vg_lock.h"
#include "spacechange/spacechange_internal.h"

namespace {

int WaitForRaids(const SPACE_INFO &space) {
  for (const RAID_LIST &node : Each(space.raids))
    if (WaitForRaid(node.info->path, kWorking) < 0)
      return FAILED("failed to wait RAID sync done. Stop waiting space [%s]", space.path);
  return 0;
}

// Where all members of an array have become larger, it does.
int GrowRaids(const SPACE_INFO &space, StringList &grown, StringList &withBitmap) {
  for (const RAID_LIST &node : Each(space.raids)) {
    const RAID_INFO &raid = *node.info;
    uint64_t kibibytes;
    uint32_t limit;
    // An array that can't grow is skipped without an error, so a call with nothing to expand still
    // goes through the later steps.
    if (TEBOSpaceIsRAIDCanDo(SPACE_TASK_EXPAND_UNALLOCATED, &raid, nullptr) != 1 ||
        RAIDExpansible(&raid, &kibibytes) != 1)
      continue;
    const uint64_t size = RAIDSizeLimitGet(&limit) ? limit : 0;
    // Noted before RAIDExpand, since GiveBitmaps works on a later read and couldn't tell that a
    // missing bitmap had been there.
    if (HasBitmap(raid.number)) withBitmap.Push(raid.path);
    if (RAIDExpand(raid.path, size) < 0) return FAILED("Failed to expand %s with size %" PRIu64, raid.path, size);
    grown.Push(raid.path);
  }
  return 0;
}

// Also to a large array that lost its bitmap to a change that was cut off. Without one, a power cut costs hours, but no data.
void GiveBitmaps(const SPACE_INFO &space, const StringList &withBitmap) {
  for (const RAID_LIST &node : Each(space.raids)) {
    const RAID_INFO &raid = *node.info;
    if (!HasBitmap(raid.number) && (withBitmap.Has(raid.path) || IsLargeRaid(raid))) SetBitmap(raid.path, "internal");
  }
}

int GrowGroup(const SPACE_INFO &space) {
  const char *vgPath = space.vg->path;
  // Held from the read of the group until its volume has grown; JoinGroup relies on its caller for
  // this lock.
  const VgLock lock;
  if (!lock) return -1;
  Owned<LVM_VG_SB, LVMVgSBFree> vg;
  if (LVMVgSBGet(vgPath, Out(vg)) != 1) return FAIL(kErrQuery, "Failed to read %s", vgPath);
  // An array that came to the space is in its group, unless its expansion was cut off.
  for (const RAID_LIST &node : Each(space.raids))
    if (TLIBCSzListFind(vg->pvs, node.info->path) < 0 && JoinGroup(space, node.info->path) < 0) return -1;
  VgInfo group;
  if (LVMVgSB2Info(vg.get(), Out(group)) < 0) return -1;
  if (LVMVgExpansible(group.get(), nullptr) > 0 && LVMPvExpand(group.get()) < 0)
    return FAILED("Failed to expand %s", vgPath);
  constexpr int kHasVolume = SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_UNUSED;
  // The physical volumes have been dealt with by now. The volume "lv" follows only for the kinds
  // of reference in the mask and outside a pool; otherwise new room stays free in the group.
  if (!(space.referenceType & kHasVolume) || IsInPool(space) || LVMLvExpand(vgPath, "lv", 0) == 0) return 0;
  return FAILED("Failed to expand %s ", vgPath);
}

}  // namespace

int TEBOSpaceExpandUnalloc(const SPACE_ADD_DISK_INPUT *request) {
  if (!request || !request->space || !request->space->raids) return FAIL(kErrBadParameter, "bad parameters");
  if (WaitForRaids(*request->space) < 0) return -1;
  SpaceInfo space = ReadSpace(*request->space);
  StringList grown, withBitmap;
  if (!space || GrowRaids(*space, grown, withBitmap) < 0) return -1;
  NotifyAddDiskProgressMultiDev(request, kStepRebuild, grown.get);
  // The record is read again after the sync, so that GiveBitmaps and GrowGroup see the arrays as
  // they are after growing.
  if (WaitForRaids(*space) < 0 || !(space = ReadSpace(*space))) return -1;
  GiveBitmaps(*space, withBitmap);
  if (space->vg && (GrowGroup(*space) < 0 || Dump(*space) < 0)) return -1;
  if (!(space = ReadSpace(*space))) return -1;
  if (space->referenceType != SPACE_REF_SSD_CACHE) TEBOHASpaceExpandUnallocDL(request);
  const VSPACE_RESIZE_REQ resize = {space.get(), request->progress};
  return TEBOVSpaceResizeAll(&resize, nullptr, 0) < 0 ? FAILED("failed to update virtual space size") : 0;
}
