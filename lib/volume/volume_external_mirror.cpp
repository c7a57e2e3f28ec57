#include "common/common.h"

#include "volume/volume_external.h"

std::optional<std::vector<std::string>> FindArrayMarks(const std::string &device, Place caller) {
  constexpr uint64_t kMebibyte = 1 << 20;
  const ToolOutput found = RunForOutput({"/sbin/wipefs", "-i", "-O", "OFFSET,USAGE", device}, caller);
  if (found.status != 0) return std::nullopt;
  std::vector<std::string> marks;
  for (const std::string_view line : found.Lines()) {  // "0xc7fe000 raid"
    const auto words = Split(line);
    const bool isArray = words.size() == 2 && words[1] == "raid";
    if (isArray && ParseNumber<uint64_t>(words[0], 16).value_or(0) >= kMebibyte) marks.emplace_back(words[0]);
  }
  return marks;
}
