// Steps that several changes share.
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/partition.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

// Reads the space again by its path, since a record taken before a change or a wait may be stale.
// Errors are logged at the caller's place, as in the other helpers that take one.
SpaceInfo ReadSpace(const SPACE_INFO &known, Place caller) {
  SpaceInfo space;
  if (TEBOSpaceInfoGet(known.path, Out(space)) == 1 && space) return space;
  return FAIL_AT(caller, kErrNotFound, "Failed to get space info: err=%d, space = [%s]", TLIBCErrGet(), known.path);
}

RaidInfo ReadRaidOf(const char *mdPath, Place caller) {
  RaidInfo raid;
  if (RAIDInfoGet(mdPath, Out(raid)) == 1) return raid;
  return FAIL_AT(caller, kErrNotFound, "Failed to get RAID info of '%s'", mdPath);
}

int WaitForRaid(const char *mdPath, int states, Place caller) {
  if (RAIDRebuildingWait(mdPath, states) == 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "RAID '%s' rebuilding err. Stop waiting", mdPath);
  return -1;
}

const RAID_DISK *FindMember(const RAID_INFO &raid, const char *device) {
  for (const RAID_DISK &member : Each(raid.disks))
    if (strcmp(member.path, device) == 0) return &member;
  return nullptr;
}

// Reads the array anew and demands that each device is a member and in sync. A device that is
// still being rebuilt fails too, so any rebuild has to be over before this is called.
int CheckMembers(const char *mdPath, PTLIBSZLIST devices, Place caller) {
  const RaidInfo raid = ReadRaidOf(mdPath, caller);
  if (!raid) return -1;
  for (int i = 0; i < devices->count; i++) {
    const RAID_DISK *member = FindMember(*raid, devices->items[i]);
    if (!member || member->status != RAID_DISK_IN_SYNC)
      return FAIL_AT(caller, kErrStep, "%s is not in sync in %s", devices->items[i], mdPath);
  }
  return 0;
}

int RefuseReshape(const RAID_INFO &raid, int added, Place caller) {
  // The levels are bits, so one mask covers the three. A RAID_1 of one disk that gets a second has
  // 1 + 1 = 2 and passes at once; with 2 + 1 = 3 disks the array's lost stripes are looked at.
  const bool hasStripes = raid.level & (RAID_1 | RAID_5 | RAID_6) && raid.raidDisks + added > 2;
  return hasStripes ? RefuseLostStripes(raid, caller) : 0;
}

// Takes the state before the change, for CheckBadStripes to compare with afterwards. An array
// whose stripes can't be read counts as having none, so whatever it shows later is taken as new.
BadStripes KnownBadStripes(const SPACE_ADD_DISK_INPUT &request) {
  const KeepRecord keep;
  BadStripes known;
  StringList disks;
  AppendDisks(request, disks);
  for (const RAID_LIST &node : Each(request.space->raids))
    known.merge(ReadBadStripes(*node.info).value_or(BadStripes()));
  // The entries are keyed by partition, so each is cut down to its disk first. Old entries of a
  // disk that is about to be added must go, or they would be subtracted from what its new member
  // has lost.
  std::erase_if(known, [&disks](const auto &member) {
    char disk[128];
    return DiskPartitionNumRemove(member.first.c_str(), disk, sizeof disk) == 0 && disks.Has(disk);
  });
  return known;
}

