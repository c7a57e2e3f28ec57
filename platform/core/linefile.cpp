#include <ctype.h>

#include "textfile.h"

namespace {

std::string_view WithoutEnd(std::string_view line) {
  if (line.ends_with('\n')) line.remove_suffix(1);
  return line;
}

// A line that holds more than one would add lines that nobody asked for.
bool IsLine(const char *line) { return WithoutEnd(line).find('\n') == std::string_view::npos; }

bool IsWordCharacter(char c) { return isalnum(static_cast<unsigned char>(c)) || c == '_' || c == '-' || c & 0x80; }

// Whether the text ends or begins a word there: "ldap" is no word of "openldap", "shadow:" none of "gshadow:".
bool HoldsWord(std::string_view line, std::string_view text) {
  const auto joined = [&](size_t at) {
    return at > 0 && at < line.size() && IsWordCharacter(line[at - 1]) && IsWordCharacter(line[at]);
  };
  for (size_t at = 0; (at = line.find(text, at)) != std::string_view::npos; at++)
    if (!joined(at) && !joined(at + text.size())) return true;
  return false;
}

bool Matches(std::string_view line, std::string_view text, int mode) {
  if (mode == TLIBC_LINE_BEGINS) return line.starts_with(text);
  if (mode == TLIBC_LINE_CONTAINS) return line.find(text) != std::string_view::npos;
  return HoldsWord(line, text);
}

// The first fields of a record's line. A comment is no record, though a table's columns may be recognised in it.
bool HasFields(std::string_view line, PTLIBSZLIST fields, const char *separator) {
  const auto parts = Split(line, strcmp(separator, " ") == 0 ? " \t" : separator);
  if (parts.size() < static_cast<size_t>(fields->count) || line.starts_with('#')) return false;
  for (int i = 0; i < fields->count; i++)
    if (fields->items[i][0] && parts[static_cast<size_t>(i)] != fields->items[i]) return false;
  return true;
}

// Replaces every line that matches, or deletes it without a new line; how many there were. Merged into one, the new line
// stands only where the first of them stood.
template <class Match>
int ChangeLines(std::string &text, const char *line, Match matches, bool merge = false) {
  std::string changed;
  int count = 0;
  for (std::string_view rest = text; !rest.empty();) {
    const std::string_view old = TakeLine(rest);
    if (!matches(WithoutEnd(old))) {
      changed += old;
    } else {
      if (line && !(merge && count)) AppendLine(changed, line);
      count++;
    }
  }
  text = std::move(changed);
  return count;
}

template <class Match>
int ChangeLinesOf(const char *path, const char *line, Match matches) {
  TextFile file(path, TextFile::kFail);
  return file ? file.Save(ChangeLines(file.text, line, matches)) : -1;
}

}  // namespace

int TLIBCILineMatch(const char *line, const char *text, int mode) {
  if (!line || IsEmpty(text)) return RECORD(TLIBC_ERR_BAD_PARAMETER), 0;
  return Matches(WithoutEnd(line), text, mode);
}

int TLIBCFileGetLine(const char *path, const char *text, char *line, int size, int mode) {
  GiveText("", line, size);
  if (IsEmpty(path) || IsEmpty(text)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto content = ReadText(path);
  if (!content) return -1;
  for (std::string_view rest = *content; !rest.empty();) {
    const std::string_view each = WithoutEnd(TakeLine(rest));
    if (!Matches(each, text, mode)) continue;
    GiveText(each, line, size);
    return 1;
  }
  return 0;
}

int TLIBCFileReadLines(const char *path, PTLIBSZLIST *lines) {
  if (IsEmpty(path) || !lines || !*lines) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  const auto text = ReadText(path);
  if (!text) return -1;
  int count = 0;
  std::string line;
  for (std::string_view rest = *text; !rest.empty(); count++) {
    line = WithoutEnd(TakeLine(rest));
    line += '\n';  // also where the file lacks it: callers cut the last character
    if (TLIBCSzListPush(lines, line.c_str()) < 0) return -1;
  }
  return count;
}

int TLIBCFileSetLine(const char *path, const char *text, const char *line, int mode) {
  if (IsEmpty(path) || IsEmpty(text) || (line && !IsLine(line))) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeLinesOf(path, line, [&](std::string_view old) { return Matches(old, text, mode); });
}

int TLIBCFileAddLine(const char *path, const char *line, int) {
  if (IsEmpty(path) || IsEmpty(line) || !IsLine(line)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kCreate);
  if (!file) return -1;
  AppendLine(file.text, line);
  return file.Save(1);
}

int TLIBCFileReplaceLine(const char *path, const char *oldLine, const char *newLine, int) {
  if (IsEmpty(path) || IsEmpty(oldLine) || !newLine || !IsLine(newLine)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeLinesOf(path, newLine, [&](std::string_view old) { return old == WithoutEnd(oldLine); });
}

int TLIBCFileRemoveLine(const char *path, const char *line) {
  if (IsEmpty(path) || IsEmpty(line)) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeLinesOf(path, nullptr, [&](std::string_view old) { return old == WithoutEnd(line); });
}

int TLIBCFileSetLineByKey(const char *path, PTLIBSZLIST fields, const char *separator, const char *line) {
  if (IsEmpty(path) || !fields || fields->count == 0 || IsEmpty(separator) || (line && !IsLine(line)))
    return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeLinesOf(path, line, [&](std::string_view old) { return HasFields(old, fields, separator); });
}

int TLIBCFileAddLineByKey(const char *path, PTLIBSZLIST fields, const char *separator, const char *line) {
  if (IsEmpty(path) || !fields || fields->count == 0 || IsEmpty(separator) || IsEmpty(line) || !IsLine(line))
    return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kCreate);
  if (!file) return -1;
  const auto matches = [&](std::string_view old) { return HasFields(old, fields, separator); };
  if (ChangeLines(file.text, line, matches, true) == 0) AppendLine(file.text, line);
  return file.Save(1);
}

int TLIBCFileReplaceSubStr(const char *path, const char *text, const char *replacement) {
  if (IsEmpty(path) || IsEmpty(text) || !replacement) return RECORD(TLIBC_ERR_BAD_PARAMETER);
  TextFile file(path, TextFile::kFail);
  return file ? file.Save(ReplaceEach(file.text, text, replacement)) : -1;
}
