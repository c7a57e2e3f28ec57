/*
 * Works out the present spaces and writes them to the mapping file, with their descriptions in the
 * meta file and a dated copy in the history. Dump lets Rebuild gather its data without holding the
 * locks, then takes them and writes only if neither file has changed since the start; otherwise it
 * begins again. Rebuild::Run loads the registered spaces and the volume groups and hands the
 * arrays to AddRaid in the order of their numbers. AddRaid joins an array to a listed space, makes
 * a new one, falls back on the registered one or leaves the array out.
 */
#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "base/change.h"
#include "common/file_marks.h"
#include "common/local_time.h"
#include "common/spaces/unfinished_spaces.h"
#include "space/space_internal.h"

namespace {

constexpr int kLastInternalArray = 100;

// For /dev/vg1 a pool lies on the group itself, and another space on /dev/vg1/lv.
std::string PathOn(int referenceType, const std::string &vgPath) {
  return referenceType == SPACE_REF_POOL ? vgPath : vgPath + "/lv";
}

// The size comes from the type of the array, so a plain pointer doesn't compile and no caller can
// pass a wrong size.
template <size_t size>
void Fill(char (&field)[size], std::string_view text) {
  CopyText(field, size, text);
}

// Finds out anew which spaces there are, from the arrays, the volume groups and what is written on the disks. A space
// that can't be examined now stays as it was registered: a reader that misses it would take what lies on it for
// deleted.
class Rebuild {
 public:
  int Run();

  // Dump reads these results after Run has succeeded. After a failure they may hold only a part.
  SpaceInfo spaces;
  Metas metas;
  // Grows with each space that Add takes in. AddRaid also compares it before and after AddUnread
  // to see whether a space was added.
  int count = 0;

 private:
  int AddSingleDisk();
  int AddRaid(const RAID_INFO &raid);
  bool JoinKnownGroup(const RAID_INFO &raid, const TEBO_BLOCK &block);
  int AddSpace(const RAID_INFO &raid, const TEBO_BLOCK &block, const LVM_VG_SB *group);
  void AddUnread(const RAID_INFO &raid);
  SPACE_INFO *FindRegistered(const char *mdPath);
  bool IsTaken(const std::string &vgPath, const char *uuid);
  void KeepApart(SPACE_INFO &space);
  bool FillGroup(SPACE_INFO &space, const TEBO_BLOCK &block, const LVM_VG_SB *group);
  void NameVolume(LVM_LV &lv, const SPACE_INFO &space, const TEBO_BLOCK &block);
  void AddMeta(const char *path, const char *description, const char *reuseId);
  void AddVolumeMetas(const SPACE_INFO &pool);
  void Add(SpaceInfo space) {
    TEBOSpaceInfoPush(Out(spaces), space.release());
    count++;
  }

