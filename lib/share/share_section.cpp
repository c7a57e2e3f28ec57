#include "common/common.h"

#include "share/share_internal.h"

namespace {

// Makes the section one of these pairs. What still has the value that was read stays as its administrator has written it.
bool SetPairs(std::string &text, const char *section, PTLIBSZHASH pairs) {
  StringList keys;
  if (!keys || TLIBCSzHashEnumKey(pairs, &keys.get) < 0) return false;
  const auto places = SambaPlaces(text);
  if (std::none_of(places.begin(), places.end(), [&](const auto &place) { return place.Is(section); }))
    text.insert(EndSambaLine(text, text.size()), Format("[%s]\n", section));
  SambaSection changed(std::move(text), section);
  const auto lines = changed.Lines();
  for (const SambaLine &line : lines)
    if (std::none_of(keys.begin(), keys.end(), [&](const char *key) { return IsOneForSamba(key, line.key); }))
      changed.Remove(line.key);
  for (const char *key : keys) {
    const char *value = TLIBCSzHashGetValue(pairs, key);
    const bool isSo = std::any_of(lines.begin(), lines.end(), [&](const SambaLine &line) {
      return IsOneForSamba(key, line.key) && line.value == value;
    });
    if (!isSo && !changed.Set(key, value, " = ")) return false;
  }
  text = std::move(changed.text);
  return true;
}

bool RemoveSection(std::string &text, const char *section) {
  auto places = SambaPlaces(text);
  std::erase_if(places, [&](const SambaPlace &place) { return !place.Is(section); });
  for (auto place = places.rbegin(); place != places.rend(); ++place)
    text.erase(place->start, place->end - place->start);
  return !places.empty();
}

std::optional<SambaSection> ReadReserved(const char *section, Place caller = Here()) {
  const AsRoot root;
  const char *reserved = ReservedSection(section);
  if (!reserved) return TLIBCErrSetEx(kErrBadShareName, caller.file, caller.line), std::nullopt;
  auto found = ReadSambaSection(reserved);
  if (!found) FAIL_AT(caller, kErrOpen, "Failed to get section on %s:[%s], errno=%m", kSambaConf, section);
  return found;
}

}  // namespace

const char *ReservedSection(const char *name) {
  if (IsGlobalSection(name)) return "global";
  for (const char *reserved : {"home", "printers"})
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
  if (!section || !pairs) return RECORD(kErrBadParameter);
  const auto found = ReadReserved(section);
  if (!found) return -1;
  for (const SambaLine &line : found->Lines())
    if (TLIBCSzHashSetValue(pairs, line.key.c_str(), line.value.c_str()) < 0) return -1;
  return TLIBCSzHashPairNum(*pairs);
}

int TEBOShareRSectionGetValue(const char *section, const char *key, const char *cut, char *value, int size) {
  if (!section || !key || !value || size < 1) return RECORD(kErrBadParameter);
  const auto found = ReadReserved(section);
  if (!found) return -1;
  const std::string whole = (*found)[Trim(key)].value_or("");
  std::string_view text = whole;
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
  FileChange file(kSambaConf);
  if (!file) return FAIL(file.Code(), "Failed to read %s, errno=%m", kSambaConf);
  if (!SetPairs(file.text, reserved, pairs)) return FAILED_BY("Failed to set section on %s:[%s]", kSambaConf, section);
  const int code = file.Save();
  return code ? FAIL(code, "Failed to set section on %s:[%s], errno=%m", kSambaConf, section) : 1;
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
    bool found = false;
    const int code = ChangeFile(kSambaConf, [&](std::string &text) { return found = RemoveSection(text, reserved); });
    if (code) return FAIL(code, "Failed to remove [%s] from %s, errno=%m", reserved, kSambaConf);
    removed += found;
  }
  return removed;
}