// The known stripes come by value because looking up a member that isn't in them inserts an empty
// entry, which then counts as 0.
int CheckBadStripes(const SPACE_INFO &space, BadStripes known, Place caller) {
  const SpaceInfo now = ReadSpace(space, caller);
  if (!now) return -1;
  int result = 0;
  for (const RAID_LIST &node : Each(now->raids)) {
    const auto bad = ReadBadStripes(*node.info, caller);
    if (!bad) return -1;
    size_t most = 0;  // a reshape moves them, but makes none
    // Only the numbers are compared. With 3 known and 5 now, 2 are new; with 5 known and 3 now,
    // the inner minimum makes it 3 - 3 = 0, where a plain unsigned 3 - 5 would wrap to a huge
    // number.
    for (const auto &[member, stripes] : *bad)
      most = std::max(most, stripes.size() - std::min(stripes.size(), known[member].size()));
    // The loop goes on after a loss, so every damaged array is reported. The figure is that of the
    // member with the most new stripes, not a sum over the members.
    if (most > 0)
      result = FAIL_AT(caller, kErrLostBlocks, "%s has lost %zu KiB of each disk, which another one couldn't read",
                       node.info->path, most * kStripeKiB);
  }
  return result;
}

int Dump(const SPACE_INFO &space, Place caller) {
  if (TEBOSpaceMapFileDump() < 0)
    return FAIL_AT(caller, kErrStep, "Failed to dump map file for space [%s]", space.path);
  LogLine(LOG_ERR, caller.file, caller.line, "[Info] Success Dump map file");
  return 0;
}

// Merges the disks of all groups, or the single list if there are no groups; with groups,
// request.disks is ignored. After a failed merge the rest is skipped and the list is incomplete.
int AppendDisks(const SPACE_ADD_DISK_INPUT &request, StringList &disks) {
  bool isComplete = static_cast<bool>(disks);
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(request.groups))
    isComplete = isComplete && TLIBCSzListOr(&disks.get, group.disks);
  if (!request.groups && request.disks) isComplete = isComplete && TLIBCSzListOr(&disks.get, request.disks);
  return isComplete ? 0 : FAIL(kErrNoMemory, "Fail to allocate list");
}

// The claims are put into the caller's object, so they can outlast this call and cover the whole
// change.
int ClaimDisks(const SPACE_ADD_DISK_INPUT &request, DiskClaims &claims) {
  StringList disks;
  return AppendDisks(request, disks) < 0 ? -1 : claims.Add(disks.get);
}

// Compares the number of names with the size of the merged list, in which a repeated disk appears
// once. Groups of {a, b} and {b} name 3 disks but merge into 2, so they are refused.
int RefuseDiskTwice(const SPACE_ADD_DISK_INPUT &request) {
  StringList disks;
  int named = !request.groups && request.disks ? request.disks->count : 0;
  for (const SPACE_MULTI_DISKGROUP_IN &group : Each(request.groups)) named += group.disks ? group.disks->count : 0;
  if (AppendDisks(request, disks) < 0) return -1;
  return disks.size() == named ? 0 : FAIL(kErrBadParameter, "a disk is named twice");
}

// The disk's partition in an array that has it as a spare without a slot; empty when there is none.
static std::string IdleSpare(const SPACE_INFO &space, const char *disk) {
  for (const RAID_LIST &node : Each(space.raids)) {
    RAID_DISK *member;
    if (RAIDDiskListSearch(node.info->disks, disk, &member) == 1 && member->status == RAID_DISK_SPARE)
      return member->path;
  }
  return {};
}

// Passes on the result of the search: 1 with partitions found, 0 without, negative on failure.
int FindUnusedPartitions(const SPACE_INFO &space, PartitionList &partitions) {
  StringList all;
  if (!all || PartitionPathEnum(nullptr, &all.get) < 0) return FAILED("Failed to enum partitions");
  return TEBOSpaceVXRUnusedPartitionGet(&space, all.get, Out(partitions));
}

// Tells whether a disk that already carries something of this space may still be given to it: a
// spare in one of its arrays, or for SPACE_DEV_VXR an own disk with an unused partition. Failed
// reads give false, so that the disk then has to pass the usual checks for disks in use.
bool IsLeftOver(const SPACE_INFO &space, const char *disk) {
  if (space.deviceType != SPACE_DEV_VXR) return !IdleSpare(space, disk).empty();
  StringList own;
  PartitionList unused;
  if (!own || TEBOSpaceDiskEnum(&space, &own.get) < 1 || !own.Has(disk) || FindUnusedPartitions(space, unused) != 1)
    return false;
  for (const SPACE_PARTITION_LIST &node : Each(unused))
    if (TLIBCSzListFind(node.disks, disk) >= 0) return true;
  return false;
}

