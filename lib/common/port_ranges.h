// Ports as texts have them: "80,8000:8010".
#pragma once

#include <algorithm>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/system.h"

struct PortRange {
  uint32_t first, last;
  bool Has(uint32_t port) const { return first <= port && port <= last; }
};
using PortRanges = std::vector<PortRange>;

inline std::optional<uint32_t> ParsePort(std::string_view text) {
  const bool isDigits = !text.empty() && text.find_first_not_of("0123456789") == std::string_view::npos;
  const auto port = isDigits ? ParseNumber<uint32_t>(text) : std::nullopt;
  return port && *port < 65536 ? port : std::nullopt;
}

// Ports and ranges of them, whose ends may come in either order; nothing when one of them is none.
inline std::optional<PortRanges> ParsePortRanges(std::string_view text, char between = ':') {
  PortRanges ranges;
  for (bool more = true; more;) {
    const size_t end = text.find(',');
    const std::string_view item = Trim(text.substr(0, end));
    const size_t middle = item.find(between);
    const auto first = ParsePort(item.substr(0, middle));
    const auto last = middle == std::string_view::npos ? first : ParsePort(item.substr(middle + 1));
    if (!first || !last) return std::nullopt;
    ranges.push_back({std::min(*first, *last), std::max(*first, *last)});
    more = end != std::string_view::npos;
    if (more) text.remove_prefix(end + 1);
  }
  return ranges;
}

// Sorted, with what overlaps or touches joined.
inline PortRanges JoinPorts(PortRanges ranges) {
  std::sort(ranges.begin(), ranges.end(), [](const PortRange &a, const PortRange &b) { return a.first < b.first; });
  PortRanges joined;
  for (const PortRange &range : ranges)
    if (joined.empty() || range.first > joined.back().last + uint64_t{1})
      joined.push_back(range);
    else
      joined.back().last = std::max(joined.back().last, range.last);
  return joined;
}

// What two lists have in common, in the order of the first.
inline PortRanges CommonPorts(const PortRanges &a, const PortRanges &b) {
  PortRanges common;
  for (const PortRange &one : a)
    for (const PortRange &other : b)
      if (one.first <= other.last && other.first <= one.last)
        common.push_back({std::max(one.first, other.first), std::min(one.last, other.last)});
  return common;
}
