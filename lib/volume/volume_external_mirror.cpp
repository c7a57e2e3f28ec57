#include "common/common.h"

#include "volume/volume_external.h"

std::optional<std::vector<std::string>> FindArrayMarks(const std::string &device, Place caller) {
  const ToolOutput found = RunForOutput({"/sbin/wipefs", "-i", "-O", "OFFSET,USAGE", device}, caller);
  if (found.status != 0) return std::nullopt;
  const auto offset = [](std::string_view text) { return ParseNumber<uint64_t>(text, 16).value_or(0); };
  uint64_t end = 1 << 20;  // of the data
  std::vector<std::string> marks;
  for (const std::string_view line : found.Lines()) {  // "0xc7fe000 raid"
    const auto words = Split(line);
    if (words.size() != 2) continue;
    if (words[1] == "raid") marks.emplace_back(words[0]);
    // The copy of a table behind the marks: the disk was partitioned anew, without the array.
    if (words[1] == "partition-table") end = std::max(end, offset(words[0]));
  }
  std::erase_if(marks, [&](const std::string &mark) { return offset(mark) < end; });
  return marks;
}
