#include "common/common.h"

#include "partition/partition_internal.h"

int RunPartitionTool(const Arguments &arguments, Place caller) {
  const AsRoot root;
  Arguments command = {kPartitionTool};
  command.insert(command.end(), arguments.begin(), arguments.end());
  const int status = Run(command, caller);
  if (status != 0) FAIL_AT(caller, kErrCommand, "Failed to [%s], err=%d", CommandLine(command).c_str(), status);
  return status;
}
