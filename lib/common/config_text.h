// Configurations that shells read: lines of KEY=value. Other lines stay as they are.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/system.h"

// What a line sets, and to what; a comment is a key of its own.
inline std::string_view KeyIn(std::string_view line) { return Trim(line.substr(0, line.find('='))); }
inline std::string_view ValueIn(std::string_view line) {
  const std::string_view value = line.find('=') < line.size() ? Trim(line.substr(line.find('=') + 1)) : "";
  return value.size() > 1 && value.starts_with('"') && value.ends_with('"') ? value.substr(1, value.size() - 2) : value;
}

// With some keys set to new values, in one place, and others gone.
using ConfigKeys = std::vector<std::pair<std::string_view, std::string>>;
inline std::string WithKeys(std::string_view text, const ConfigKeys &set, const std::vector<std::string_view> &gone) {
  std::string result;
  for (const std::string_view line : Split(text, "\n")) {
    const auto isKey = [key = KeyIn(line)](const auto &each) { return each.first == key; };
    if (std::find(gone.begin(), gone.end(), KeyIn(line)) == gone.end() && std::none_of(set.begin(), set.end(), isKey))
      result.append(line).append("\n");
  }
  for (const auto &[key, value] : set) result.append(key).append("=").append(value).append("\n");
  return result;
}

// The text that another one has replaced, but with what was changed in that one since. A file that was deleted since comes
// back as it was.
inline std::string WithLaterChanges(std::string_view old, std::string_view replacement, std::string_view now) {
  if (now.empty() || now == replacement) return std::string(old);
  const auto valuesOf = [](std::string_view text, std::string_view key) {
    std::vector<std::string_view> values;
    for (const std::string_view line : Split(text, "\n"))
      if (KeyIn(line) == key) values.push_back(ValueIn(line));
    return values;
  };
  std::string text;
  for (const bool later : {false, true})
    for (const std::string_view line : Split(later ? now : old, "\n"))
      if (later == (valuesOf(now, KeyIn(line)) != valuesOf(replacement, KeyIn(line)))) text.append(line).append("\n");
  return text;
}

// A key's value without its quotes; empty when it is absent.
inline std::string KeyOf(std::string_view text, std::string_view key) {
  for (const std::string_view line : Split(text, "\n"))
    if (line.find('=') != std::string_view::npos && KeyIn(line) == key) return std::string(ValueIn(line));
  return {};
}
