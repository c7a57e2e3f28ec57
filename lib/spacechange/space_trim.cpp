/*
 * Answers whether the disks of a space can take TRIM, and keeps the setting for it in a table of
 * keys. The answer comes from the kernel's queue attributes of each disk together with the RAID
 * levels. The setting is independent of that answer: a key that is present means enabled, and its
 * value is stored with it.
 */
#include "common/common.h"

#include "spacechange/spacechange_internal.h"

namespace {

constexpr char kTable[] = "/usr/tebo/etc/volume_trim_tbl";

std::optional<std::string> QueueAttribute(const char *disk, const char *name) {
  return ReadFirstLine(Format("/sys/block/%s/queue/%s", BaseName(disk), name));
}

}  // namespace

int TEBOSpaceTrimSupport(const SPACE_INFO *space, int *answer) {
  const AsRoot root;
  if (!space || !answer) return RECORD(kErrBadParameter);
  StringList disks;
  if (!disks || TEBOSpaceDiskEnum(space, &disks.get) < 1) return -1;
  bool readsZeroes = true, hasParity = false;
  for (const char *disk : disks) {
    const auto limit = QueueAttribute(disk, "discard_max_bytes"), zeroes = QueueAttribute(disk, "discard_zeroes_data");
    // One disk without discard decides for the whole space. The kernel writes plain decimal
    // numbers, so a leading 0 means zero.
    if (!limit || !zeroes || limit->starts_with('0')) {
      *answer = SPACE_TRIM_NO;
      return 0;
    }
    readsZeroes = readsZeroes && !zeroes->starts_with('0');
  }
  // Parity only stays right over trimmed blocks if they read back as zeroes on all disks.
  for (const RAID_LIST &node : Each(space->raids)) hasParity |= (node.info->level & (RAID_5 | RAID_6)) != 0;
  *answer = hasParity && !readsZeroes ? SPACE_TRIM_UNSAFE : SPACE_TRIM_YES;
  return 0;
}

// A missing table or key is a normal answer: disabled, with the value -1.
int TEBOSpaceTrimEnableGet(const char *key, int *enabled, int *value) {
  const AsRoot root;
  if (!key || !enabled || !value) return RECORD(kErrBadParameter);
  char text[32] = "";
  const int found = TLIBCFileExist(kTable) ? TLIBCFileGetKeyValue(kTable, key, text, sizeof text, 0) : 0;
  if (found < 0) return found;
  *enabled = found > 0;
  *value = found > 0 ? atoi(text) : -1;
  return 0;
}

int TEBOSpaceTrimEnableSet(const char *key, int enable, long value) {
  const AsRoot root;
  // These characters would break up the key=value line.
  if (!key || !*key || strpbrk(key, "=\r\n")) return RECORD(kErrBadParameter);
  const int result = enable ? TLIBCFileSetKeyValue(kTable, key, std::to_string(value).c_str(), nullptr)
                            : TLIBCFileRemoveKey(kTable, key);
  return std::min(result, 0);
}
