/*
 * Runs outside tools as root: mdadm, whose failure is reported with its command line, and udevadm,
 * whose result is ignored because waiting for it is only a precaution.
 */
#include "common/common.h"

#include "raid/raid_internal.h"

void WaitForDeviceManager() {
  constexpr char kTool[] = "/bin/udevadm";
  const KeepRecord keep;
  const AsRoot root;
  // The wait ends after 30 seconds even if events are still queued.
  if (access(kTool, X_OK) == 0) Run({kTool, "settle", "-t", "30"});
}

int RunMdadm(std::initializer_list<std::string> arguments, Place caller) {
  Arguments command = {"/sbin/mdadm"};
  command.insert(command.end(), arguments);
  return RunMdadm(command, caller);
}

int RunMdadm(const Arguments &command, Place caller) {
  const AsRoot root;
  return Run(command, caller) == 0 ? 0
                                   : FAIL_AT(caller, kErrCommand, "Failed to do '%s'", CommandLine(command).c_str());
}
