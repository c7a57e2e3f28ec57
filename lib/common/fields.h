// Splitting long tables.
#pragma once

#include <string_view>
#include <vector>

// As Split, at one character: several times as fast.
inline std::vector<std::string_view> Fields(std::string_view text, char delimiter) {
  std::vector<std::string_view> fields;
  fields.reserve(16);
  while (!text.empty()) {
    const size_t end = std::min(text.find(delimiter), text.size());
    if (end > 0) fields.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return fields;
}
