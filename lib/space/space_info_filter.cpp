/*
 * Builds the list of spaces as they are now. The mapping file names the known ones; those that the
 * filter can't rule out are read live, and a pool also yields its volumes and LUNs. Then the tasks
 * of the building file are laid over them, and spaces that are still being created are added. The
 * full filter comes last, because a condition on the action can't be judged before the tasks are
 * in. The other two entry points only prepare a filter for this one.
 */
#include "common/common.h"

#include <tebosdk/vspace.h>

#include "common/tmp_files.h"
#include "space/space_internal.h"

namespace {

using Spaces = std::vector<SpaceInfo>;  // single records

// Tasks of other programs, by what they mean here.
bool MakesSpace(int task) { return task == SPACE_TASK_CREATE || task == 2 || task == 15 || task == 17; }
bool KeepsCacheBusy(int task) { return task == 3 || task == 18; }

// Whether reading the live state of a space can be spared: what the mapping file tells never changes with it.
bool IsRuledOut(const SPACE_FILTER &filter, const SPACE_INFO &known) {
  if (known.referenceType == SPACE_REF_POOL) return false;  // its volumes count, too
  SPACE_FILTER lasting = filter;
  // Disks and actions belong to the live state, which the mapping file can't answer for. Passing
  // the remaining conditions only means that the space is worth reading.
  lasting.disk = nullptr;
  lasting.action = nullptr;
  return !TEBOSpaceFilterMatch(&lasting, &known);
}

// The volumes and LUNs of a pool, which share its group and its arrays.
void AddPoolVolumes(const SPACE_FILTER &filter, const SPACE_INFO &pool, Spaces &spaces) {
  // Copied once, when the first volume is kept, and then shared by all that follow. A pool with no
  // fitting volume costs no copy.
  LVM_VG_INFO *vg = nullptr;
  RAID_LIST *raids = nullptr;
  for (const LVM_LV &lv : Each(pool.vg->lvs)) {
    SpaceInfo space(TEBOSpaceInfoAlloc());
    if (!space) return;
    *space = pool;
    // The assignment has also copied the pool's pointers. They are cleared at once, since a record
    // dropped further down would otherwise free what the pool still owns.
    space->next = nullptr;
    space->vg = nullptr;
    space->raids = nullptr;
    space->referenceType = lv.referenceType;
    space->size = lv.size;
    CopyText(space->reference, sizeof space->reference, lv.reference);
    CopyText(space->path, sizeof space->path, lv.path);
    if (!TEBOSpaceFilterMatch(&filter, space.get())) continue;
    if (!vg) {
      VgInfo vgCopy = CopyVg(*pool.vg);
      RaidList raidsCopy = CopyRaids(pool.raids);
      if (!vgCopy || !raidsCopy) return LOG(LOG_ERR, "failed to get %s", vgCopy ? "RAIDInfo" : "LVMInfo");
      // Released only when both copies exist, so that a failure of one still frees the other.
      vg = vgCopy.release();
      raids = raidsCopy.release();
    }
    space->vg = vg;
    space->raids = raids;
    // Each volume that takes the shared group and arrays counts itself on both, so they can't be
    // freed while another record needs them.
    vg->references++;
    raids->references++;
    spaces.push_back(std::move(space));
  }
}

Spaces Registered(const SPACE_FILTER &filter, SpaceInfo mapping) {
  constexpr int kKnownTypes = SPACE_REF_ALL;
  Spaces spaces;
  for (const SPACE_INFO &known : Each(mapping)) {
    if (!(known.referenceType & kKnownTypes)) {
      LOG(LOG_ERR, "bad space type: %s(%d) ", known.path, known.referenceType);
      continue;
    }
    if (IsRuledOut(filter, known)) continue;
    SpaceInfo space = LiveSpace(known);
    const bool isPool = known.referenceType == SPACE_REF_POOL;
    // A space that can't be read is passed over without failing the whole list. A pool needs both
    // parts, because AddPoolVolumes uses its group unchecked.
    if (!space || (isPool && (!space->vg || !space->raids))) continue;
    // Must come before the next line, which may move the pool away. It also puts the volumes ahead
    // of their pool.
    if (isPool) AddPoolVolumes(filter, *space, spaces);
    if (TEBOSpaceFilterMatch(&filter, space.get())) spaces.push_back(std::move(space));
  }
  return spaces;
}

// Volumes and LUNs are recognised by their reference, the other types by their path.
bool IsTaskOf(const SPACE_INFO &building, const SPACE_INFO &space) {
  switch (building.referenceType) {
    case SPACE_REF_POOL:
    case SPACE_REF_SSD_CACHE:
    case SPACE_REF_UNUSED:
      return strcmp(building.path, space.path) == 0;
    case SPACE_REF_VOLUME:
    case SPACE_REF_ISCSI:
      return strcmp(building.reference, space.reference) == 0;
    default:
      return false;
  }
}

void CopyTask(const SPACE_INFO &from, SPACE_INFO &to) {
  // A task without a status of its own leaves the space's status as it was, while the fields below
  // are overwritten in any case.
  if (from.status > 0) to.status = from.status;
  to.action = from.action;
  to.task = from.task;
  to.step = from.step;
  to.done = from.done;
  to.total = from.total;
  to.pid = from.pid;
}

void CopyTaskToCache(const SPACE_INFO &space, const Spaces &spaces) {
  if (!(space.referenceType & (SPACE_REF_VOLUME | SPACE_REF_ISCSI))) return;
  if (!KeepsCacheBusy(space.task)) return;
  const Heap<char> uuid(TEBOSpaceUUIDGet(&space));
  for (const SpaceInfo &cache : spaces) {
    // The reference of a cache is the UUID of the space that it serves, so that is what links the
    // two.
    if (!uuid || cache->referenceType != SPACE_REF_SSD_CACHE || strcmp(cache->reference, uuid.get()) != 0) continue;
    return CopyTask(space, *cache);
  }
}

// Lets the spaces show what works on them, and adds those that are only being created.
void AddTasks(Spaces building, Spaces &spaces) {
  // Tasks on a pool go to the pool and to all that lies in it. The second round comes later so
  // that a volume's own task wins: if the pool is busy with one task and a volume with another,
  // the volume shows its own.
  for (const SpaceInfo &task : building)
    for (const SpaceInfo &space : spaces)
      if (strcmp(task->path, space->poolPath) == 0 ||
          (space->referenceType == SPACE_REF_POOL && IsTaskOf(*task, *space)))
        CopyTask(*task, *space);
  for (const SpaceInfo &task : building)
    for (const SpaceInfo &space : spaces)
      if (space->referenceType != SPACE_REF_POOL && IsTaskOf(*task, *space)) CopyTask(*task, *space);
  // Has to wait for both rounds, as it passes on the task that each space has ended up with.
  for (const SpaceInfo &space : spaces) CopyTaskToCache(*space, spaces);
  // Only spaces that were there before count as existing. A count is kept, not an iterator,
  // because adding to the vector may move its contents.
  const size_t registered = spaces.size();
  for (SpaceInfo &task : building) {
    if (!MakesSpace(task->task)) continue;
    if (std::none_of(spaces.begin(), spaces.begin() + static_cast<ptrdiff_t>(registered),
                     [&](const SpaceInfo &space) { return IsTaskOf(*task, *space); }))
      spaces.push_back(std::move(task));
  }
}

int ReadTasks(Spaces &building) {
  BuildTasks tasks;
  if (TEBOSpaceBuildFileGet(Out(tasks)) < 0) return FAILED("failed to parse building space file");
  // Tasks that yield no space are skipped without an error.
  for (const SPACE_BUILD_FILE_OBJ &task : Each(tasks))
    if (SpaceInfo space = BuildingSpace(task)) building.push_back(std::move(space));
  return 0;
}

// A space is also found by the device of a layer over it.
void ResolveLayer(SPACE_FILTER &filter, char *path, int size) {
  const KeepRecord keep;
  // On success the filter points into the caller's buffer, which must therefore live as long as
  // the filter. Otherwise the path stays as it was given.
  if (filter.path && TEBOVSpaceLayerSpacePathGet(filter.path, path, size) == 0) filter.path = path;
}

}  // namespace

