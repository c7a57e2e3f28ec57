/*
 * Builds the list of an array's members from the "dev-*" folders that the md driver keeps in
 * sysfs. RAIDDiskListGet globs them, ReadMember turns each into a record, and Status reduces the
 * driver's state words to one code. A member that can't be read is logged and left out, so the
 * call can succeed with a shorter list.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

namespace {

// A healthy member with one bad sector reads "in_sync,write_error": the words count whole.
int Status(std::string_view state, bool hasSlot) {
  const auto words = Split(state, ",\n");
  const auto has = [&words](const char *word) { return std::find(words.begin(), words.end(), word) != words.end(); };
  if (has("faulty")) return RAID_DISK_FAULTY;
  if (has("error")) return RAID_DISK_ERROR;
  // A spare that has a slot is being rebuilt into it: "spare" with slot 2 is rebuilding, with slot
  // "none" it is idle.
  if (has("spare") && !has("in_sync")) return hasSlot ? RAID_DISK_REBUILDING : RAID_DISK_SPARE;
  return RAID_DISK_IN_SYNC;
}

// The driver learns that a disk was pulled out only when it needs it next.
bool IsGone(const std::string &folder) {
  struct stat device;
  const std::string link = folder + "/block";
  // lstat looks at the link itself and stat at its target, so this holds only for a link that
  // leads nowhere.
  return lstat(link.c_str(), &device) == 0 && stat(link.c_str(), &device) != 0 && errno == ENOENT;
}

RaidDisks ReadMember(const std::string &folder) {
  const auto state = ReadFirstLine(folder + "/state"), slot = ReadFirstLine(folder + "/slot");
  if (!state || !slot) return RECORD(kErrRead), nullptr;
  RaidDisks disk(RAIDDiskListAlloc());
  if (!disk) return nullptr;
  // The folder "dev-sda3" becomes "/dev/sda3".
  CopyText(disk->path, sizeof disk->path, Format("/dev/%s", BaseName(folder) + strlen("dev-")));
  disk->slot = ParseNumber(*slot).value_or(-1);  // "none"
  disk->status = IsGone(folder) ? RAID_DISK_FAULTY : Status(*state, disk->slot >= 0);
  return disk;
}

}  // namespace

int RAIDDiskListGet(const char *mdPath, RAID_DISK **list) {
  const AsRoot root;
  if (INVALID(!mdPath || !list)) return -1;
  const int number = RaidNumber(mdPath);
  if (number < 0) return FAILED("invalide path %s, errno=%m", mdPath);
  const std::string pattern = RaidAttribute(number, "dev-*");
  const auto folders = Glob(pattern);
  if (!folders) return FAIL(kErrStep, "failed to glob '%s', errno=%m", pattern.c_str());
  *list = nullptr;
  for (const std::string &folder : *folders) {
    if (RaidDisks disk = ReadMember(folder))
      RAIDDiskListPush(list, disk.release());
    else  // it has left the array since
      FAILED("Failed to create disk info from %s ,errno=0X%X", folder.c_str(), TLIBCErrGet());
  }
  return 0;
}
