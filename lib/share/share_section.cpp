#include "common/common.h"

#include "share/share_internal.h"

const char *ReservedSection(const char *name) {
  for (const char *reserved : {"global", "home", "printers"})
    if (strcasecmp(name, reserved) == 0) return reserved;
  return nullptr;
}

int ShareSectionTypeGet(const char *name) {
  if (!name) return RECORD(kErrBadParameter);
  return ReservedSection(name) != nullptr;
}

int ShareParseSectionName(const char *line, char *name, size_t size) {
  if (!line || !name || size < 1) return RECORD(kErrBadParameter);
  std::string_view text = line;
  if (const size_t open = text.find('['); open != std::string_view::npos) text.remove_prefix(open + 1);
  CopyText(name, size, text.substr(0, text.rfind(']')));
  return 0;
}

int TEBOShareRSectionGet(const char *section, PTLIBSZHASH *pairs) {
  const AsRoot root;
  if (!section || !pairs) return RECORD(kErrBadParameter);
  const char *reserved = ReservedSection(section);
  if (!reserved) return RECORD(kErrBadShareName);
  if (TLIBCFileGetSection(kSambaConf, reserved, pairs) < 0)
    return FAILED_BY("Failed to get section on %s:[%s]", kSambaConf, section);
  return TLIBCSzHashPairNum(*pairs);
}

int TEBOShareRSectionGetValue(const char *section, const char *key, const char *cut, char *value, int size) {
  if (!section || !key || !value || size < 1) return RECORD(kErrBadParameter);
  StringHash pairs;
  if (TEBOShareRSectionGet(section, &pairs.get) < 0) return -1;
  std::string lower(Trim(key));
  TLIBCStrCaseLower(lower.data());
  const char *found = pairs[lower.c_str()];
  if (!found) return *value = '\0', 0;
  std::string_view text = found;
  if (cut && *cut) text = text.substr(0, text.find(cut));
  if (text.size() >= static_cast<size_t>(size)) return RECORD(kErrNoSpace);
  CopyText(value, static_cast<size_t>(size), text);
  return static_cast<int>(text.size());
}

int TEBOShareRSectionSet(const char *section, PTLIBSZHASH pairs) {
  if (!section || !pairs) return RECORD(kErrBadParameter);
  const char *reserved = ReservedSection(section);
  if (!reserved) return RECORD(kErrBadShareName);
  const AsRoot root;
  constexpr char kFormat[] = "\t%s = %s\n";
  int result = TLIBCFileSetSection(kSambaConf, reserved, nullptr, pairs, kFormat);
  if (result < 0) return FAILED_BY("Failed to set section on %s:[%s]", kSambaConf, section);
  if (result == 0) result = TLIBCFileAddSection(kSambaConf, reserved, pairs, kFormat);
  return result > 0 ? 1 : FAILED_BY("Failed to add section on %s:[%s]", kSambaConf, section);
}

int TEBOShareRSectionRemove(const char *const *sections, int count) {
  if (!sections || count < 1) return RECORD(kErrBadParameter);
  const AsRoot root;
  int removed = 0;
  for (int i = 0; i < count; i++) {
    const char *reserved = sections[i] ? ReservedSection(sections[i]) : nullptr;
    if (!reserved) {
      LOG(LOG_WARNING, "[%s] is not a reserved section", sections[i]);
      continue;
    }
    const int result = TLIBCFileRemoveSection(kSambaConf, reserved);
    if (result < 0) return FAILED_BY("Failed to TLIBCFileRemoveSection.[%s][%s]", kSambaConf, sections[i]);
    removed += result;
  }
  return removed;
}
