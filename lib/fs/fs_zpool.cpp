#include "common/common.h"

#include "fs/fs_internal.h"

std::optional<std::vector<ZfsPool>> ReadZfsPools(const std::string &name, Place caller) {
  Arguments command = {"/sbin/zpool", "status", "-s"};
  if (!name.empty()) command.push_back(name);
  const ToolOutput output = RunForOutput(command);
  if (output.status < 0)
    return FAIL_AT(caller, kErrCommand, "Failed to do '%s', errno=%m", CommandLine(command).c_str());
  std::vector<ZfsPool> pools;
  for (const std::string_view line : output.Lines()) {
    const auto fields = Split(line);
    if (fields.size() >= 2) pools.push_back({std::string(fields[0]), std::string(fields[1])});
  }
  return pools;
}
