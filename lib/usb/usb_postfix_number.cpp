#include "common/common.h"

#include <tebosdk/usb.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"

namespace {

constexpr int kNewNumbers = 15, kNumbers = 63;  // the highest that is given, and that older systems gave
constexpr char kLastRotation[] = "last_rotate", kLine[] = "%s=\"%s\"\n";

using Marks = std::vector<bool>;  // of the numbers from 1 on

std::string GuidOf(const ExternalTables &tables, const char *disk) {
  return OwnKeyValue(tables.guids, disk).value_or("");
}

int Reasonable(std::string_view text) {
  const int number = ParseNumber(text).value_or(0);
  if (number >= 1 && number <= kNumbers) return number;
  LOG(LOG_ERR, "Find an unreasonable share number %d", number);
  return 0;
}

Marks UsedNumbers(const ExternalTables &tables) {
  Marks used(kNumbers + 1);
  const std::string list = OwnKeyValue(kApplying, tables.usedKey).value_or("");
  for (const std::string_view item : Split(std::string_view(list), ",")) used[Reasonable(item)] = true;
  return used;
}

int LowestFree(const Marks &taken) {
  for (int number = 1; number <= kNewNumbers; number++)
    if (!taken[number]) return number;
  return -1;
}

struct Assignment {
  int number;  // 0 for an unreasonable one
  std::string guid;
};

// Which disk has which number. Nothing, recorded, when that can't be read.
std::optional<std::vector<Assignment>> Assignments(const ExternalTables &tables) {
  const StringHash map;
  PTLIBSZHASH pairs = map.get;
  const StringList keys;
  PTLIBSZLIST names = keys.get;
  if (!map || !keys) return RECORD(kErrNoMemory);
  if (TLIBCFileGetKeys(tables.numbers, nullptr, &pairs, "=") < 0 || TLIBCSzHashEnumKey(pairs, &names) < 0)
    return FAILED("Failed to read %s", tables.numbers);
  std::vector<Assignment> all;
  for (const char *key : keys)
    if (*key && strcmp(key, kLastRotation) != 0) all.push_back({Reasonable(key), map[key]});
  return all;
}

// All numbers belong to some disk: one that is not here loses its number, each in turn.
int Rotate(const ExternalTables &tables) {
  const int last = ParseNumber(KeyValue(tables.numbers, kLastRotation).value_or("0")).value_or(-1);
  if (last < 0 || last > kNewNumbers) LOG(LOG_ERR, "Find an unreasonable last rotate share number %d", last);
  const int start = last < 0 || last >= kNewNumbers ? 0 : last;
  const Marks used = UsedNumbers(tables);
  for (int step = 0; step < kNewNumbers; step++) {
    const int number = (start + step) % kNewNumbers + 1;
    if (used[number]) continue;
    const std::string value = std::to_string(number);
    if (TLIBCFileSetKeyValue(tables.numbers, kLastRotation, value.c_str(), kLine) <= 0)
      LOG(LOG_ERR, "Fail to set [%s] = [%s] to [%s]", kLastRotation, value.c_str(), tables.numbers);
    return number;
  }
  return -1;
}

// Where disks are all that there is, each keeps its number for good while there are enough.
int NumberForGood(const ExternalTables &tables) {
  if (access(tables.numbers, F_OK) != 0) return 1;
  const auto assignments = Assignments(tables);
  if (!assignments) return -1;
  Marks assigned(kNumbers + 1);
  for (const Assignment &each : *assignments)
    if (!each.guid.empty()) assigned[each.number] = true;
  const int number = LowestFree(assigned);
  return number > 0 ? number : Rotate(tables);
}

const ExternalTables *TablesOrFail(int portType, Place caller = Here()) {
  const ExternalTables *tables = TablesOfPort(portType);
  if (!tables) return FAIL_AT(caller, kErrKeyAbsent, "DISK_PORT_TYPE unsupported %d", portType);
  return tables;
}

// Every change of the numbers happens under one lock.
class NumbersLock {
 public:
  explicit NumbersLock(Place caller = Here()) : lock_(LOCK_USBIDMAP | TLIBC_LOCK_EXCLUSIVE, 5) {
    if (!lock_) FAIL_AT(caller, kErrLock, "TLIBCFileLock() failed.");
  }
  explicit operator bool() const { return static_cast<bool>(lock_); }

