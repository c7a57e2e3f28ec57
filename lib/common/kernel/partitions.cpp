#include "common/common.h"

#include "common/kernel/partitions.h"

std::optional<std::vector<KernelPartition>> ReadPartitions(Place caller) {
  const auto text = ReadFile("/proc/partitions");
  if (!text) return FAIL_AT(caller, kErrOpen, "Failed to open /proc/partitions, errno=%m");
  std::vector<KernelPartition> partitions;
  for (const std::string_view line : Split(*text, "\n")) {
    const auto fields = Split(line);
    if (fields.size() != 4) continue;
    const auto major = ParseNumber<unsigned int>(fields[0]), minor = ParseNumber<unsigned int>(fields[1]);
    const auto kibibytes = ParseNumber<uint64_t>(fields[2]);
    if (major && minor && kibibytes)  // not the heading
      partitions.push_back({*major, *minor, *kibibytes, std::string(fields[3])});
  }
  return partitions;
}
