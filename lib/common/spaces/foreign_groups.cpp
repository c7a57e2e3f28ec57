#include "common/common.h"

#include "common/spaces/foreign_groups.h"

#include <tebosdk/external.h>

#include <bit>

#include "common/numbers.h"
#include "common/spaces/space_records.h"
#include "common/spaces/unfinished_spaces.h"
#include "common/time_limit.h"

namespace {

// What lies on an array, as far as groups are concerned: one of these, or all that its disks tell.
constexpr unsigned int kOwnGroup = 1, kLun = 2, kOther = 4;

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
  constexpr int kLastInternalArray = 100;
  // One that is being made gets its mark after its group, and those of expansion units never get any.
  if (IsUnfinished(raid) || (raid.number > kLastInternalArray && IsInUnit(raid))) return kOwnGroup;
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
  if (contents == 0) return isUnread ? kOwnGroup : kOther;
  if (std::has_single_bit(contents)) return contents;
  // A disk that has just joined still has the mark of its last space. Which one names the array takes a tool to tell.
  return TEBOSpaceRAIDBlockGet(&raid, block.get()) == 1 ? ContentOf(*block) : kOwnGroup;
}

std::vector<std::string> ArraysWith(unsigned int contents) {
  constexpr int kLastOfSystem = 1;
  const AsRoot root;
  const KeepRecord keep;
  StringList paths;
  RAIDPathEnum(&paths.get);
  std::vector<std::string> found;
  for (const char *path : paths) {
    RaidInfo raid;
    if (RAIDInfoGet(path, Out(raid)) != 1) continue;
    if ((raid->number <= kLastOfSystem ? kOther : ContentOf(*raid)) & contents) found.emplace_back(path);
  }
  return found;
}

bool IsInUse(const std::string &device) { return !Open(device.c_str(), O_RDONLY | O_EXCL) && errno == EBUSY; }

// By its UUID: another one may get its name or its number meanwhile.
bool StopMapping(const std::string &name) {
  constexpr int kSeconds = 60;
  const auto uuid = ReadFirstLine(Format("/sys/class/block/%s/dm/uuid", name.c_str()));
  if (!uuid || !uuid->starts_with("LVM-") || IsInUse("/dev/" + name)) return false;
  return Run(WithinSeconds(kSeconds, {"/sbin/dmsetup", "remove", "--retry", "--uuid", *uuid})) == 0;
}

// The kernel's name of a device, "dm-3" for "/dev/vg1/iscsi_0"; empty when it is gone.
std::string KernelName(const std::string &path) {
  const Heap<char> device(realpath(path.c_str(), nullptr));
  return device ? BaseName(device.get()) : "";
}

}  // namespace

std::vector<std::string> ForeignArrays() { return ArraysWith(kLun | kOther); }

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

bool StopVolume(const std::string &path) {
  const AsRoot root;
  const KeepRecord keep;
  const std::string name = KernelName(path);
  return !name.empty() && StopMapping(name);
}
