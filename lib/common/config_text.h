// Configurations that shells read: lines of KEY=value. Other lines stay as they are.
#pragma once

#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/system.h"

// With some keys set to new values, in one place, and others gone.
using ConfigKeys = std::vector<std::pair<std::string_view, std::string>>;
inline std::string WithKeys(std::string_view text, const ConfigKeys &set, const std::vector<std::string_view> &gone) {
  std::string result;
  for (const std::string_view line : Split(text, "\n")) {
    const std::string_view key = Trim(line.substr(0, line.find('=')));
    const auto isKey = [key](const auto &each) { return each.first == key; };
    if (std::find(gone.begin(), gone.end(), key) == gone.end() && std::none_of(set.begin(), set.end(), isKey))
      result.append(line).append("\n");
  }
  for (const auto &[key, value] : set) result.append(key).append("=").append(value).append("\n");
  return result;
}

// The text that another one has replaced, with what was changed in that one since.
inline std::string WithLaterChanges(std::string_view old, std::string_view replacement, std::string_view now) {
  if (old.empty() || now.empty()) return std::string(old);
  const auto lines = Split(now, "\n"), before = Split(replacement, "\n");
  const auto keyOf = [](std::string_view line) { return Trim(line.substr(0, line.find('='))); };
  ConfigKeys set;
  std::vector<std::string_view> gone;
  for (const std::string_view line : before)
    if (std::none_of(lines.begin(), lines.end(), [&](auto each) { return keyOf(each) == keyOf(line); }))
      gone.push_back(keyOf(line));
  for (const std::string_view line : lines)
    if (std::find(before.begin(), before.end(), line) == before.end() && line.find('=') != std::string_view::npos)
      set.emplace_back(keyOf(line), line.substr(line.find('=') + 1));
  return set.empty() && gone.empty() ? std::string(old) : WithKeys(old, set, gone);
}

// A key's value without its quotes; empty when it is absent.
inline std::string KeyOf(std::string_view text, std::string_view key) {
  for (const std::string_view line : Split(text, "\n")) {
    if (line.find('=') == std::string_view::npos || Trim(line.substr(0, line.find('='))) != key) continue;
    std::string_view value = Trim(line.substr(line.find('=') + 1));
    if (value.size() > 1 && value.starts_with('"') && value.ends_with('"')) value = value.substr(1, value.size() - 2);
    return std::string(value);
  }
  return {};
}
