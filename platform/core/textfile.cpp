/*
 * Finds, replaces and removes lines that set keys, working on a file's text in memory. The parsers
 * hand out views into that text, so a view is of no use once the text changes or goes away. The
 * editing functions locate a line through FindKey and then splice the text at that place; reading
 * and saving the file are left to the caller. A line format decides how keys end: one with "=" has
 * its lines parsed at that sign, one without it has blanks behind the key.
 */
#include "textfile.h"

#include <unordered_set>

std::optional<std::string> ReadText(const char *path) {
  const Fd fd = Open(path, O_RDONLY);
  if (!fd) return RECORD(TLIBC_ERR_OPEN);
  auto text = ReadAll(fd.Get());
  if (!text) return RECORD(TLIBC_ERR_READ);
  return text;
}

// The result is the length written, not the length needed: "abcdef" into a size of 4 gives "abc"
// and 3. A null buffer or a size below 1 asks for the full length.
int GiveText(std::string_view text, char *buffer, int size) {
  if (!buffer || size < 1) return static_cast<int>(text.size());
  CopyText(buffer, static_cast<size_t>(size), text);
  return static_cast<int>(std::min(text.size(), static_cast<size_t>(size) - 1));
}

std::string_view TakeLine(std::string_view &rest) {
  // Without a line end, find gives the largest number and the minimum picks the last character, so
  // the whole rest is taken. In "ab\ncd" it picks 2, and three characters are taken.
  const std::string_view line = rest.substr(0, std::min(rest.find('\n'), rest.size() - 1) + 1);
  rest.remove_prefix(line.size());
  return line;
}

void AppendLine(std::string &text, std::string_view line) {
  if (!text.empty() && !text.ends_with('\n')) text += '\n';
  text += line;
  if (!line.ends_with('\n')) text += '\n';
}

std::optional<std::string_view> SectionName(std::string_view line) {
  line = Trim(line);
  // "[]" passes with an empty name, which differs from no name at all.
  if (line.size() < 2 || line.front() != '[' || line.back() != ']') return std::nullopt;
  return line.substr(1, line.size() - 2);
}

