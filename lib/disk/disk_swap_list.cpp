#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/raid.h>

namespace {

constexpr char kKey[] = "swap_disks";  // the numbers of the internal disks, separated by blanks

// Before there is a list, the swap array's members are the swap disks.
std::optional<std::vector<std::string>> MembersOfSwapArray() {
  std::vector<std::string> numbers;
  Owned<RAID_DISK, RAIDDiskListFree> list;
  if (RAIDDiskListGet("/dev/md1", Out(list)) < 0) return std::nullopt;
  for (const RAID_DISK *disk = list.get(); disk; disk = disk->next) {
    DISK_PATH path;
    if (DiskPathParse(disk->path, &path) == 0 && path.container == DISK_CONTAINER_INTERNAL)
      numbers.push_back(std::to_string(path.disk));
  }
  std::sort(numbers.begin(), numbers.end());
  return numbers;
}

int Write(const std::vector<std::string> &numbers) {
  std::string value;
  for (const std::string &number : numbers) value.append(value.empty() ? "" : " ").append(number);
  if (SetSetting(kKey, value.empty() ? std::nullopt : std::optional(value)) < 0)
    return FAILED("Error happened when trying to set key %s in %s", kKey, kSettings);
  TLIBCInfoCopyKeyValToTmp(kKey);
  return 0;
}

// The number of an internal disk; 0 for any other one, -1 when the name is no disk's.
int InternalNumber(const char *name) {
  DISK_PATH path;
  if (INVALID(!name)) return -1;
  if (DiskPathParse(name, &path) < 0) return FAILED("Failed to parse disk %s topology", name);
  return path.container == DISK_CONTAINER_INTERNAL ? path.disk : 0;
}

// 1 with the stored list, 0 when there is none, -1.
int ReadStored(std::string &list) {
  const auto value = KeyValue(kSettings, kKey);
  if (value) list = *value;
  if (value || ReadFile(kSettings) || errno == ENOENT) return value.has_value();
  return FAIL(kErrRead, "Error happened when trying to get key %s from %s", kKey, kSettings);
}

int ReadShared(std::string &list) {
  const KeepRecord keep;
  char value[256];
  if (TLIBCInfoGetKeyValFromTmp(kKey, value, sizeof value) != 0) return 0;
  list = value;
  return 1;
}

// The list as other processes see it. Without a copy in memory the settings are read, once for each process.
int Read(std::string &list) {
  static bool mayReadSettings = true;
  const bool isFirst = std::exchange(mayReadSettings, false);
  if (ReadShared(list)) return 1;
  const int found = isFirst ? ReadStored(list) : 0;
  if (found == 1) TLIBCInfoCopyKeyValToTmp(kKey);
  return found;
}

}  // namespace

int TEBODiskAssignToSwap(const char *name, int remove) {
  const AsRoot root;
  const int disk = InternalNumber(name);
  if (disk <= 0) return disk;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  std::string stored;
  const int found = ReadStored(stored);
  if (found < 0) return -1;
  auto members = found == 0 ? MembersOfSwapArray() : std::vector<std::string>();
  if (!members) return -1;
  std::vector<std::string> &numbers = *members;
  for (std::string_view number : Split(stored)) numbers.emplace_back(number);
  const std::string number = std::to_string(disk);
  const auto place = std::find(numbers.begin(), numbers.end(), number);
  if (remove && place != numbers.end())
    numbers.erase(place);
  else if (!remove && place == numbers.end())
    numbers.push_back(number);
  return Write(numbers);
}

int TEBODiskIsDiskAssignedToSwap(const char *name) {
  const AsRoot root;
  const int disk = InternalNumber(name);
  if (disk <= 0) return disk;
  std::string list;
  const int found = Read(list);
  if (found < 1) return found == 0 ? 2 : -1;
  const auto numbers = Split(list);
  if (numbers.empty()) return FAIL(kErrMalformed, "Key token failed, %s", list.c_str());
  return std::find(numbers.begin(), numbers.end(), std::to_string(disk)) != numbers.end();
}
