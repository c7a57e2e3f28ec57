#include "textfile.h"

namespace {

constexpr char kIndented[] = "\t%s=%s\n";

struct Section {
  size_t header, keys, keysEnd, end;  // the header line begins, ends; the last key line ends; the next header begins
};

std::optional<Section> FindSection(std::string_view text, std::string_view name) {
  std::optional<Section> found;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view line = TakeLine(rest);
    const size_t end = text.size() - rest.size();
    if (const auto other = SectionName(line)) {
      if (found) break;
      if (*other == name) found = {end - line.size(), end, end, end};
    } else if (found) {
      found->end = end;
      if (ParseKeyLine(line)) found->keysEnd = end;
    }
  }
  return found;
}

// Changes keys in place. A new one follows the last one, so that what leads the next section stays with it.
template <class Change>
bool ChangeKeys(std::string &text, const Section &section, Change change) {
  const size_t size = section.keysEnd - section.header;
  std::string keys = text.substr(section.header, size);
  if (!change(keys)) return false;
  text.replace(section.header, size, keys);
  return true;
}

std::string Header(const char *name) { return Format("[%s]\n", name); }

bool IsBadName(const char *name) { return IsEmpty(name) || strchr(name, '\n'); }

}  // namespace

int TLIBCFileGetSection(const char *path, const char *section, PTLIBSZHASH *pairs) {
  if (IsEmpty(path) || IsBadName(section) || !pairs || !*pairs) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  const auto found = FindSection(*text, section);
  if (!found) return 0;
  const auto lines = KeyLines(std::string_view(*text).substr(found->keys, found->keysEnd - found->keys));
  for (const KeyLine &line : lines)
    if (Store(pairs, line) < 0) return -1;
  return static_cast<int>(lines.size());
}

int TLIBCFileAddSection(const char *path, const char *section, PTLIBSZHASH pairs, const char *format) {
  if (IsEmpty(path) || IsBadName(section) || !pairs) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kCreate);
  if (!file) return -1;
  auto found = FindSection(file.text, section);
  if (found && found->keysEnd > found->keys) return 0;
  if (!found) {
    AppendLine(file.text, Header(section));
    found = FindSection(file.text, section);
  }
  const auto set = [&](std::string &keys) { return SetKeys(keys, pairs, format ? format : kIndented); };
  return ChangeKeys(file.text, *found, set) ? file.Save(1) : -1;
}

int TLIBCFileSetSection(const char *path, const char *section, const char *newName, PTLIBSZHASH pairs,
                        const char *format) {
  if (IsEmpty(path) || IsBadName(section) || (newName && IsBadName(newName)) || !pairs)
    return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  if (!file) return -1;
  const auto found = FindSection(file.text, section);
  if (!found) return 0;
  std::string whole = Header(newName ? newName : section);
  if (!SetKeys(whole, pairs, format ? format : kIndented)) return -1;
  file.text.replace(found->header, found->end - found->header, whole);
  return file.Save(1);
}

int TLIBCFileRemoveSection(const char *path, const char *section) {
  if (IsEmpty(path) || IsBadName(section)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  if (!file) return -1;
  int removed = 0;
  while (const auto found = FindSection(file.text, section)) {
    file.text.erase(found->header, found->end - found->header);
    removed = 1;
  }
  return file.Save(removed);
}

int TLIBCFileEnumSection(const char *path, PTLIBSZLIST *names) {
  if (IsEmpty(path) || !names || !*names) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  int count = 0;
  for (std::string_view rest = *text; !rest.empty();) {
    const auto name = SectionName(TakeLine(rest));
    if (!name) continue;
    if (TLIBCSzListPush(names, std::string(*name).c_str()) < 0) return -1;
    count++;
  }
  return count;
}

int TLIBCFileGetSectionValue(const char *path, const char *section, const char *key, char *value, int size) {
  GiveText("", value, size);
  if (IsEmpty(path) || IsBadName(section) || IsEmpty(key) || !value || size < 1) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  const auto found = FindSection(*text, section);
  if (!found) return RECORD(TLIBC_ERR_SECTION_ABSENT);
  const auto stored = FindValue(std::string_view(*text).substr(found->keys, found->keysEnd - found->keys), key);
  if (!stored) return RECORD(TLIBC_ERR_KEY_ABSENT);
  GiveText(*stored, value, size);
  return 0;
}

int TLIBCFileSetSectionValue(const char *path, const char *section, const char *key, const char *value,
                             const char *format) {
  if (IsEmpty(path) || IsBadName(section) || IsEmpty(key) || !value) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  if (!file) return -1;
  const auto found = FindSection(file.text, section);
  if (!found) return RECORD(TLIBC_ERR_SECTION_ABSENT);
  const auto set = [&](std::string &keys) { return SetKey(keys, key, value, format ? format : kIndented); };
  return ChangeKeys(file.text, *found, set) ? file.Save(0) : -1;
}

int TLIBCIFileModifySection(const char *path, const char *section, PTLIBSZHASH pairs, int) {
  if (IsEmpty(path) || IsBadName(section) || !pairs) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  if (!file) return -1;
  const auto found = FindSection(file.text, section);
  if (!found) return 0;
  const auto set = [&](std::string &keys) { return SetKeys(keys, pairs, kIndented); };
  return ChangeKeys(file.text, *found, set) ? file.Save(1) : -1;
}

int TLIBCIFileIsSection(const char *line) { return line && SectionName(line); }

int TLIBCIFileMatchSection(const char *line, const char *section) {
  return line && section && SectionName(line) == section;
}
