#include "common/common.h"

#include "net/net_internal.h"

NET_STAT_INFO *TLIBNetStatInit(unsigned int count) {
  if (INVALID(count == 0)) return nullptr;
  auto *stats = static_cast<NET_STAT_INFO *>(calloc(count, sizeof(NET_STAT_INFO)));
  if (!stats) return RECORD(kErrNoMemory);
  for (unsigned int i = 0; i < count; i++) stats[i].valid = 1;
  return stats;
}

void TLIBNetStatFree(NET_STAT_INFO *stats) { free(stats); }

int TLIBNetStatGetAll(NET_STAT_INFO *stats, int count) {
  const AsRoot root;
  if (INVALID(!stats || count <= 0)) return -1;
  const auto table = ReadFile("/proc/net/dev");
  if (!table) return RECORD(kErrOpen);
  int found = 0;
  for (const std::string_view line : Split(std::string_view(*table), "\n")) {
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos || found == count) continue;  // the head has none
    const std::string_view name = Trim(line.substr(0, colon));
    const std::vector<std::string_view> counters = Split(line.substr(colon + 1));
    if (name.find("mon.") != std::string_view::npos || counters.size() < 10) continue;  // those watch wireless ones
    const auto counter = [&](size_t i) { return ParseNumber<int64_t>(counters[i]).value_or(0); };
    NET_STAT_INFO &stat = stats[found++];
    stat = {1, {}, counter(0), counter(8), counter(1), counter(9)};
    CopyText(stat.name, sizeof stat.name, name);
  }
  std::sort(stats, stats + found, [](const auto &a, const auto &b) { return strcmp(a.name, b.name) < 0; });
  return found;
}

std::vector<NET_STAT_INFO> AllStats() {
  constexpr int kMost = 4096;
  std::vector<NET_STAT_INFO> stats(kMost);
  stats.resize(static_cast<size_t>(std::max(TLIBNetStatGetAll(stats.data(), kMost), 0)));
  return stats;
}

int TLIBNetStatGetSingle(const char *interface, NET_STAT_INFO *stat) {
  if (INVALID(!interface || !stat)) return -1;
  for (const NET_STAT_INFO &each : AllStats())
    if (strcmp(each.name, interface) == 0) return *stat = each, 0;
  return -1;
}
