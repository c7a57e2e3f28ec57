/*
 * Hands a step, the devices concerned and the space to the request's progress callback, if there
 * is one; a single device is wrapped in a temporary list, which stays empty for a null device.
 */
#include "common/common.h"

#include <tebosdk/steps/spacechange.h>

#include "spacechange/spacechange_internal.h"

void NotifyAddDiskProgress(const SPACE_ADD_DISK_INPUT *request, int step, const char *device) {
  if (!request || !request->progress) return;
  StringList devices;
  if (!devices || (device && !devices.Push(device))) return LOG(LOG_ERR, "failed to alloc disks");
  NotifyAddDiskProgressMultiDev(request, step, devices.get);
}

void NotifyAddDiskProgressMultiDev(const SPACE_ADD_DISK_INPUT *request, int step, PTLIBSZLIST devices) {
  if (!request || !request->progress) return;
  SPACE_PROGRESS progress = {step, devices, request->space};
  request->progress(&progress);
}
