#include "common/common.h"

#include "partition/partition_internal.h"

int RunPartitionTool(const Arguments &arguments) {
  Arguments command = {kPartitionTool};
  command.insert(command.end(), arguments.begin(), arguments.end());
  const int status = Run(command);
  if (status != 0) FAIL(kErrCommand, "Failed to [%s], err=%d", CommandLine(command).c_str(), status);
  return status;
}
