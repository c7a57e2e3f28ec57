#include "common/common.h"

#include <tebosdk/system.h>

int TEBOSystemCheckPoweroffFeasibility() {
  const AsRoot root;
  if (TLIBCFileExist("/var/run/meshautoupdate.pid") || TLIBSysIsUpgrade()) return RECORD(kErrUpdate);
  return TLIBSysCheckSpaceBusy() ? -1 : 0;
}
