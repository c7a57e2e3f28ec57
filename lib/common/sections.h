// Files of sections, read at once. The core library reads and changes them section by section.
#pragma once

#include <string>
#include <string_view>
#include <vector>

#include "base/system.h"

// A section with its keys, which point into the text. Of two keys with one name the first counts.
struct Section {
  std::string_view name;
  std::vector<std::pair<std::string_view, std::string_view>> keys;
  std::string_view text;  // all of it, to the next one
  const std::string_view *Find(std::string_view key) const {
    for (const auto &[name_, value] : keys)
      if (name_ == key) return &value;
    return nullptr;
  }
};

inline std::vector<Section> SectionsOf(std::string_view text) {
  std::vector<Section> sections;
  while (!text.empty()) {
    const size_t end = std::min(text.find('\n'), text.size());
    const std::string_view line = Trim(text.substr(0, end));
    const bool isHead = line.size() >= 2 && line.front() == '[' && line.back() == ']';
    if (isHead) sections.push_back({line.substr(1, line.size() - 2), {}, text.substr(0, 0)});
    text.remove_prefix(std::min(end + 1, text.size()));
    if (!sections.empty()) {
      const char *start = sections.back().text.data();
      sections.back().text = {start, static_cast<size_t>(text.data() - start)};
    }
    if (isHead) continue;
    const size_t equals = line.find('=');
    if (sections.empty() || equals == 0 || equals == std::string_view::npos) continue;
    std::string_view value = Trim(line.substr(equals + 1));
    if (value.size() >= 2 && value.front() == '"' && value.back() == '"') value = value.substr(1, value.size() - 2);
    sections.back().keys.emplace_back(Trim(line.substr(0, equals)), value);
  }
  return sections;
}
