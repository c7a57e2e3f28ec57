/*
 * Reads and writes single keys of flat files, with a buffer that grows until a value surely fits.
 */
#include "common/common.h"

std::optional<std::string> KeyValue(const char *path, const char *key) {
  const KeepRecord keep;
  for (std::string value(256, '\0');; value.resize(value.size() * 2)) {
    const int length = TLIBCFileGetKeyValue(path, key, value.data(), static_cast<int>(value.size()), 0);
    if (length <= 0) return std::nullopt;
    // A value of 255 characters fills the first 256 bytes with its terminator, so it is read again
    // with 512.
    if (static_cast<size_t>(length) + 1 == value.size())
      continue;  // perhaps cut; another process may change it meanwhile
    value.resize(static_cast<size_t>(length));
    return value;
  }
}

int SetSetting(const char *key, const std::optional<std::string> &value, Place caller) {
  const int result =
      value ? TLIBCFileSetKeyValue(kSettings, key, value->c_str(), "%s=\"%s\"\n") : TLIBCFileRemoveKey(kSettings, key);
  // 0 is success only for a removal; a write has to give 1.
  if (result == 1 || (result == 0 && !value)) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to set %s", key);
  return -1;
}