std::optional<KeyLine> ParseKeyLine(std::string_view line, std::string_view separator) {
  line = Trim(line);
  const size_t at = line.find(separator);
  // A line needs something before its separator, and a header such as "[a=b]" sets no key. The
  // first separator counts: "a=b=c" sets "a" to "b=c".
  if (at == 0 || at == std::string_view::npos || SectionName(line)) return std::nullopt;
  std::string_view value = Trim(line.substr(at + separator.size()));
  // One pair of quotes comes off; the size check keeps a lone quote from serving as both ends.
  if (value.size() >= 2 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
  return KeyLine{Trim(line.substr(0, at)), value};
}

std::vector<KeyLine> KeyLines(std::string_view text, std::string_view separator) {
  std::vector<KeyLine> lines;
  std::unordered_set<std::string_view> seen;
  while (!text.empty()) {
    const auto line = ParseKeyLine(TakeLine(text), separator);
    // The set holds views into the caller's text, as the lines do, so no key is copied. A repeated
    // key is dropped and the first keeps its place.
    if (line && seen.insert(line->key).second) lines.push_back(*line);
  }
  return lines;
}

int Store(PTLIBSZHASH *pairs, const KeyLine &line) {
  return TLIBCSzHashSetValue(pairs, std::string(line.key).c_str(), std::string(line.value).c_str());
}

namespace {

struct FreeList {
  void operator()(PTLIBSZLIST list) const { TLIBCSzListFree(list); }
};
using KeyList = std::unique_ptr<TLIBSZLIST, FreeList>;

KeyList KeysOf(PTLIBSZHASH pairs) {
  PTLIBSZLIST keys = TLIBCSzListAlloc(0);
  // The exchange leaves keys null, so a list that was freed here isn't freed again by its owner.
  if (keys && TLIBCSzHashEnumKey(pairs, &keys) < 0) TLIBCSzListFree(std::exchange(keys, nullptr));
  return KeyList(keys);
}

// In files that separate by blanks a key may hold some itself: only who knows it can tell where it ends.
bool SetsKey(std::string_view line, std::string_view key, bool byBlanks) {
  if (!byBlanks) {
    const auto parsed = ParseKeyLine(line);
    return parsed && parsed->key == key;
  }
  line = Trim(line);
  // What follows the key must be a blank or the line's end: "ab" is set by "ab c" and by "ab", not
  // by "abc".
  return !key.empty() && line.starts_with(key) &&
         (line.size() == key.size() || kBlanks.find(line[key.size()]) != std::string_view::npos);
}

bool SeparatesByBlanks(std::string_view format) { return format.find('=') == std::string_view::npos; }

// The first line that sets the key, or an empty text. Only lines that hold the key anywhere are looked at.
std::string_view FindKey(std::string_view text, std::string_view key, bool byBlanks = false) {
  for (std::string_view rest = text; !rest.empty();) {
    const void *found = memmem(rest.data(), rest.size(), key.data(), key.size());  // faster than std::string_view::find
    if (!found) break;
    const auto at = static_cast<size_t>(static_cast<const char *>(found) - text.data());
    // A hit may lie in the middle of a line or in a value, so the search goes back to the line's
    // start and checks the line as a whole. In "ab=1\nb=2" the key "b" is first hit at 1, the line
    // from 0 is turned down, and the hit at 5 gives "b=2". On the first line rfind finds nothing,
    // and adding 1 wraps to 0.
    const size_t start = text.rfind('\n', at) + 1;
    rest = text.substr(start);
    const std::string_view line = TakeLine(rest);
    if (SetsKey(line, key, byBlanks)) return line;
  }
  return {};
}

}  // namespace

std::optional<std::string_view> FindValue(std::string_view text, std::string_view key) {
  const auto line = ParseKeyLine(FindKey(text, key));
  if (!line) return std::nullopt;
  return line->value;
}

bool SetKey(std::string &text, std::string_view key, std::string_view value, std::string_view format) {
  // With no "%s" at all, keyAt + 1 wraps to 0 and the second search fails as well, so one check
  // covers both.
  const size_t keyAt = format.find("%s"), valueAt = format.find("%s", keyAt + 1);
  if (valueAt == std::string_view::npos) return RECORD(TLIBC_ERR_BAD_PARAMETER), false;
  std::string line(format);
  // The value goes in first, as a key put in before it would shift valueAt. Neither text is
  // searched for "%s" afterwards.
  line.replace(valueAt, 2, value).replace(keyAt, 2, key);
  if (!line.ends_with('\n')) line += '\n';
  const bool byBlanks = SeparatesByBlanks(format);
  // A line break inside the key or value would make two lines, and a key such as " a" would be
  // trimmed when read: both are refused before the text is touched.
  if (line.find('\n') != line.size() - 1 || !SetsKey(line, key, byBlanks))
    return RECORD(TLIBC_ERR_BAD_PARAMETER), false;
  const std::string_view old = FindKey(text, key, byBlanks);
  if (old.empty())
    AppendLine(text, line);
  else
    text.replace(static_cast<size_t>(old.data() - text.data()), old.size(), line);
  return true;
}

bool SetKeys(std::string &text, PTLIBSZHASH pairs, std::string_view format) {
  const KeyList keys = KeysOf(pairs);
  // A failure stops halfway with earlier keys already changed in the text, so the caller should
  // not save it then.
  for (int i = 0; keys && i < keys->count; i++)
    if (!SetKey(text, keys->items[i], TLIBCSzHashGetValue(pairs, keys->items[i]), format)) return false;
  return keys != nullptr;
}

int RemoveKey(std::string &text, std::string_view key, std::string_view format) {
  int removed = 0;
  // Duplicates go too, where SetKey changes the first line alone. The search starts anew each time
  // because erasing invalidates the view.
  for (std::string_view line; !(line = FindKey(text, key, SeparatesByBlanks(format))).empty(); removed++)
    text.erase(static_cast<size_t>(line.data() - text.data()), line.size());
  return removed;
}

bool RemoveKeys(std::string &text, PTLIBSZHASH keys, std::string_view format) {
  const KeyList list = KeysOf(keys);
  for (int i = 0; list && i < list->count; i++) RemoveKey(text, list->items[i], format);
  return list != nullptr;
}
