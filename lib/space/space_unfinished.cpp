#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/disk.h>

#include <array>

#include "common/partitions.h"
#include "space/space_internal.h"

// A creation that runs has a file in /etc/space, which it keeps locked, and each of its disks carries the name of that
// file. So what a killed one left is known for sure, also after a restart and when the disks have other names. The end of
// the file, in one moment, is the beginning of the space. What disks carry without such a file means nothing.

namespace {

constexpr char kFolder[] = "/etc/space";
constexpr char kPrefix[] = "creating_";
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

int Remove(const std::string &name) {
  const auto partitions = ReadPartitions();
  if (!partitions || RemoveRaids(name) < 0) return -1;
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

std::vector<std::string> Files() {
  return Glob(Format("%s/%s*", kFolder, kPrefix)).value_or(std::vector<std::string>());
}

}  // namespace

int Announcement::Make(PTLIBSZLIST disks) {
  if (mkdir(kFolder, 0700) != 0 && errno != EEXIST)
    return FAIL(kErrMakeFolder, "Failed to mkdir : %s , errno=%m", kFolder);
  const auto id = ReadFirstLine("/proc/sys/kernel/random/uuid");
  if (!id) return FAIL(kErrRead, "Failed to make a new name, errno=%m");
  path_ = Format("%s/%s%s", kFolder, kPrefix, id->c_str());
  if (const int code = ReplaceFile(path_, "")) return FAIL(code, "Failed to write %s, errno=%m", path_.c_str());
  file_ = Open(path_.c_str(), O_RDWR);
  if (!file_ || flock(file_.Get(), LOCK_EX | LOCK_NB) != 0)
    return FAIL(kErrLock, "Failed to lock %s, errno=%m", path_.c_str());
  for (int i = 0; i < disks->count; i++)
    if (WriteMark(disks->items[i], BaseName(path_)) < 0) return -1;
  return 0;
}

int Announcement::End() {
  if (path_.empty()) return 0;
  if (unlink(path_.c_str()) != 0 && errno != ENOENT)
    return FAIL(kErrUnlink, "Failed to remove %s, errno=%m", path_.c_str());
  const Fd folder = Open(kFolder, O_RDONLY | O_DIRECTORY);
  if (folder) fsync(folder.Get());
  path_.clear();
  file_.Reset();
  return 0;
}

void Announcement::Fail() {
  if (path_.empty()) return;
  if (Remove(BaseName(path_)) < 0 || End() < 0) LOG(LOG_ERR, "%s is left to the next creation", path_.c_str());
  path_.clear();
  file_.Reset();
}

void RemoveUnfinishedSpaces() {
  for (const std::string &path : Files()) {
    const Fd file = Open(path.c_str(), O_RDWR);
    if (!file || flock(file.Get(), LOCK_EX | LOCK_NB) != 0) continue;  // its maker lives
    if (Remove(BaseName(path)) == 0)
      unlink(path.c_str());
    else
      LOG(LOG_ERR, "Failed to take apart what a creation left: %s", path.c_str());
  }
}

int ForgetMarks(PTLIBSZLIST disks) {
  for (int i = 0; i < disks->count; i++)
    if (WriteMark(disks->items[i], "") < 0) return -1;
  return 0;
}

bool IsUnfinished(const RAID_INFO &raid) {
  const auto files = Files();
  return std::any_of(files.begin(), files.end(),
                     [&raid](const std::string &path) { return IsMarked(BaseName(raid.path), BaseName(path)); });
}