int WaitForOwnDisks(const SPACE_ADD_DISK_INPUT &request) {
  StringList disks, own;
  if (AppendDisks(request, disks) < 0 || TEBOSpaceDiskEnum(request.space, &own.get) < 0) return -1;
  const auto isOwn = [&own](const char *disk) { return own.Has(disk); };
  // Waits only when every requested disk already belongs to the space; a single new one skips it.
  // The size is tested because all_of is true for an empty list.
  if (disks.size() == 0 || !std::all_of(disks.begin(), disks.end(), isOwn)) return 0;
  for (const RAID_LIST &node : Each(request.space->raids))
    if (WaitForRaid(node.info->path, 0) < 0) return -1;
  return 0;
}

int RefuseForeignDisks(const SPACE_INFO &space, PTLIBSZLIST disks) {
  StringList others;
  // Leftovers of this space are kept out of the list, since the checks below would find them in
  // use and refuse them.
  for (int i = 0; disks && i < disks->count; i++)
    if (!IsLeftOver(space, disks->items[i])) others.Push(disks->items[i]);
  const int isInUse = TEBOSpaceDiskIsInUse(others.get);
  if (isInUse != 0) return isInUse < 0 ? -1 : RECORD(kErrDiskInSpace);
  // An SSD cache may take disks from the internal and cache containers, other spaces from the
  // internal and EUNIT ones.
  const int places = space.referenceType == SPACE_REF_SSD_CACHE ? DISK_CONTAINER_INTERNAL | DISK_CONTAINER_CACHE
                                                                : DISK_CONTAINER_INTERNAL | DISK_CONTAINER_EUNIT;
  return RefuseDisksInUse(others.get, places);
}

// Turns disks into the devices that can join an array. The caller owns the list in *devices
// afterwards and must hand in a pointer that owns nothing, because it is overwritten.
int InitDisks(SPACE_INFO *space, PTLIBSZLIST disks, RAID_INFO *raid, PTLIBSZLIST *devices) {
  if (!space || !disks || !devices) return FAIL(kErrBadParameter, "bad parameters");
  if (space->referenceType == SPACE_REF_SSD_CACHE)
    return TEBOSpaceSSDCacheDiskInit(disks, devices) == 0 ? 0 : FAILED("failed to init disks");
  constexpr int kOnDataPartitions = SPACE_REF_VOLUME | SPACE_REF_ISCSI | SPACE_REF_POOL | SPACE_REF_UNUSED;
  // For other kinds of reference this returns 0 and leaves *devices untouched. Callers therefore
  // set it to null first and treat a null list as a failure, even though the result was 0.
  if (!(space->referenceType & kOnDataPartitions)) return 0;
  StringList found, newDisks;
  for (int i = 0; i < disks->count; i++) {
    // A disk that is already a spare keeps its partition and is passed on as it is; only the rest
    // are partitioned.
    const std::string spare = IdleSpare(*space, disks->items[i]);
    if (!(spare.empty() ? newDisks.Push(disks->items[i]) : found.Push(spare))) return RECORD(kErrNoMemory);
  }
  if (newDisks.size() > 0) {
    SPACE_DISK_INPUT request = {};
    request.protection = space->protection;
    request.deviceType = space->deviceType;
    request.disks = newDisks.get;
    request.space = space;
    request.raid = raid;
    request.level = raid ? &raid->level : nullptr;
    PTLIBSZLIST partitions = nullptr;
    const bool areMade =
        TEBOSpaceDiskInit(&request, &partitions, nullptr) == 0 && TLIBCSzListOr(&found.get, partitions);
    // The names have been merged into the found list by now, so the temporary list is freed on
    // success and failure alike.
    TLIBCSzListFree(partitions);
    if (!areMade) return FAILED("failed to init disks");
  }
  *devices = std::exchange(found.get, nullptr);
  return 0;
}