// Returns the number of spaces, or a negative value. The list must be null on entry, so that an
// earlier one isn't lost, and the caller owns what it gets.
int TEBOSpaceInfoFilter(const SPACE_FILTER *filter, SPACE_INFO **list) {
  const AsRoot root;
  if (!filter || !list || *list) return FAIL(kErrBadParameter, "Bad parameters");
  if (IsOwnFile("/tmp/.no_volume")) return 0;
  SPACE_FILTER wanted = *filter;
  char path[128];
  ResolveLayer(wanted, path, sizeof path);
  SpaceInfo mapping;
  if (TEBOSpaceMapFileParse(kMappingFile, Out(mapping)) < 0) return FAILED("Failed to enum spaces from mapping file");
  SPACE_FILTER lasting = wanted;
  lasting.action = nullptr;  // a task changes what a space does
  Spaces spaces = Registered(lasting, std::move(mapping)), building;
  if (ReadTasks(building) < 0) return FAILED("Failed to enum spaces from building file");
  if (!building.empty()) AddTasks(std::move(building), spaces);
  // Applies the action now that it is known. Spaces added from the tasks meet the filter here for
  // the first time.
  std::erase_if(spaces, [&](const SpaceInfo &space) { return !TEBOSpaceFilterMatch(&wanted, space.get()); });
  SPACE_INFO **end = list;
  for (SpaceInfo &space : spaces) {
    // A failed check is reported, but the space stays in the list.
    if (TEBOVSpaceInfoCheck(space.get()) < 0) FAILED_BY("failed to check virtual space.");
    *end = space.release();
    end = &(*end)->next;
  }
  // Releasing the records has emptied the holders, not the vector, so its size is still the number
  // of spaces.
  return static_cast<int>(spaces.size());
}

int TEBOSpaceInfoEnum(int referenceTypes, SPACE_INFO **list) {
  SPACE_FILTER filter = {};
  filter.referenceTypes = &referenceTypes;
  return TEBOSpaceInfoFilter(&filter, list);
}

// Returns 1 when found, 0 when not and -1 on failure. Two or more matches also give 1, and all of
// them are then in the list.
int TEBOSpaceInfoGet(const char *path, SPACE_INFO **space) {
  if (!path || !space || *space) return FAIL(kErrBadParameter, "Bad parameters");
  SPACE_FILTER filter = {};
  filter.path = path;
  const int count = TEBOSpaceInfoFilter(&filter, space);
  if (count < 0) LOG(LOG_DEBUG, "Failed to FILTER space info: %s", path);
  return count < 0 ? -1 : count > 0;
}