  VgList groups_;
  SpaceInfo registered_;  // what the file says so far
};

void AddRaidTo(SPACE_INFO &space, const RAID_INFO &raid) {
  // An array that the space already has is not listed twice.
  if (HasRaid(space, raid.path)) return;
  RaidInfo copy(RAIDInfoDup(&raid));
  // The list is taken out of the space while it changes and put back below in either case, so a
  // failed append costs the new array but not the old ones.
  RaidList raids(std::exchange(space.raids, nullptr));
  if (!copy || !AppendRaid(raids, std::move(copy)))
    LOG(LOG_ERR, "Failed to push RAID info [%s] into list, errno=%m", raid.path);
  space.raids = raids.release();
}

// Used where the system has no RAID: the one data partition, or the UBI volume, becomes /volume1
// without arrays or a group.
int Rebuild::AddSingleDisk() {
  char path[128] = "ubi0:volume1";
  if (!TLIBCSupportGet("supportubifs") && TEBODiskFirstDataDevicePathGet(path, sizeof path) < 0)
    return FAILED("unable to get data partition");
  // The preset name doesn't begin with a slash, while a device path does. A UBI volume is no file,
  // so the checks for existence and file system are left out for it.
  const bool isUbi = *path != '/';
  // A missing partition is not an error: there is just no space to add.
  if (!isUbi && (!TLIBCFileExist(path) || TEBOFSTypeGetFromDisk(path) < 0)) {
    LOG(LOG_DEBUG, "%s not exist or tebo block not found", path);
    return 0;
  }
  SpaceInfo space(TEBOSpaceInfoAlloc());
  if (!space) return FAILED("Failed to alloc space file obj");
  space->referenceType = SPACE_REF_VOLUME;
  Fill(space->path, path);
  Fill(space->poolPath, path);
  Fill(space->reference, "/volume1");
  Add(std::move(space));
  return 0;
}

// The result points into registered_, so it must not be used once that space has been split off
// and freed.
SPACE_INFO *Rebuild::FindRegistered(const char *mdPath) {
  for (SPACE_INFO &space : Each(registered_))
    if (HasRaid(space, mdPath)) return &space;
  return nullptr;
}

// A name counts as taken only when the group that has it bears another uuid; a group never stands
// in its own way. Registered groups count too, as one of them may still be added later.
bool Rebuild::IsTaken(const std::string &vgPath, const char *uuid) {
  const auto isOther = [&](const auto *group) {
    return group && vgPath == group->path && strcmp(uuid, group->uuid) != 0;
  };
  for (const LVM_VG_SB_LIST &node : Each(groups_))
    if (isOther(node.vg)) return true;
  for (const SPACE_INFO *list : {spaces.get(), registered_.get()})
    for (const SPACE_INFO &space : Each(list))
      if (isOther(space.vg)) return true;
  return false;
}

// A group that can't be found may have had the name of another one: who used the space would use that one's volumes.
void Rebuild::KeepApart(SPACE_INFO &space) {
  if (!space.vg || !IsTaken(space.vg->path, space.vg->uuid)) return;
  // Pools search from 1 and other groups from kFirstSingleVolume, so a renamed group stays in the
  // range of its kind. If a pool finds vg1 and vg2 taken by others, it becomes /dev/vg3.
  int number = IsPoolPath(space.vg->path) ? 1 : kFirstSingleVolume;
  std::string path;
  do path = Format("/dev/vg%d", number++);
  while (IsTaken(path, space.vg->uuid));
  Fill(space.vg->path, path);
  Fill(space.vg->name, BaseName(path));
  // No running group has the new name, so the group is marked as crashed. The paths of its
  // volumes, of the space and of the pool must follow the name, or they would lead to the other
  // group.
  space.vg->status = 0;
  for (LVM_LV &lv : Each(space.vg->lvs)) Fill(lv.path, Format("%s/%s", path.c_str(), lv.name));
  Fill(space.path, PathOn(space.referenceType, path));
  Fill(space.poolPath, space.path);
}

void Rebuild::AddUnread(const RAID_INFO &raid) {
  SPACE_INFO *known = FindRegistered(raid.path);
  // An array that was never registered has nothing to fall back on and is left out.
  if (!known) return;
  // An earlier array of the same space may have brought it in already; then only this array is
  // added.
  for (SPACE_INFO &space : Each(spaces))
    if (strcmp(space.path, known->path) == 0) return AddRaidTo(space, raid);
  // The space leaves the registered list and is owned here until Add takes it. FindRegistered
  // won't find it again for the next array, which is why the listed spaces are searched first.
  SpaceInfo space(TEBOSpaceSplitFromList(Out(registered_), known));
  // Gives the reference the form that ReferenceText makes for a cache whose disks can be read.
  if (space->referenceType == SPACE_REF_SSD_CACHE)
    Fill(space->reference, Format("@ssd_cache:%s", std::string(space->reference).c_str()));
  const KeepRecord keep;
  Metas old;
  // The descriptions must be fetched under the old path, before KeepApart may change it. They are
  // then stored under the path that the space has in the end.
  const bool hasNames = TEBOSpaceMetaGet(space->path, Out(old)) == 0;
  KeepApart(*space);
  if (hasNames) AddMeta(space->path, old->description, old->reuseId);
  if (space->referenceType == SPACE_REF_POOL && space->vg) AddVolumeMetas(*space);
  Add(std::move(space));
}

// Arrays of somebody's own disks have such numbers, too.
bool IsOfUnit(const RAID_INFO &raid) {
  const KeepRecord keep;
  // For numbers up to 100 the loop gets no disks, and the answer is false. Above that, one disk
  // that reports an expansion unit is enough, and disks that don't answer are passed over.
  for (const RAID_DISK &member : Each(raid.number > kLastInternalArray ? raid.disks : nullptr)) {
    int container;
    if (DiskContainerGet(member.path, &container) == 0 && container == DISK_CONTAINER_EUNIT) return true;
  }
  return false;
}

// An array of an expansion unit carries no block: it is a volume of its own, or part of a group.
int MakeUnitBlock(const RAID_INFO &raid, const LVM_VG_SB *group, TEBO_BLOCK &block) {
  block.referenceType = SPACE_REF_VOLUME;
  TLIBCSzListPush(&block.raidUuids, raid.uuid);
  if (!group) {
    // Array 103 without a group becomes /volumeX3.
    Fill(block.reference, Format("/volumeX%d", raid.number - kLastInternalArray));
    return 0;
  }
  LVM_PATH path;
  if (LVMPathParse(group->path, &path) < 0) return FAILED("bad vg path: '%s'", group->path);
  block.hasVg = 1;
  // The count is that of the group as found, since there is no mark on the disks to say how many
  // were planned. FillGroup therefore finds such a group complete.
  block.pvCount = group->pvs->count;
  Fill(block.vgPath, group->path);
  Fill(block.vgUuid, group->uuid);
  Fill(block.reference, Format("/volume%d", path.number));
  return 0;
}

void Rebuild::AddMeta(const char *path, const char *description, const char *reuseId) {
  SPACE_META *meta = TEBOSpaceMetaAlloc();
  if (!meta) return LOG(LOG_ERR, "failed to alloc space meta, errno=%m");
  Fill(meta->path, path);
  Fill(meta->description, description);
  Fill(meta->reuseId, reuseId);
  // Disks from elsewhere may have line breaks there, which would begin other records.
  for (char *text : {meta->description, meta->reuseId})
    for (; *text; text++)
      if (*text == '\n' || *text == '\r') *text = ' ';
  TEBOSpaceMetaPush(Out(metas), meta);
}

void Rebuild::AddVolumeMetas(const SPACE_INFO &pool) {
  StringHash stored;
  // If the stored descriptions can't be read, the pool stays in the list and only its volumes go
  // without them.
  if (TEBOSpacePoolMetaEnum(pool.path, &stored.get) < 0)
    return LOG(LOG_ERR, "failed to enum pool meta of '%s'", pool.path);
  // Volumes that nobody described get no record, nor do those that aren't of the volume type.
  for (const LVM_LV &lv : Each(pool.vg->lvs))
    if (lv.referenceType == SPACE_REF_VOLUME && stored[lv.name]) AddMeta(lv.path, stored[lv.name], "");
}

void Rebuild::NameVolume(LVM_LV &lv, const SPACE_INFO &space, const TEBO_BLOCK &block) {
  const SPACE_POOL_LV_PARSE_IN request = {&block, &lv, space.vg->path};
  if (TEBOSpacePoolLvNameParse(&request, lv.reference, sizeof lv.reference, &lv.referenceType) == 0) return;
  // Its name can't be read now: the registered one holds.
  for (const SPACE_INFO &known : Each(registered_)) {
    // The volumes are matched by path. When none matches, the type and reference stay as the
    // failed parse left them.
    for (const LVM_LV &old : Each(known.vg ? known.vg->lvs : nullptr)) {
      if (strcmp(old.path, lv.path) != 0) continue;
      lv.referenceType = old.referenceType;
      Fill(lv.reference, old.reference);
    }
  }
}

bool Rebuild::FillGroup(SPACE_INFO &space, const TEBO_BLOCK &block, const LVM_VG_SB *group) {
  VgInfo vg(LVMVgInfoAlloc());
  if (!vg) return LOG(LOG_ERR, "Failed to alloc LVM VG info, errno=%m"), false;
  // Name, uuid and planned number of arrays come from the block on the disks; sizes and volumes
  // come from the group that was found, if there is one.
  Fill(vg->path, block.vgPath);
  Fill(vg->name, BaseName(block.vgPath));
  Fill(vg->uuid, block.vgUuid);
  vg->pvCount = block.pvCount;
  if (group) {
    vg->totalSize = group->size;
    vg->freeSize = group->freeSize;
    vg->extentSize = group->extentSize;
    // With two arrays planned and one found the status is 0, which the document shows as crashed.
    vg->status = group->pvs->count >= block.pvCount;  // no volume is whole without all arrays
    vg->lvs = LVMLvDup(group->lvs);
    if (group->lvs && !vg->lvs) return false;
    // The loop holds the link that leads to a volume. Removing one stores its successor in that
    // link without moving on, so two unfinished volumes in a row are both caught.
    for (LVM_LV **lv = &vg->lvs; *lv;) {
      // The inner exchange cuts the volume off from those behind it, so that LVMLvFree gets this
      // one alone.
      if (IsUnfinished(*group, **lv))
        LVMLvFree(std::exchange(*lv, std::exchange((*lv)->next, nullptr)));
      else
        lv = &(*lv)->next;
    }
  }
  // The group must hang on the space before the volumes are named, because NameVolume reads its
  // path from there.
  space.vg = vg.release();
  for (LVM_LV &lv : Each(space.vg->lvs)) NameVolume(lv, space, block);
  return true;
}

// The texts with an @ stand where no folder can be named. A cache for /volume1 becomes
// @ssd_cache:/volume1, and LiveSpace later puts the pool's path in place of @storage_pool.
std::string ReferenceText(const TEBO_BLOCK &block) {
  switch (block.referenceType) {
    case SPACE_REF_SSD_CACHE:
      return Format("@ssd_cache:%s", block.reference);
    case SPACE_REF_UNUSED:
      return "@unused";
    case SPACE_REF_POOL:
      return "@storage_pool";
    default:
      return block.reference;
  }
}

int Rebuild::AddSpace(const RAID_INFO &raid, const TEBO_BLOCK &block, const LVM_VG_SB *group) {
  SpaceInfo space(TEBOSpaceInfoAlloc());
  RaidInfo copy(RAIDInfoDup(&raid));
  RaidList raids;
  if (!space || !copy || !AppendRaid(raids, std::move(copy))) return FAILED("failed to dup RAID");
  space->raids = raids.release();
  space->referenceType = block.referenceType;
  Fill(space->reference, ReferenceText(block));
  // The array's own path holds for a space without a group and is replaced below for one with a
  // group.
  Fill(space->path, raid.path);
  if (block.hasVg) {
    if (!FillGroup(*space, block, group)) return -1;
    Fill(space->path, PathOn(block.referenceType, block.vgPath));
  }
  Fill(space->poolPath, space->path);
  // Only a group that wasn't found can carry a name that another one uses by now. This must come
  // before the records are added, as they are filed under the final path.
  if (!group) KeepApart(*space);
  if (block.referenceType == SPACE_REF_POOL && space->vg) AddVolumeMetas(*space);
  // Caches get no record of their own.
  if (block.referenceType != SPACE_REF_SSD_CACHE) AddMeta(space->path, block.description, block.reuseId);
  Add(std::move(space));
  return 0;
}

// Whether the space of the array's group is listed already: then the array joins it.
bool Rebuild::JoinKnownGroup(const RAID_INFO &raid, const TEBO_BLOCK &block) {
  for (SPACE_INFO &space : Each(spaces)) {
    // The uuid decides and not the path, since KeepApart may have given the listed group another
    // name.
    if (!space.vg || strcmp(space.vg->uuid, block.vgUuid) != 0) continue;
    AddRaidTo(space, raid);
    return true;
  }
  return false;
}

// Disks from another machine bring its system along, on their first two partitions. Their marks name the arrays of their space
// alone.
bool IsOtherSystem(const RAID_INFO &raid, const TEBO_BLOCK &block, const LVM_VG_SB_LIST *groups) {
  constexpr int kLastOfSystem = 2;
  const LVM_VG_SEARCH_COND condition = {nullptr, raid.path};
  LVM_VG_SB *group = nullptr;
  for (const RAID_DISK &member : Each(raid.disks)) {
    char disk[128];
    const int partition = TEBODiskPartitionNumGet(member.path, disk, sizeof disk);
    // One member on a later partition settles it: the array holds data and not a system.
    if (partition < 1 || partition > kLastOfSystem) return false;
  }
  // Both must hold: the block doesn't name this array as one of its space, and no group contains
  // it.
  return TLIBCSzListFind(block.raidUuids, raid.uuid) < 0 && LVMVgSBListSearch(groups, &condition, &group) != 1;
}

int Rebuild::AddRaid(const RAID_INFO &found) {
  RAID_INFO raid = found;  // its members are still the other's
  const int hasUuid = raid.disks ? RAIDUUIDGet(raid.path, raid.uuid, sizeof raid.uuid) : -1;
  if (hasUuid == 0) return 0;  // it has just been stopped
  // With no disks listed, or no answer, the array can't be examined, and its registered space
  // stands in.
  if (hasUuid < 0) return AddUnread(raid), 0;
  const Block block(TEBOSpaceBlockAlloc());
  if (!block) return FAILED("Failed to alloc space block");
  LVM_VG_SB *group = nullptr;
  if (IsOfUnit(raid)) {
    const LVM_VG_SEARCH_COND condition = {nullptr, raid.path};
    LVMVgSBListSearch(groups_.get(), &condition, &group);
    // A group with an unusable path costs this array only; the rebuild goes on.
    if (MakeUnitBlock(raid, group, *block) < 0) return 0;
  } else {
    // 1 means that the block was read, a negative value that it could not be, and 0 that there is
    // none. With 0, array 3 is left out, while array 101 may belong to a unit that is silent now
    // and keeps its registered space.
    const int result = TEBOSpaceRAIDBlockGet(&raid, block.get());
    if (result != 1) LOG(LOG_ERR, "Failed to get TEBO-block of '%s', ret=%d", raid.path, result);
    const bool mayBeOfUnit = raid.number > kLastInternalArray;  // which doesn't answer now
    if (result < 0 || (result == 0 && mayBeOfUnit)) return AddUnread(raid), 0;
    if (result == 0 || IsOtherSystem(raid, *block, groups_.get())) return 0;
  }
  if (!block->hasVg) return AddSpace(raid, *block, nullptr);
  const LVM_VG_SEARCH_COND condition = {block->vgUuid, nullptr};
  const bool isFound = LVMVgSBListSearch(groups_.get(), &condition, &group) == 1;
  // The disks may still carry an older name of the group. The name it has now is used in either
  // case, whether or not FollowGroup succeeds.
  if (isFound && strcmp(block->vgPath, group->path) != 0) {
    if (FollowGroup(raid, *group) < 0) LOG(LOG_ERR, "The disks of %s call its group %s", raid.path, block->vgPath);
    Fill(block->vgPath, group->path);
  }
  // The first array of a group makes the space, and the later ones end here.
  if (JoinKnownGroup(raid, *block)) return 0;
  // The group isn't running. The registered space knows its volumes and is preferred; only when
  // none was added is the space made from the block alone, without volumes.
  if (!isFound) {
    const int before = count;
    AddUnread(raid);
    if (count > before) return 0;
  }
  return AddSpace(raid, *block, group);
}

int Rebuild::Run() {
  // A lost file doesn't stop the rebuild, but then there is nothing to fall back on for spaces
  // that can't be examined.
  if (TEBOSpaceMapFileParse(kMappingFile, Out(registered_)) < 0) LOG(LOG_ERR, "The old '%s' is lost", kMappingFile);
  if (!TLIBCSupportRAID() && AddSingleDisk() < 0) return -1;
  if (ReadGroups(groups_) < 0) return -1;
  RaidList raids;
  if (RAIDInfoEnum(Out(raids)) < 0) return -1;
  // These pointers lead into the list above, which has to outlive them.
  std::vector<const RAID_INFO *> sorted;
  for (const RAID_LIST &node : Each(raids))
    if (node.info->number > 1 && !IsUnfinished(*node.info)) sorted.push_back(node.info);  // behind the system's
  // AddRaidTo appends, so this order also decides which array comes first in a space, and other
  // code looks at the first one for level and task.
  std::sort(sorted.begin(), sorted.end(), [](const auto *a, const auto *b) { return a->number < b->number; });
  for (const RAID_INFO *raid : sorted)
    if (AddRaid(*raid) < 0) return -1;
  PutKnownFirst(spaces);
  return 0;
}

// Copies with a date, for people and for repairs.
int KeepHistory(const std::string &document) {
  constexpr size_t kMost = 150;
  if (mkdir(kHistoryFolder, 0700) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", kHistoryFolder);
  const tm now = LocalTime(time(nullptr));
  char date[32];
  // From year down to second with fixed widths, so that sorting by name is sorting by time, which
  // the removal below relies on.
  strftime(date, sizeof date, "%Y%m%d_%H%M%S", &now);
  const std::string path = Format("%s/space_history_%s.xml", kHistoryFolder, date);
  if (const int code = ReplaceFile(path, document)) return FAIL(code, "Failed to fopen %s, errno=%m", path.c_str());
  // This file holds the path of the newest copy and is written only once that copy exists.
  if (const int code = ReplaceFile(kNewestHistory, path))
    return FAIL(code, "Failed to fopen %s, errno=%m", kNewestHistory);
  const auto files = Glob(Format("%s/space_history?*", kHistoryFolder));  // sorted: the oldest first
  if (!files) return -1;
  // With 152 files the first two go. Adding on the left avoids subtracting from an unsigned size,
  // which would wrap when there are fewer than 150. The new copy is spared even if a clock set
  // back makes its name the oldest.
  for (size_t i = 0; i + kMost < files->size(); i++)
    if ((*files)[i] != path) unlink((*files)[i].c_str());
  return 0;
}

// Only the mapping file decides about success; a failure with the history or the descriptions is
// logged, and the rest goes on.
int Write(const std::string &document, const std::string &withDisks, const SPACE_META *metas) {
  if (const int code = ReplaceFile(kMappingFile, document))
    return FAIL(code, "Failed to fopen '%s', errno=%m", kMappingFile);
  if (KeepHistory(withDisks) < 0) LOG(LOG_ERR, "Failed to keep a copy of '%s'", kMappingFile);
  if (TEBOSpaceMetaDump2File(metas) < 0) LOG(LOG_ERR, "Failed to dump space meta data");
  return 0;
}

// The number of spaces, or -1.
int Dump() {
  for (;;) {
    // The marks must be taken before Run reads the files, or a change made in between would go
    // unnoticed.
    const FileMarks before({kMappingFile, kMetaFile});
    Rebuild rebuilt;
    if (rebuilt.Run() < 0) return -1;
    const SPACE_INFO *spaces = rebuilt.spaces.get();
    // Both texts are made before the lock is taken, because asking the disks takes time and others
    // would have to wait.
    const std::string document = MappingDocument(spaces, false), withDisks = MappingDocument(spaces, true);
    const FileLock lock(LOCK_SPACE | TLIBC_LOCK_EXCLUSIVE, 50);
    if (!lock) return FAIL(kErrLock, "Cannot lock for volume/iSCSI description file. errno=[%X]", TLIBCErrGet());
    if (TEBOSpaceTmpFolderCreate() < 0) return FAILED("Failed to create '%s'", kSpaceFolder);
    const ChangeLock names(kMetaFile, 30);
    if (names.Code()) return FAIL(names.Code(), "Failed to lock %s, errno=%m", kMetaFile);
    // Somebody wrote while this was being worked out, so the result may be out of date. Leaving
    // the turn gives up both locks and the gathered data, and all is read anew.
    if (before.HaveChanged()) continue;
    return Write(document, withDisks, rebuilt.metas.get()) < 0 ? -1 : rebuilt.count;
  }
}

}  // namespace

int TEBOSpaceMapFileDump() {
  const AsRoot root;
  const int count = Dump();
  // The table is updated only after a successful dump, and its failure doesn't change the number
  // returned.
  if (count >= 0 && TLIBVolumeTableUpdate() < 0) LOG(LOG_ERR, "Fail to update volume table");
  return count;
}
