#include "common/common.h"

#include <sys/wait.h>

namespace {

std::vector<const char *> Vector(const Arguments &command) {
  std::vector<const char *> pointers;
  pointers.reserve(command.size() + 1);
  for (const std::string &argument : command) pointers.push_back(argument.c_str());
  pointers.push_back(nullptr);
  return pointers;
}

}  // namespace

std::string CommandLine(const Arguments &command) {
  std::string line;
  for (const std::string &argument : command) line.append(line.empty() ? "" : " ").append(argument);
  return line;
}

int Run(const Arguments &command) { return TLIBCExecv(command[0].c_str(), Vector(command).data(), 1); }

ToolOutput RunForOutput(const Arguments &command) {
  FILE *pipe = TLIBCPopenv(command[0].c_str(), Vector(command).data(), "r");
  if (!pipe) return {-1, {}};
  auto text = ReadAll(fileno(pipe));
  const int status = TLIBCPclose(pipe);
  return {text && WIFEXITED(status) ? WEXITSTATUS(status) : -1, std::move(text).value_or("")};
}
