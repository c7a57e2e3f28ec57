#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/raid.h>

namespace {

constexpr char kKey[] = "swap_disks";  // the numbers of the internal disks, separated by blanks

// Before there is a list, the swap array's members are the swap disks.
std::vector<std::string> MembersOfSwapArray() {
  std::vector<std::string> numbers;
  RAID_DISK *list = nullptr;
  if (RAIDDiskListGet("/dev/md1", &list) < 0) return numbers;
  for (const RAID_DISK *disk = list; disk; disk = disk->next) {
    DISK_PATH path;
    if (DiskPathParse(disk->path, &path) == 0 && path.container == DISK_CONTAINER_INTERNAL)
      numbers.push_back(std::to_string(path.disk));
  }
  RAIDDiskListFree(list);
  std::sort(numbers.begin(), numbers.end());
  return numbers;
}

int Write(const std::vector<std::string> &numbers) {
  std::string value;
  for (const std::string &number : numbers) value.append(value.empty() ? "" : " ").append(number);
  const int result = value.empty() ? TLIBCINFORemoveKey(kKey) : TLIBCINFOSetKeyValue(kKey, value.c_str());
  if (result < 0) return FAILED("Error happened when trying to set key %s in %s", kKey, kSettings);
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

// The list as other processes see it. Without a copy in memory the settings are read, once for each process.
std::optional<std::string> ReadShared() {
  static bool mayReadSettings = true;
  const KeepRecord keep;
  char value[256];
  const bool isShared = TLIBCInfoGetKeyValFromTmp(kKey, value, sizeof value) == 0;
  if (isShared) mayReadSettings = false;
  if (isShared) return value;
  if (!std::exchange(mayReadSettings, false)) return std::nullopt;
  auto stored = KeyValue(kSettings, kKey);
  if (stored) TLIBCInfoCopyKeyValToTmp(kKey);
  return stored;
}

}  // namespace

int TEBODiskAssignToSwap(const char *name, int remove) {
  const int disk = InternalNumber(name);
  if (disk <= 0) return disk;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return RECORD(kErrLock);
  const auto stored = KeyValue(kSettings, kKey);
  std::vector<std::string> numbers = MembersOfSwapArray();
  if (stored) {
    const auto pieces = Split(*stored);
    numbers.assign(pieces.begin(), pieces.end());
  }
  const std::string number = std::to_string(disk);
  const auto found = std::find(numbers.begin(), numbers.end(), number);
  if (remove && found != numbers.end())
    numbers.erase(found);
  else if (!remove && found == numbers.end())
    numbers.push_back(number);
  return Write(numbers);
}

int TEBODiskIsDiskAssignedToSwap(const char *name) {
  const int disk = InternalNumber(name);
  if (disk <= 0) return disk;
  const auto list = ReadShared();
  if (!list) return 2;
  const auto numbers = Split(*list);
  if (numbers.empty()) return FAIL(kErrMalformed, "Key token failed, %s", list->c_str());
  return std::find(numbers.begin(), numbers.end(), std::to_string(disk)) != numbers.end();
}
