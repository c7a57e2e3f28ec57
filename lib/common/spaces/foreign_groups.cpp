#include "common/common.h"

#include "common/spaces/foreign_groups.h"

#include <tebosdk/external.h>

#include <bit>
#include <map>
#include <set>

#include "common/numbers.h"
#include "common/spaces/identity.h"
#include "common/spaces/space_records.h"
#include "common/spaces/unfinished_spaces.h"
#include "common/time_limit.h"

namespace {

// What lies on an array, as far as groups are concerned: one of these, or all that its disks tell. 0 is for what is no array.
constexpr unsigned int kOwnGroup = 1, kLun = 2, kOther = 4, kUnmarked = 8;

bool IsInUnit(const RAID_INFO &raid) {
  for (const RAID_DISK &member : Each(raid.disks))
    if (TEBODiskPortCheck(member.path) == EUNIT_DEVICE) return true;
  return false;
}

unsigned int ContentOf(const TEBO_BLOCK &block) {
  if (block.hasVg) return kOwnGroup;
  return block.referenceType == SPACE_REF_ISCSI ? kLun : kOther;
}

unsigned int ContentOf(const RAID_INFO &raid) {
  constexpr int kLastOfSystem = 1;
  if (raid.number <= kLastOfSystem) return kOther;
  if (IsUnfinished(raid)) return kOwnGroup;  // it gets its mark after its group
  const Block block(TEBOSpaceBlockAlloc());
  if (!block || !raid.disks) return kOwnGroup;
  unsigned int contents = 0;
  bool isUnread = false;
  for (const RAID_DISK &member : Each(raid.disks)) {
    // Marks lie before the first partition. What is no disk is a LUN, and the array on it a client's.
    const std::string_view path = member.path;
    if (!path.starts_with("/dev/sd") || !isdigit(path.back())) continue;
    const int found = TEBOSpaceDiskBlockGet(member.path, block.get());
    isUnread |= found < 0;
    if (found == 1) contents |= ContentOf(*block);
  }
  if (contents == 0) return isUnread || IsInUnit(raid) ? kOwnGroup : kUnmarked;  // expansion units have no marks
  if (std::has_single_bit(contents)) return contents;
  // A disk that has just joined still has the mark of its last space. Which one names the array takes a tool to tell.
  return TEBOSpaceRAIDBlockGet(&raid, block.get()) == 1 ? ContentOf(*block) : kOwnGroup;
}

unsigned int ContentOf(const char *array) {
  RaidInfo raid;
  return RAIDInfoGet(array, Out(raid)) == 1 ? ContentOf(*raid) : kOwnGroup;
}

// Without one of its arrays a group is broken: one without a mark is the machine's own where another one of its group has one.
void FindPartsOfOwnGroups(std::map<std::string, unsigned int> &arrays) {
  const auto isUnmarked = [](const auto &each) { return each.second == kUnmarked; };
  if (std::none_of(arrays.begin(), arrays.end(), isUnmarked)) return;
  Owned<LVM_PV_SB_LIST, LVMPvSBListFree> list;
  if (LVMPvSBEnum(Out(list)) < 0) std::erase_if(arrays, isUnmarked);  // nobody can tell
  std::set<std::string_view> groups;
  for (const LVM_PV_SB_LIST &node : Each(list))
    if (*node.pv->vgUuid && arrays[node.pv->path] == kOwnGroup) groups.insert(node.pv->vgUuid);
  for (const LVM_PV_SB_LIST &node : Each(list))
    if (unsigned int &content = arrays[node.pv->path]; content == kUnmarked && groups.contains(node.pv->vgUuid))
      content = kOwnGroup;
}

// Links to what lies on a device or on one of its partitions.
std::vector<std::string> HoldersOf(const char *name) {
  std::vector<std::string> holders;
  for (const std::string &folder : {Format("/sys/class/block/%s", name), Format("/sys/class/block/%s/%s*", name, name)})
    for (std::string &holder : Glob(folder + "/holders/*").value_or(std::vector<std::string>()))
      holders.push_back(std::move(holder));
  return holders;
}

bool IsInUse(const std::string &device) { return !Open(device.c_str(), O_RDONLY | O_EXCL) && errno == EBUSY; }

// By its UUID: another one may get its name or its number meanwhile.
bool StopMapping(const std::string &name) {
  constexpr int kSeconds = 60;
  const auto uuid = ReadFirstLine(Format("/sys/class/block/%s/dm/uuid", name.c_str()));
  if (!uuid || !uuid->starts_with("LVM-") || IsInUse("/dev/" + name)) return false;
  return Run(WithinSeconds(kSeconds, {"/sbin/dmsetup", "remove", "--retry", "--uuid", *uuid})) == 0;
}

// The machine's own layers stay: they are neither volumes nor arrays.
void StopAbove(const char *name) {
  for (const std::string &link : HoldersOf(name)) {
    const char *holder = BaseName(link);
    StopAbove(holder);
    if (access(link.c_str(), F_OK) != 0) continue;  // it lay on another one, too
    const std::string device = Format("/dev/%s", holder);
    if (device.starts_with("/dev/md") ? !IsInUse(device) && RAIDStop(device.c_str()) == 0 : StopMapping(holder))
      LOG(LOG_ERR, "[Info] %s is stopped: it lies on %s, and is none of the machine's own", holder, name);
  }
}

// The kernel's name of a device, "dm-3" for "/dev/vg1/iscsi_0"; empty when it is gone.
std::string KernelName(const std::string &path) {
  const Heap<char> device(realpath(path.c_str(), nullptr));
  return device ? BaseName(device.get()) : "";
}

}  // namespace

std::vector<std::string> ForeignArrays() {
  const AsRoot root;
  const KeepRecord keep;
  StringList paths;
  RAIDPathEnum(&paths.get);
  std::map<std::string, unsigned int> arrays;
  for (const char *path : paths) arrays[path] = ContentOf(path);
  FindPartsOfOwnGroups(arrays);
  std::vector<std::string> foreign;
  for (const auto &[path, content] : arrays)
    if (content > kOwnGroup) foreign.push_back(path);
  return foreign;
}

void StopClientsOf(const std::string &device) {
  const AsRoot root;
  const KeepRecord keep;
  const std::string name = KernelName(device);
  if (!name.empty()) StopAbove(name.c_str());
}

void StopClientsOfLuns() {
  const AsRoot root;
  const KeepRecord keep;
  StringList paths;
  RAIDPathEnum(&paths.get);
  for (const char *path : paths)
    if (ContentOf(path) == kLun) StopClientsOf(path);
}

bool IsForeignVolume(const std::string &path) {
  const auto devices = Glob(Format("/sys/class/block/%s/slaves/*", KernelName(path).c_str()));
  if (!devices || devices->empty()) return false;
  const std::vector<std::string> foreign = ForeignArrays();
  return std::any_of(devices->begin(), devices->end(), [&foreign](const std::string &link) {
    const std::string device = Format("/dev/%s", BaseName(link));
    return !device.starts_with("/dev/dm-") &&
           (!NumberAfter("/dev/md", device) || std::find(foreign.begin(), foreign.end(), device) != foreign.end());
  });
}

bool TakeNameBack(const std::string &path, std::string_view group) {
  const AsRoot root;
  const KeepRecord keep;
  const auto running = RunningVolume(path.c_str());
  if (!running || running->group == group || !IsForeignVolume(path)) return false;
  if (StopMapping(KernelName(path))) return true;
  LOG(LOG_ERR, "%s can't be used: somebody uses a volume of another group under its name", path.c_str());
  return false;
}
