#include "common/common.h"

#include "common/spaces/unfinished_spaces.h"

#include <sys/file.h>
#include <tebosdk/disk.h>
#include <tebosdk/fs.h>

#include <array>

#include "common/kernel/partitions.h"
#include "common/spaces/disk_users.h"
#include "common/spaces/space_records.h"

// A creation that runs has a file in /etc/space, which it keeps locked, and each of its disks carries the name of that
// file; for a volume in a pool the file holds its path and the UUID of its group. So what a killed one left is known for sure, also after a restart
// and when the disks have other names. When the file gets another name, in one moment, the space begins; it goes when the
// space is registered. What disks carry without such a file means nothing.

namespace {

constexpr char kAnnouncements[] = "/etc/space";
constexpr char kPrefix[] = "creating_", kCompletePrefix[] = "created_";
constexpr uint64_t kMarkSector = 36;  // behind the longest partition table, before the first partition and our block

using Sector = std::array<char, 512>;

// Nothing when the disk can't be read.
std::optional<std::string> MarkOf(const char *device) {
  char disk[128];
  Sector sector;
  if (DiskPartitionNumRemove(device, disk, sizeof disk) < 0 ||
      TEBOReadOneSectorFromDev(disk, kMarkSector, sector.data()) < 0)
    return std::nullopt;
  return std::string(sector.data(), strnlen(sector.data(), sector.size()));
}

// On the disk itself when it returns: the arrays come later.
int WriteMark(const char *disk, const char *name) {
  Sector sector = {};
  CopyText(sector.data(), sector.size(), name);
  if (LeaveOldArray(disk) < 0) return -1;
  const Fd device = Open(disk, O_WRONLY);
  constexpr off_t kPlace = kMarkSector * sizeof(Sector);
  if (device && pwrite(device.Get(), sector.data(), sector.size(), kPlace) == ssize_t{sector.size()} &&
      fsync(device.Get()) == 0)
    return 0;
  return FAIL(kErrWrite, "Failed to write on %s, errno=%m", disk);
}

// By the members that the kernel holds for an array, whether or not it runs. One with a single member that is not marked
// belongs to somebody else.
bool IsMarked(const char *md, const std::string &name) {
  bool isMarked = false;
  for (const std::string &member : Glob(Format("/sys/block/%s/slaves/*", md)).value_or(std::vector<std::string>())) {
    const auto mark = MarkOf(Format("/dev/%s", BaseName(member)).c_str());
    if (mark && *mark != name) return false;
    isMarked |= mark.has_value();
  }
  return isMarked;
}

int RemoveRaids(const std::string &name) {
  const auto folders = Glob("/sys/block/md*");
  StringList raids;
  for (const std::string &folder : folders.value_or(std::vector<std::string>())) {
    const std::string_view md = BaseName(folder);
    if (md != "md0" && md != "md1" && IsMarked(md.data(), name)) raids.Push(Format("/dev/%s", md.data()));
  }
  if (!folders || (raids.size() > 0 && RemoveGroupsOn(raids) < 0)) return -1;
  for (const char *path : raids) {
    LOG(LOG_ERR, "[Info] Take apart what a creation left: %s", path);
    RaidInfo raid;
    // One that was never complete does not run after a restart, but holds its members.
    if ((RAIDInfoGet(path, Out(raid)) == 1 ? RAIDRemove(raid.get()) : RAIDStop(path)) < 0) return -1;
  }
  return 0;
}

// What is written on a disk, from which the next start would assemble an array.
int CleanDisk(const std::string &disk, const std::vector<KernelPartition> &partitions) {
  constexpr int kLastOfSystem = 2;
  const auto isUsed = HasDataRaid(disk.c_str());
  if (!isUsed || *isUsed) return isUsed ? 0 : -1;
  for (const KernelPartition &each : partitions) {
    char whole[128];
    const std::string path = "/dev/" + each.name;
    RAID_SB superblock;
    if (path.starts_with(disk) && TEBODiskPartitionNumGet(path.c_str(), whole, sizeof whole) > kLastOfSystem &&
        disk == whole && RAIDSBGet(path.c_str(), &superblock) == 1 && RAIDSBClean(path.c_str()) < 0)
      return -1;
  }
  return 0;
}

struct PoolVolume {
  std::string path, group;
};

PoolVolume ParseVolume(const std::string &announced) {
  const size_t end = std::min(announced.find('\n'), announced.size());
  return {announced.substr(0, end), std::string(Trim(std::string_view(announced).substr(end)))};
}

// By the path that the group has now.
bool IsAnnounced(const PoolVolume &volume, const LVM_VG_SB &group, const char *path) {
  return volume.group.empty()
             ? volume.path == path
             : volume.group == group.uuid && Format("%s/%s", group.path, BaseName(volume.path)) == path;
}

// Whether somebody has given it a use all the same: then it is a space. Nothing while it doesn't run, or can't be read.
std::optional<bool> IsUsed(const std::string &volume) {
  const KeepRecord keep;
  char start[4096];  // a new one has nothing there
  const Fd device = Open(volume.c_str(), O_RDONLY | O_EXCL);
  if (!device && errno == EBUSY) return true;
  if (!device || pread(device.Get(), start, sizeof start, 0) != sizeof start) return std::nullopt;
  return std::any_of(std::begin(start), std::end(start), [](char each) { return each != 0; }) ||
         TEBOFSTypeGetFromDisk(volume.c_str()) != FS_UNKNOWN || TLIBCErrGet() != kErrNotSupported;
}

int RemoveVolume(const std::string &announced) {
  if (announced.empty()) return 0;
  const PoolVolume volume = ParseVolume(announced);
  Owned<LVM_VG_SB_LIST, LVMVgSBListFree> groups;
  if (LVMVgSBEnum(Out(groups)) < 0) return -1;
  for (const LVM_VG_SB_LIST &node : Each(groups))
    for (const LVM_LV &lv : Each(node.vg->lvs)) {
      if (!IsAnnounced(volume, *node.vg, lv.path)) continue;
      const auto isUsed = IsUsed(lv.path);
      if (!isUsed) return FAIL(kErrRead, "Nobody can tell what %s has", lv.path);
      return *isUsed ? 0 : TEBOSpacePoolLvDelete(node.vg->path, lv.path);
    }
  return 0;
}

int Remove(const std::string &name, const std::string &volume) {
  const auto partitions = ReadPartitions();
  if (!partitions || RemoveVolume(volume) < 0 || RemoveRaids(name) < 0) return -1;
  for (const KernelPartition &each : *partitions) {
    const std::string disk = "/dev/" + each.name;
    if (!each.name.starts_with("sd") || isdigit(each.name.back()) || MarkOf(disk.c_str()) != name) continue;
    StringList alone;
    alone.Push(disk);
    if (CleanDisk(disk, *partitions) < 0) return -1;
    TEBOSpaceDiskBlockRemove(alone.get);  // one that stays belongs to no array
  }
  return 0;
}

std::vector<std::string> Files(const char *prefix) {
  return Glob(Format("%s/%s*", kAnnouncements, prefix)).value_or(std::vector<std::string>());
}

std::string CompletePath(const std::string &path) {
  return Format("%s/%s%s", kAnnouncements, kCompletePrefix, BaseName(path) + strlen(kPrefix));
}

int Rename(const std::string &from, const std::string &to) {
  if (rename(from.c_str(), to.c_str()) != 0) return FAIL(kErrRename, "Failed to rename %s, errno=%m", from.c_str());
  const Fd folder = Open(kAnnouncements, O_RDONLY | O_DIRECTORY);
  return folder && fsync(folder.Get()) == 0 ? 0 : FAIL(kErrWrite, "Failed to write %s, errno=%m", kAnnouncements);
}

// Whether the maker of a file has died.
bool IsLeft(const std::string &path) {
  const Fd file = Open(path.c_str(), O_RDWR);
  return file && flock(file.Get(), LOCK_EX | LOCK_NB) == 0;
}

std::vector<std::string> FilesLeft(const char *prefix) {
  std::vector<std::string> files = Files(prefix);
  std::erase_if(files, [](const std::string &path) { return !IsLeft(path); });
  return files;
}

// What a file says of a volume in a pool; nothing, recorded, when its group can't be read.
std::optional<std::string> Announced(const std::string &volume) {
  if (volume.empty()) return volume;
  Owned<LVM_VG_SB, LVMVgSBFree> group;
  const std::string pool = volume.substr(0, volume.rfind('/'));
  if (LVMVgSBGet(pool.c_str(), Out(group)) != 1) return FAIL(kErrNotFound, "Failed to read %s", pool.c_str());
  return Format("%s\n%s\n", volume.c_str(), group->uuid);
}

}  // namespace

