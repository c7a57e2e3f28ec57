#include "common/common.h"

#include "common/samba/samba_section.h"

namespace {

bool IsComment(std::string_view line) { return line.starts_with('#') || line.starts_with(';'); }

// Whether the line that ends before a place goes on there. Comments don't, nor does a backslash alone.
bool GoesOn(std::string_view text, size_t place) {
  const std::string_view before = text.substr(0, std::max<size_t>(place, 1) - 1);
  const size_t last = before.find_last_not_of(" \t\r\v\f");
  if (last == std::string_view::npos || before[last] != '\\') return false;
  const size_t start = before.rfind('\n', last) + 1;
  const std::string_view line = Trim(before.substr(start));
  return !(IsComment(line) || line == "\\") || GoesOn(text, start);
}

size_t LineEnd(std::string_view text, size_t start) {
  do start = std::min(text.find('\n', start), text.size() - 1) + 1;
  while (start < text.size() && GoesOn(text, start));
  return start;
}

// What Samba makes of a line: one blank of several, and of where it goes on.
std::string Joined(std::string_view line) {
  if (line.find_first_of("\\ \t\r\n\v\f") == std::string_view::npos) return std::string(line);
  std::string text;
  for (size_t at = 0; at < line.size(); at++) {
    const size_t next = line[at] == '\\' ? line.find_first_not_of(" \t\r", at + 1) : std::string_view::npos;
    if (next != std::string_view::npos && line[next] == '\n')
      at = next;
    else if (kBlanks.find(line[at]) == std::string_view::npos)
      text += line[at];
    else if (!text.ends_with(' '))
      text += ' ';
  }
  return text;
}

// Quotes around a value aren't part of it, but those of a list's names are.
std::string Unquoted(std::string_view value) {
  const bool isQuoted = value.size() >= 2 && value.front() == '"' && value.find('"', 1) == value.size() - 1;
  return std::string(isQuoted ? value.substr(1, value.size() - 2) : value);
}

std::vector<SambaLine> KeyLines(std::string_view text, size_t start, size_t end) {
  std::vector<SambaLine> lines;
  for (size_t next; start < end; start = next) {
    next = LineEnd(text, start);
    const std::string line = Joined(text.substr(start, next - start));
    const std::string_view key = Trim(std::string_view(line).substr(0, line.find('=')));
    if (line.find('=') != std::string::npos && !key.empty())
      lines.push_back(
          {start, next, std::string(key), Unquoted(Trim(std::string_view(line).substr(line.find('=') + 1)))});
  }
  return lines;
}

}  // namespace

bool IsOneForSamba(std::string_view name, std::string_view other) {
  for (;; name.remove_prefix(1), other.remove_prefix(1)) {
    for (std::string_view *each : {&name, &other})
      each->remove_prefix(std::min(each->find_first_not_of(' '), each->size()));
    if (name.empty() || other.empty()) return name.empty() && other.empty();
    if (tolower(static_cast<unsigned char>(name[0])) != tolower(static_cast<unsigned char>(other[0]))) return false;
  }
}

bool IsGlobalSection(std::string_view name) { return IsOneForSamba(name, "global") || IsOneForSamba(name, "globals"); }

std::vector<SambaPlace> SambaPlaces(std::string_view text) {
  std::vector<SambaPlace> places = {{"global", 0, 0, text.size()}};
  for (size_t open = text.find('['); open != std::string_view::npos; open = text.find('[', open + 1)) {
    const size_t start = text.rfind('\n', open) + 1;
    if (text.find_first_not_of(kBlanks, start) != open || GoesOn(text, start)) continue;
    const size_t keys = LineEnd(text, start);
    const std::string name = Joined(text.substr(open + 1, std::min(text.find(']', open), keys) - open - 1));
    places.back().end = start;
    places.push_back({std::string(Trim(name)), start, keys, text.size()});
  }
  const auto first = KeyLines(text, 0, places[0].end);
  if (std::all_of(first.begin(), first.end(), [](const SambaLine &line) { return IsComment(line.key); }))
    places.erase(places.begin());
  return places;
}

size_t EndSambaLine(std::string &text, size_t place) {
  if (place > 0 && text[place - 1] != '\n') text.insert(place++, 1, '\n');
  if (GoesOn(text, place)) text.insert(place++, 1, '\n');
  return place;
}

bool SambaPlace::Is(std::string_view section) const {
  return IsGlobalSection(name) ? IsGlobalSection(section) : strcasecmp(std::string(section).c_str(), name.c_str()) == 0;
}

std::vector<SambaLine> SambaSection::AllLines() const {
  std::vector<SambaLine> lines;
  for (const SambaPlace &place : SambaPlaces(text))
    if (place.Is(name_))
      for (SambaLine &line : KeyLines(text, place.keys, place.end)) lines.push_back(std::move(line));
  return lines;
}

std::vector<SambaLine> SambaSection::Lines() const {
  std::vector<SambaLine> lines;
  for (SambaLine &line : AllLines()) {
    std::erase_if(lines, [&](const SambaLine &before) { return IsOneForSamba(before.key, line.key); });
    lines.push_back(std::move(line));
  }
  return lines;
}

std::optional<std::string> SambaSection::operator[](std::string_view key) const {
  std::optional<std::string> value;
  for (SambaLine &line : AllLines())
    if (IsOneForSamba(line.key, key)) value = std::move(line.value);
  return value;
}

template <class Match>
std::optional<size_t> SambaSection::RemoveLines(Match matches) {
  std::optional<size_t> place;
  size_t gone = 0;
  for (const SambaLine &line : AllLines())
    if (matches(line)) {
      place = line.start - gone;
      text.erase(*place, line.end - line.start);
      gone += line.end - line.start;
    }
  return place;
}

bool SambaSection::IsBehindInclude(size_t place) const {
  for (const SambaPlace &each : SambaPlaces(text)) {
    if (place < each.keys || place > each.end) continue;
    const auto before = KeyLines(text, each.keys, place);
    if (std::any_of(before.begin(), before.end(), [](const auto &line) { return IsOneForSamba(line.key, "include"); }))
      return true;
  }
  return false;
}

bool SambaSection::Set(std::string_view key, std::string_view value, std::string_view equals) {
  std::string line = "\t";
  line.append(key).append(equals).append(value) += '\n';
  const auto read = KeyLines(line, 0, line.size());
  if (read.size() != 1 || read[0].end != line.size() || !IsOneForSamba(read[0].key, key) || key.starts_with('[') ||
      GoesOn(line, line.size()))
    return RECORD(kErrBadParameter), false;
  std::optional<size_t> place = RemoveLines([&](const SambaLine &old) { return IsOneForSamba(old.key, key); });
  if (!place || IsBehindInclude(*place)) {
    for (const SambaPlace &each : SambaPlaces(text))
      if (each.Is(name_)) place = each.keys;
    if (!place) return RECORD(kErrSectionAbsent), false;
    for (const SambaLine &other : AllLines()) place = std::max(*place, other.end);
    if (IsBehindInclude(*place)) line.insert(0, Format("[%s]\n", std::string(name_).c_str()));
  }
  text.insert(EndSambaLine(text, *place), line);
  return true;
}

void SambaSection::Remove(std::string_view key) {
  RemoveLines([&](const SambaLine &line) { return IsOneForSamba(line.key, key); });
}
