/*
 * Keeps single key settings in a file under /etc and lets chosen ones be copied to a file under
 * /run. Setting and removing share Change, which holds an exclusive lock from before the file is
 * read until after it is saved. The copy has its own pair of functions: one writes a key's current
 * value there, the other reads it back, and neither takes that lock.
 */
#include "textfile.h"

namespace {

constexpr char kSettings[] = "/etc/teboinfo.conf";
constexpr char kCopy[] = "/run/teboinfo.conf";

// Some callers hold the settings' lock class already: it counts.
int Change(const char *key, const char *value) {
  if (TLIBCFileLock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 30) < 0) return -1;
  int result = -1;
  if (TextFile file(kSettings, value ? TextFile::kCreate : TextFile::kFail); file) {
    // Removing a key that isn't there counts zero lines, which is no failure: the file is saved
    // and the result is 0.
    if (value ? SetKey(file.text, key, value, kQuoted) : RemoveKey(file.text, key) >= 0) result = file.Save(0);
  }
  TLIBCFileUnlock(LOCK_TEBOINFO);
  return result;
}

}  // namespace

int TLIBCINFOSetKeyValue(const char *key, const char *value) {
  return IsEmpty(key) || !value ? RECORD(TLIBC_ERR_BAD_PARAMETER) : Change(key, value);
}

int TLIBCINFORemoveKey(const char *key) {
  return IsEmpty(key) ? RECORD(TLIBC_ERR_BAD_PARAMETER) : Change(key, nullptr);
}

int TLIBCInfoCopyKeyValToTmp(const char *key) {
  if (IsEmpty(key)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile copy(kCopy, TextFile::kCreate);
  if (!copy) return -1;
  const auto settings = ReadText(kSettings);
  if (!settings) return -1;
  const auto value = FindValue(*settings, key);
  // A key gone from the settings leaves the copy too, or readers would still find its old value
  // there.
  if (!value)
    RemoveKey(copy.text, key);
  else if (!SetKey(copy.text, key, *value, kQuoted))
    return -1;
  return copy.Save(0);
}

int TLIBCInfoGetKeyValFromTmp(const char *key, char *value, int size) {
  // The buffer is emptied first, so that a caller who ignores a failure reads an empty text.
  GiveText("", value, size);
  if (IsEmpty(key)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto copy = ReadText(kCopy);
  if (!copy) return -1;
  const auto found = FindValue(*copy, key);
  if (!found) return RECORD(TLIBC_ERR_KEY_ABSENT);
  GiveText(*found, value, size);
  return 0;
}
