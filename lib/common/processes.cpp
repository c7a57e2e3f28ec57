#include "common/common.h"

#include "common/processes.h"

std::vector<ProcessFacts> ListProcesses() {
  std::vector<ProcessFacts> processes;
  for (const std::string &path : Glob("/proc/[0-9]*/stat").value_or(std::vector<std::string>())) {
    const std::string line = ReadFirstLine(path).value_or("");  // "12 (a name) S parent group session ..."
    const auto fields = Split(std::string_view(line).substr(std::min(line.rfind(')') + 1, line.size())));
    if (fields.size() < 13) continue;
    const auto number = [](std::string_view text) { return ParseNumber<long long>(text).value_or(0); };
    processes.push_back({.id = atoi(line.c_str()),
                         .parent = static_cast<pid_t>(number(fields[1])),
                         .session = static_cast<pid_t>(number(fields[3])),
                         .state = fields[0][0],
                         .runTime = number(fields[11]) + number(fields[12])});
  }
  return processes;
}