// The record isn't updated by the removals: it still names the removed members and has to be read
// again before further use.
int RemoveFaultyMembers(const SPACE_INFO &space) {
  for (const RAID_LIST &node : Each(space.raids))
    for (const RAID_DISK &member : Each(node.info->disks))
      if (member.status & RAID_DISK_FAULTY && RAIDRemoveDisk(node.info->path, member.path, 0) < 0)
        return FAILED("Failed to remove '%s' from '%s'", member.path, node.info->path);
  return 0;
}

// Writes to the disks of the request together with the given devices. A failed update is only
// logged and doesn't stop the change; -1 means that the list couldn't be built.
int WriteBlockTo(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST devices) {
  StringList disks;
  if (AppendDisks(request, disks) < 0 || !TLIBCSzListOr(&disks.get, devices)) return -1;
  const SPACE_BLOCK_UPDATE_IN update = {request.space, nullptr, nullptr, nullptr, disks.get};
  if (TEBOSpaceBlockUpdate(&update) < 0) LOG(LOG_ERR, "Failed to update tebo-block of %s", request.space->path);
  return 0;
}

int TEBOSpaceRAIDAddDisk(const SPACE_ADD_DISK_INPUT *request, const char *mdPath, PTLIBSZLIST devices) {
  if (!request || !request->space || !mdPath || !devices) return FAIL(kErrBadParameter, "bad parameters");
  const RaidInfo raid = ReadRaidOf(mdPath);
  if (!raid || WriteBlockTo(*request, devices) < 0) return -1;
  for (int i = 0; i < devices->count; i++) {
    const char *device = devices->items[i];
    // Devices that are members already, such as reused spares, are skipped, so a call that stopped
    // halfway can be repeated.
    if (!FindMember(*raid, device) && RAIDAdd(mdPath, device) < 0)
      return FAILED("Failed to add %s into %s", device, mdPath);
  }
  return 0;
}

int AddDisks(const SPACE_ADD_DISK_INPUT &request, PTLIBSZLIST disks, RAID_INFO &raid, StringList *devices) {
  StringList own;
  StringList &added = devices ? *devices : own;
  // The list that a StringList starts with is freed here, as InitDisks would overwrite the pointer
  // and leak it. The null also shows afterwards whether a list was delivered.
  TLIBCSzListFree(std::exchange(added.get, nullptr));
  if (InitDisks(request.space, disks, &raid, &added.get) < 0 || !added) return FAILED("failed to init disk");
  if (TEBOSpaceRAIDAddDisk(&request, raid.path, added.get) == 0) return 0;
  return FAILED("failed to add disk into RAID: %s", raid.path);
}

// Adds the devices and then raises the number of disks, which starts the work but doesn't wait for
// its end; that is left to the caller.
int WidenRaid(const SPACE_ADD_DISK_INPUT &request, const char *mdPath, PTLIBSZLIST devices) {
  if (WaitForRaid(mdPath, kWorking) < 0) return -1;
  const RaidInfo raid = ReadRaidOf(mdPath);
  // The array is read only after the wait, so its members and disk count are those that the work
  // before has left.
  if (!raid || (raid->level != RAID_1 && RefuseReshape(*raid, devices->count) < 0)) return -1;
  if (TEBOSpaceRAIDAddDisk(&request, mdPath, devices) < 0) return FAILED("failed to add disk into RAID: %s", mdPath);
  // The count passed is that of the new devices, not the total: two devices for an array of four
  // give 2, not 6.
  if (RAIDDevCountChange(mdPath, devices->count) == 0) return 0;
  return FAILED("Failed to change disk count (%d) of RAID [%s]", devices->count, mdPath);
}
