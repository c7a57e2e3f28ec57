#include "common/common.h"

#include "sms/sms_internal.h"

bool HasSmsKeys(const StringHash &section, std::initializer_list<const char *> keys, const char *file, Place caller) {
  for (const char *key : keys)
    if (!section[key]) return FAIL_AT(caller, kErrKeyAbsent, "Fail to get key [%s] from %s", key, file), false;
  return true;
}

bool CopySmsTexts(std::initializer_list<std::pair<char **, const char *>> texts, Place caller) {
  for (const auto &[field, text] : texts)
    if (!(*field = strdup(text))) return FAIL_AT(caller, kErrNoMemory, "Out of memory!!"), false;
  return true;
}

bool HasSmsSection(const char *file, const char *name) {
  StringHash section;
  const KeepRecord keep;
  return TLIBCFileGetSection(file, name, &section.get) > 0;
}

int WriteSmsSection(const char *oldName, const char *name, const StringHash &section) {
  const SmsLock lock;
  if (!lock) return -1;
  const Fd file = Open(kSmsSettings, O_WRONLY | O_CREAT, 0600);
  if (!file || fchmod(file.Get(), 0600) != 0) return RECORD(kErrOpen);
  // Of two sections with one name the second would be lost.
  if ((!oldName || strcmp(oldName, name) != 0) && HasSmsSection(kSmsSettings, name)) return RECORD(kErrSection);
  const int replaced = oldName ? TLIBCFileSetSection(kSmsSettings, oldName, name, section.get, kSmsLine) : 0;
  if (replaced != 0) return replaced < 0 ? -1 : 0;
  return TLIBCFileAddSection(kSmsSettings, name, section.get, kSmsLine) > 0 ? 0 : -1;
}
