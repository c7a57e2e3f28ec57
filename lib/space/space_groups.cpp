// Every machine calls its first volume group and its first volume the same, and disks go from one machine to another.
#include "common/common.h"

#include <map>
#include <set>

#include "common/spaces/foreign_groups.h"
#include "common/spaces/identity.h"
#include "common/spaces/space_block_lock.h"
#include "common/spaces/vg_lock.h"
#include "space/space_internal.h"

namespace {

// The former list is freed first, so pointers into it, such as those in a Newcomer, are dead after
// this call.
int Enumerate(VgList &groups) {
  groups.reset();
  return LVMVgSBEnum(Out(groups)) < 0 ? FAILED("Failed to enum LVM VG list") : 0;
}

// Since two groups can share a name, a running volume with the right path proves nothing: its
// group's UUID must match, too. One volume that doesn't run is enough for false, and so is a group
// without volumes.
bool Runs(const LVM_VG_SB &group) {
  for (const LVM_LV &lv : Each(group.lvs)) {
    const auto running = RunningVolume(lv.path);
    if (!running || running->group != group.uuid) return false;
  }
  return group.lvs;
}

// What this machine had when its spaces changed last.
SpaceInfo NewestHistory() {
  SpaceInfo spaces;
  std::string newest = ReadFirstLine(kNewestHistory).value_or("");
  // Where the noted file doesn't exist, the last one that the pattern finds takes its place. With
  // neither, the list stays empty.
  if (access(newest.c_str(), F_OK) != 0) {
    const auto files = Glob(Format("%s/space_history?*.xml", kHistoryFolder));
    newest = files && !files->empty() ? files->back() : "";
  }
  if (!newest.empty()) TEBOSpaceMapFileParse(newest.c_str(), Out(spaces));
  return spaces;
}

struct Newcomer {
  const LVM_VG_SB *group, *owner;  // of its name
};

// Those whose name another group keeps: the one that runs, else the one that is known here.
std::vector<Newcomer> Newcomers(const VgList &groups) {
  SpaceInfo history;
  // 2 for a group that runs, 1 for one in the history, 0 for the rest. The history is read only
  // when a group that doesn't run has to be ranked.
  const auto rank = [&history](const LVM_VG_SB &group) {
    if (Runs(group)) return 2;
    if (!history) history = NewestHistory();
    for (const SPACE_INFO &space : Each(history))
      if (space.vg && strcmp(space.vg->uuid, group.uuid) == 0) return 1;
    return 0;
  };
  // The keys are views of the paths in the list, which must outlive this map.
  std::map<std::string_view, const LVM_VG_SB *> owners;
  std::vector<Newcomer> newcomers;
  for (const LVM_VG_SB_LIST &node : Each(groups)) {
    if (!std::string_view(node.vg->path).starts_with("/dev/vg")) continue;  // none of a space
    // The owner is a reference into the map, so the swap below changes the map itself. If A with
    // rank 0 comes first and B with rank 2 follows under the same name, B becomes the owner and A
    // the newcomer. With equal ranks the earlier one stays.
    const LVM_VG_SB *&owner = owners[node.vg->path], *other = node.vg;
    if (owner && rank(*other) > rank(*owner)) std::swap(owner, other);
    if (owner)
      newcomers.push_back({other, nullptr});
    else
      owner = other;
  }
  // Filled in only now, because a later group of the same name may still have taken the place of
  // an earlier owner.
  for (Newcomer &each : newcomers) each.owner = owners[each.group->path];
  return newcomers;
}

// Groups are compared by UUID as soon as one side has a group, so a space with a group is never
// the same as one without. Otherwise the first arrays decide.
bool IsSame(const SPACE_INFO &one, const SPACE_INFO &other) {
  if (one.vg || other.vg) return one.vg && other.vg && strcmp(one.vg->uuid, other.vg->uuid) == 0;
  return one.raids && other.raids && strcmp(one.raids->info->uuid, other.raids->info->uuid) == 0;
}

// The views point into the space's own text and are valid only as long as it is.
std::set<std::string_view> PlacesOfVolumes(const SPACE_INFO &space) {
  std::set<std::string_view> places;
  if (space.referenceType == SPACE_REF_VOLUME) places.insert(space.reference);
  for (const LVM_LV &lv : Each(space.referenceType == SPACE_REF_POOL && space.vg ? space.vg->lvs : nullptr))
    if (lv.referenceType == SPACE_REF_VOLUME) places.insert(lv.reference);
  return places;
}

bool Meet(const SPACE_INFO &one, const SPACE_INFO &other) {
  const auto places = PlacesOfVolumes(one);
  for (const std::string_view place : PlacesOfVolumes(other))
    if (places.contains(place)) return true;
  return false;
}

void Rename(const LVM_VG_SB &group, const LVM_VG_SB &owner) {
  // First, by its UUID: where this process ends after the renaming, nobody else would start it.
  const bool isStarted = LVMVgActivate(owner.uuid) == 0;
  StringList paths;
  TEBOSpacePathUnusedGet(IsPoolPath(group.path) ? SPACE_UNUSED_POOL : SPACE_UNUSED_VG, 1, &paths.get);
  // Nothing is reported when this fails. TellApart reads the groups again and leaves out those
  // that still clash.
  if (paths.size() != 1 || LVMVgRename(nullptr, group.uuid, BaseName(paths[0])) < 0) return;
  LOG(LOG_ERR, "[Info] %s (%s) is %s now: another group has its name", group.path, group.uuid, paths[0]);
  if (!isStarted) LVMVgActivate(owner.name);  // the other's volumes were in the way
}

// Finds the group by its address, not by its name, which isn't unique here. The node is cut off
// from its successors before it is freed, as the function frees a whole list.
void Remove(VgList &groups, const LVM_VG_SB *group) {
  LVM_VG_SB_LIST *list = groups.release(), **node = &list;
  while (*node && (*node)->vg != group) node = &(*node)->next;
  if (LVM_VG_SB_LIST *found = *node) {
    *node = std::exchange(found->next, nullptr);
    LVMVgSBListFree(found);
  }
  groups.reset(list);
}

void TakeNamesBack(const VgList &groups) {
  const KeepRecord keep;
  for (const LVM_VG_SB_LIST &node : Each(groups)) {
    bool wasTaken = false;
    // This form of "or" calls TakeNameBack for each volume, even after one has already succeeded.
    for (const LVM_LV &lv : Each(node.vg->lvs)) wasTaken |= TakeNameBack(lv.path, node.vg->uuid);
    if (wasTaken) LVMVgActivate(node.vg->uuid);
  }
}

int TellApart(VgList &groups) {
  // A first look without the lock, so that the usual case without a clash costs no waiting.
  if (Newcomers(groups).empty()) return 0;
  if (const VgLock lock; lock) {  // others may be at it
    // Another process may have renamed groups before the lock was gained, so the earlier list
    // can't be relied on.
    if (Enumerate(groups) < 0) return -1;
    for (const Newcomer &each : Newcomers(groups)) Rename(*each.group, *each.owner);
  }
  // Read again, as the renaming has made the names in the list stale. This also runs when the lock
  // wasn't gained, and then the clashing groups are just left out.
  if (Enumerate(groups) < 0) return -1;
  for (const auto &[group, owner] : Newcomers(groups)) {
    LOG(LOG_ERR, "%s (%s) can't be used: another group has its name", group->path, group->uuid);
    Remove(groups, group);
  }
  return 0;
}

}  // namespace

