#include "textfile.h"

int TLIBCFileGetKeyValue(const char *path, const char *key, char *value, int size, int) {
  GiveText("", value, size);
  if (IsEmpty(path) || IsEmpty(key)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  const auto found = FindValue(*text, key);
  if (!found) return RECORD(TLIBC_ERR_KEY_ABSENT), 0;
  return GiveText(*found, value, size);
}

int TLIBCFileCheckKeyValue(const char *path, const char *key, const char *value, int) {
  if (IsEmpty(path) || IsEmpty(key) || !value) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  const auto text = ReadFile(path);
  const auto found = text ? FindValue(*text, key) : std::nullopt;
  return found && TLIBCUnicodeUTF8StrCaseCmp(std::string(*found).c_str(), value) == 0;
}

int TLIBCFileSetKeyValue(const char *path, const char *key, const char *value, const char *format) {
  if (IsEmpty(path) || IsEmpty(key) || !value) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kCreate);
  if (!file || !SetKey(file.text, key, value, format ? format : kQuoted)) return -1;
  return file.Save(1);
}

int TLIBCFileRemoveKey(const char *path, const char *key) {
  if (IsEmpty(path) || IsEmpty(key)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  if (!file) return -1;
  if (RemoveKey(file.text, key) == 0) return RECORD(TLIBC_ERR_KEY_ABSENT), 0;
  return file.Save(1);
}

int TLIBCFileGetKeys(const char *path, PTLIBSZLIST keys, PTLIBSZHASH *pairs, const char *separator) {
  if (IsEmpty(path) || !pairs || !*pairs) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  int count = 0;
  for (const KeyLine &line : KeyLines(*text, IsEmpty(separator) ? "=" : separator)) {
    if (line.key.starts_with('#') || line.key.starts_with(';')) continue;
    if (keys && TLIBCSzListFind(keys, std::string(line.key).c_str()) < 0) continue;
    if (Store(pairs, line) < 0) return -1;
    count++;
  }
  return count;
}

int TLIBCFileSetKeys(const char *path, PTLIBSZHASH set, PTLIBSZHASH remove, const char *format) {
  if (IsEmpty(path)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  if (!format) format = kQuoted;
  TextFile file(path, set ? TextFile::kCreate : TextFile::kFail);
  if (!file || (remove && !RemoveKeys(file.text, remove, format)) || (set && !SetKeys(file.text, set, format)))
    return -1;
  return file.Save(0);
}

int TLIBCFileSetPair(const char *path, PTLIBSZHASH pairs, int) {
  if (IsEmpty(path) || !pairs) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kCreate);
  file.text.clear();
  if (!file || !SetKeys(file.text, pairs, kQuoted)) return -1;
  return file.Save(0);
}