 private:
  FileLock lock_;
};

}  // namespace

int TEBOIGUIDGetPostfixNumber(const char *guid, int *number, int portType) {
  const AsRoot root;
  if (!guid || !number) return RECORD(kErrBadParameter);
  *number = -1;
  const ExternalTables *tables = TablesOrFail(portType);
  if (!tables) return -1;
  const auto assignments = Assignments(*tables);
  if (!assignments) return -1;
  for (const Assignment &each : *assignments)
    if (each.number && each.guid == guid) return *number = each.number, 0;
  return -1;
}

int TEBOIDevGetPostfixNumber(const char *disk, int *number, int portType) {
  const AsRoot root;
  if (!disk || !number) return RECORD(kErrBadParameter);
  *number = -1;
  const ExternalTables *tables = TablesOrFail(portType);
  if (!tables) return -1;
  const std::string guid = GuidOf(*tables, disk);
  return guid.empty() ? RECORD(kErrKeyAbsent) : TEBOIGUIDGetPostfixNumber(guid.c_str(), number, portType);
}

int TEBOIGenPostfixNumber(const char *disk, int portType) {
  const AsRoot root;
  if (!disk) return RECORD(kErrBadParameter);
  const ExternalTables *tables = TablesOrFail(portType);
  if (!tables) return -1;
  int number;
  if (TEBOIDevGetPostfixNumber(disk, &number, portType) == 0) return number;
  return TLIBCIsJackBrick() ? NumberForGood(*tables) : LowestFree(UsedNumbers(*tables));
}

int TEBOExternalRegisterPostFixNumber(const char *disk, int *number, char *previousGuid, size_t size, int wanted,
                                      int portType) {
  const AsRoot root;
  if (!disk) return RECORD(kErrBadParameter);
  CopyText(previousGuid, size, "");
  const NumbersLock lock;
  const ExternalTables *tables = lock ? TablesOrFail(portType) : nullptr;
  if (!tables) return -1;
  const std::string guid = GuidOf(*tables, disk);
  if (guid.empty()) return RECORD(kErrKeyAbsent);
  if (wanted < 1) wanted = TEBOIGenPostfixNumber(disk, portType);
  if (wanted < 1) return FAIL(kErrListFull, "All numbers of external disks are in use");
  if (number) *number = wanted;
  const std::string key = std::to_string(wanted);
  CopyText(previousGuid, size, KeyValue(tables->numbers, key.c_str()).value_or(""));
  if (TLIBCFileSetKeyValue(tables->numbers, key.c_str(), guid.c_str(), kLine) <= 0) return -1;
  if (TEBOIModifyExternalUsedList(wanted, 0, portType) < 0) return FAILED("add %s %d failed. ", disk, wanted);
  return 0;
}

int TEBOUSBRegisterPostFixNumber(const char *disk, int *number, char *previousGuid, size_t size) {
  return TEBOExternalRegisterPostFixNumber(disk, number, previousGuid, size, 0, EXTERNAL_USB_DEVICE);
}

int TEBOUSBRollBackPostFixNumberMap(int number, const char *previousGuid) {
  const AsRoot root;
  if (!previousGuid) return RECORD(kErrBadParameter);
  const NumbersLock lock;
  if (!lock || TLIBCFileSetKeyValue(kUsbTables.numbers, std::to_string(number).c_str(), previousGuid, kLine) <= 0)
    return -1;
  if (TEBOIModifyExternalUsedList(number, 1, EXTERNAL_USB_DEVICE) < 0)
    return FAILED("remove %s %d failed. ", previousGuid, number);
  return 0;
}

int TEBOIModifyExternalUsedList(int number, int remove, int portType) {
  const AsRoot root;
  const ExternalTables *tables = TablesOrFail(portType);
  if (!tables) return -1;
  const NumbersLock lock;
  if (!lock) return -1;
  const std::string changed = std::to_string(number), old = OwnKeyValue(kApplying, tables->usedKey).value_or("");
  std::string list;
  for (const std::string_view item : Split(std::string_view(old), ","))
    if (item != changed) list.append(list.empty() ? "" : ",").append(item);
  if (!remove) list.append(list.empty() ? "" : ",").append(changed);
  return SetOwnKeyValue(kApplying, tables->usedKey, list.c_str()) ? 0 : -1;
}
