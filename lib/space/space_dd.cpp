#include "common/common.h"

#include "space/space_internal.h"

int TEBOSpaceDD(const char *device, int read) {
  const AsRoot root;
  if (!device) return FAIL(kErrBadParameter, "Bad parameters");
  if (TLIBCSupportRAID()) {  // the system's own arrays come first
    for (const char *array : {"/dev/md0", "/dev/md1"}) {
      if (RAIDRebuildingWait(array, RAID_NORMAL | RAID_DEGRADED) == 0) continue;
      LOG(LOG_DEBUG, "Can not render volume status since System RAID can NOT be open.");
      return -1;
    }
  }
  const Arguments command = {"/bin/tebodd", read ? "-r" : "-w", device};
  LOG(LOG_ERR, "[INFO] %s", CommandLine(command).c_str());
  const int status = Run(command);
  return status == 0 ? 0 : FAIL(kErrCommand, "failed to [%s], ret = %d", CommandLine(command).c_str(), status);
}