int CreationLock::Take() {
  if (file_ >= 0) return 0;
  if (TEBOSpaceTmpFolderCreate() < 0) return -1;
  if (TLIBCFileLockTimeByFile("/tmp/space/creation.lock", 1, &file_, 600) == 1) return 0;
  return FAIL(kErrLock, "Another space is being created");
}

void CreationLock::Release() {
  if (file_ >= 0) TLIBCFileUnlockByFile(std::exchange(file_, -1));
}

int Announcement::Write() {
  if (const int code = ReplaceFile(path_, volume_)) return FAIL(code, "Failed to write %s, errno=%m", path_.c_str());
  file_ = KeptFromForks::Opened([this] { return Open(path_.c_str(), O_RDWR); });
  if (file_ && flock(file_.Get(), LOCK_EX | LOCK_NB) == 0) return 0;
  return FAIL(kErrLock, "Failed to lock %s, errno=%m", path_.c_str());
}

int Announcement::Make(PTLIBSZLIST disks, const std::string &volume) {
  if (mkdir(kAnnouncements, 0700) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", kAnnouncements);
  const auto id = ReadFirstLine("/proc/sys/kernel/random/uuid");
  if (!id) return FAIL(kErrRead, "Failed to make a new name, errno=%m");
  const auto announced = Announced(volume);
  if (!announced) return -1;
  path_ = Format("%s/%s%s", kAnnouncements, kPrefix, id->c_str());
  volume_ = *announced;
  if (Write() < 0) return -1;
  for (int i = 0; i < disks->count; i++)
    if (WriteMark(disks->items[i], BaseName(path_)) < 0) return -1;
  return 0;
}

int Announcement::Complete() { return path_.empty() ? 0 : Rename(path_, CompletePath(path_)); }

void Announcement::Reopen() {
  if (path_.empty() || access(path_.c_str(), F_OK) == 0) return;
  if (rename(CompletePath(path_).c_str(), path_.c_str()) != 0) Write();
}

int Announcement::End() {
  if (path_.empty()) return 0;
  for (const std::string &path : {path_, CompletePath(path_)})
    if (unlink(path.c_str()) != 0 && errno != ENOENT)
      return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", path.c_str());
  const Fd folder = Open(kAnnouncements, O_RDONLY | O_DIRECTORY);
  if (folder) fsync(folder.Get());
  file_.Reset();
  return 0;
}

void Announcement::Fail() {
  if (!file_) return;
  if (Remove(BaseName(path_), volume_) < 0 || End() < 0) LOG(LOG_ERR, "%s is left to the next creation", path_.c_str());
  file_.Reset();
}

int RemoveGroupsOn(const StringList &raids) {
  Owned<LVM_VG_SB_LIST, LVMVgSBListFree> groups;
  if (LVMVgSBEnum(Out(groups)) < 0) return -1;
  const auto isOurs = [&raids](const char *pv) { return raids.Has(pv); };
  for (const LVM_VG_SB_LIST &node : Each(groups)) {
    const PTLIBSZLIST pvs = node.vg->pvs;
    if (pvs->count > 0 && std::all_of(pvs->items, pvs->items + pvs->count, isOurs)) LVMRemove(node.vg->path, pvs);
  }
  return 0;
}

void RemoveUnfinishedSpaces() {
  const auto unfinished = FilesLeft(kPrefix), complete = FilesLeft(kCompletePrefix);
  for (const std::string &path : unfinished) {
    const auto volume = ReadFile(path);
    if (volume && Remove(BaseName(path), *volume) == 0)
      unlink(path.c_str());
    else
      LOG(LOG_ERR, "Failed to take apart what a creation left: %s", path.c_str());
  }
  if ((unfinished.empty() && complete.empty()) || TEBOSpaceMapFileDump() < 0) return;
  for (const std::string &path : complete) unlink(path.c_str());
}

int ForgetMarks(PTLIBSZLIST disks) {
  for (int i = 0; i < disks->count; i++)
    if (WriteMark(disks->items[i], "") < 0) return -1;
  return 0;
}

bool IsUnfinished(const RAID_INFO &raid) {
  const auto files = Files(kPrefix);
  return std::any_of(files.begin(), files.end(),
                     [&raid](const std::string &path) { return IsMarked(BaseName(raid.path), BaseName(path)); });
}

bool IsUnfinished(const LVM_VG_SB &group, const LVM_LV &lv) {
  for (const std::string &path : Files(kPrefix)) {
    const auto volume = ReadFile(path);
    if (!volume || !IsAnnounced(ParseVolume(*volume), group, lv.path)) continue;
    if (!IsLeft(path) || !IsUsed(lv.path).value_or(false)) return true;
    LOG(LOG_ERR, "[Info] %s is in use: its creation counts as complete", lv.path);
    unlink(path.c_str());
  }
  return false;
}
