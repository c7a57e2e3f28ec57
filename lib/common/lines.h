// Files of one record a line.
#pragma once

#include <string.h>

#include <algorithm>
#include <string>
#include <string_view>

// The text with the first line that matches replaced and the others that match left out. The new line comes last when none
// does; without one they all go.
template <class Match>
std::string WithLine(std::string_view text, Match matches, const char *line) {
  std::string changed;
  while (!text.empty()) {
    const std::string_view old = text.substr(0, text.find('\n'));
    text.remove_prefix(std::min(old.size() + 1, text.size()));
    if (!matches(old))
      changed.append(old) += '\n';
    else if (line)
      changed.append(std::exchange(line, nullptr)) += '\n';
  }
  return line ? changed + line + '\n' : changed;
}

// For WithLine where other lines that match are entries of their own, and stay.
template <class Match>
auto OnlyFirst(Match matches) {
  return [matches, isFound = false](std::string_view line) mutable { return !isFound && (isFound = matches(line)); };
}

// Calls visit(line) for each, with its end.
template <class Visit>
void ForEachLine(std::string_view text, const Visit &visit) {
  while (!text.empty()) {
    const std::string_view line = text.substr(0, std::min(text.find('\n'), text.size() - 1) + 1);
    text.remove_prefix(line.size());
    visit(line);
  }
}

// Where the first line starts that before(line) doesn't hold for, in a text whose lines are in that order.
template <class Before>
size_t FindLine(std::string_view text, const Before &before) {
  size_t start = 0, end = text.size();
  while (start < end) {
    const size_t middle = (start + end) / 2;
    const size_t line = middle > start ? std::max(text.rfind('\n', middle - 1) + 1, start) : start;
    const size_t lineEnd = std::min(text.find('\n', line), text.size());
    if (before(text.substr(line, lineEnd - line)))
      start = std::min(lineEnd + 1, text.size());
    else
      end = line;
  }
  return start;
}

// Whether a field of a record ends within it. One filled to the brim would go on with the memory behind it.
template <size_t size>
bool IsText(const char (&field)[size]) {
  return memchr(field, '\0', size);
}