// Names are taken back before clashes are looked for, and clients are stopped last, when only
// groups with distinct names are left in the list.
int ReadGroups(VgList &groups) {
  if (Enumerate(groups) < 0) return -1;
  TakeNamesBack(groups);
  if (TellApart(groups) < 0) return -1;
  StopClientsOfLuns();
  for (const LVM_VG_SB_LIST &node : Each(groups))
    for (const LVM_LV &lv : Each(node.vg->lvs)) StopClientsOf(lv.path);
  return 0;
}

int FollowGroup(const RAID_INFO &raid, const LVM_VG_SB &group) {
  if (LVMVgActivate(group.name) < 0) return -1;
  SPACE_INFO space = {};
  // This record serves only to name the lock. A pool is locked by its group's path, a single
  // volume by its device: "/dev/vg1" stays as it is, "/dev/vg1000" becomes "/dev/vg1000/lv".
  CopyText(space.path, sizeof space.path, IsPoolPath(group.path) ? group.path : Format("%s/lv", group.path));
  const SpaceBlockLock lock(space);
  const Block block(lock ? TEBOSpaceBlockAlloc() : nullptr);
  // Without the lock there is no block either, so this fails, too. The UUID must agree before the
  // new path is written, or another group's block would be changed.
  if (!block || TEBOSpaceRAIDBlockGet(&raid, block.get()) != 1 || strcmp(block->vgUuid, group.uuid) != 0) return -1;
  CopyText(block->vgPath, sizeof block->vgPath, group.path);
  StringList disks;
  for (const RAID_DISK &member : Each(raid.disks)) disks.Push(member.path);
  return TEBOSpaceDiskBlockSet(disks.get, block.get());
}

void PutKnownFirst(SpaceInfo &spaces) {
  SpaceInfo history;
  // Counts the known spaces before this one. With three in the history, the second gets 1 and an
  // unknown one gets 3, behind all the known.
  const auto age = [&history](const SPACE_INFO &space) {
    if (!history) history = NewestHistory();
    int before = 0;
    for (const SPACE_INFO &known : Each(history)) {
      if (IsSame(known, space)) break;
      before++;
    }
    return before;
  };
  std::vector<SPACE_INFO *> sorted;
  for (SPACE_INFO &space : Each(spaces)) {
    // Meet comes first, so the history isn't read unless two spaces claim the same place.
    const auto isNewer = [&](const SPACE_INFO *other) { return Meet(*other, space) && age(space) < age(*other); };
    // Goes before the first space that it clashes with and that is newer here; without a clash it
    // goes to the end, which keeps the former order.
    sorted.insert(std::find_if(sorted.begin(), sorted.end(), isNewer), &space);
  }
  // The list gives up its records before they are linked anew. Otherwise the reset below would
  // free what it is about to take over.
  static_cast<void>(spaces.release());
  SPACE_INFO *list = nullptr;
  for (auto space = sorted.rbegin(); space != sorted.rend(); ++space) {
    (*space)->next = list;
    list = *space;
  }
  spaces.reset(list);
}
