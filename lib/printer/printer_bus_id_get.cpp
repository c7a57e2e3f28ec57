#include "common/common.h"

#include <tebosdk/printer.h>

int TEBOPrinterBusIDGet(const char *device, char *busId, int size) {
  const AsRoot root;
  if (!device || !busId || size < 1) return RECORD(kErrBadParameter);
  const Arguments command = {"/usr/tebo/sbin/bind_driver", "--getid", device};
  const ToolOutput output = RunForOutput(command);
  if (output.status < 0) return FAILED("Failed to popen cmd = '%s', errno=%m", CommandLine(command).c_str());
  if (output.text.empty()) return -1;
  CopyText(busId, static_cast<size_t>(size), output.text.substr(0, output.text.find('\n') + 1));
  return 0;
}
