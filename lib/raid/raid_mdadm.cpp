#include "common/common.h"

#include "raid/raid_internal.h"

int RunMdadm(std::initializer_list<std::string> arguments) {
  Arguments command = {"/sbin/mdadm"};
  command.insert(command.end(), arguments);
  return RunMdadm(command);
}

int RunMdadm(const Arguments &command) {
  return Run(command) == 0 ? 0 : FAIL(kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
}
