#include "common/common.h"

#include <sys/file.h>
#include <tebosdk/disk.h>

#include <array>

#include "space/space_internal.h"

// A creation that runs has a file in /etc/space, which it keeps locked, and each of its disks carries the name of that
// file. So what a killed one left is known for sure, also after a restart and when the disks have other names. The end of
// the file, in one moment, is the beginning of the space. What disks carry without such a file means nothing.

namespace {

constexpr char kFolder[] = "/etc/space";
constexpr char kPrefix[] = "creating_";
constexpr uint64_t kMarkSector = 36;  // behind the longest partition table, before the first partition and our block

using Sector = std::array<char, 512>;

std::string MarkOf(const char *device) {
  char disk[128];
  Sector sector;
  if (DiskPartitionNumRemove(device, disk, sizeof disk) < 0 ||
      TEBOReadOneSectorFromDev(disk, kMarkSector, sector.data()) < 0)
    return {};
  return {sector.data(), strnlen(sector.data(), sector.size())};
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

// An array with a single member that is not marked belongs to somebody else.
bool IsMarked(const RAID_INFO &raid, const std::string &name) {
  for (const RAID_DISK &member : Each(raid.disks))
    if (MarkOf(member.path) != name) return false;
  return raid.disks != nullptr;
}

int Remove(const std::string &name) {
  RaidList raids;
  if (RAIDInfoEnum(Out(raids)) < 0) return -1;
  StringList paths, disks;
  for (const RAID_LIST &node : Each(raids)) {
    if (node.info->number < 2 || !IsMarked(*node.info, name)) continue;
    paths.Push(node.info->path);
    for (const RAID_DISK &member : Each(node.info->disks)) {
      char disk[128];
      if (DiskPartitionNumRemove(member.path, disk, sizeof disk) == 0 && !disks.Has(disk)) disks.Push(disk);
    }
  }
  if (paths.size() == 0) return 0;
  LOG(LOG_ERR, "[Info] Take apart what a creation left on %s", disks[0]);
  Owned<LVM_VG_SB_LIST, LVMVgSBListFree> groups;
  if (LVMVgSBEnum(Out(groups)) < 0) return -1;
  const auto isOurs = [&paths](const char *pv) { return paths.Has(pv); };
  for (const LVM_VG_SB_LIST &node : Each(groups)) {
    const PTLIBSZLIST pvs = node.vg->pvs;
    if (pvs->count > 0 && std::all_of(pvs->items, pvs->items + pvs->count, isOurs)) LVMRemove(node.vg->path, pvs);
  }
  if (RAIDRemoveMultiple(paths.get) < 0) return -1;
  return TEBOSpaceDiskBlockRemove(disks.get);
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

int RemoveUnfinishedSpaces() {
  for (const std::string &path : Files()) {
    const Fd file = Open(path.c_str(), O_RDWR);
    if (!file || flock(file.Get(), LOCK_EX | LOCK_NB) != 0) continue;  // its maker lives
    if (Remove(BaseName(path)) < 0) return FAILED("Failed to take apart what a creation left: %s", path.c_str());
    unlink(path.c_str());
  }
  return 0;
}

bool IsUnfinished(const RAID_INFO &raid) {
  const auto files = Files();
  return std::any_of(files.begin(), files.end(),
                     [&raid](const std::string &path) { return IsMarked(raid, BaseName(path)); });
}
