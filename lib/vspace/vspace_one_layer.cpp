/*
 * Frames the work on a single layer: the constructor finds out whether the action may run, Clear
 * takes down the layers above, and Restore loads them again, stores the record and refreshes the
 * space info. The caller does its own step between Clear and Restore, and tells Restore which
 * device the upper layers now go on.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

OneLayer::OneLayer(SPACE_INFO *space, int action, int type, Place caller)
    : LayerWork(space, caller),
      space_(space),
      type_(type),
      caller_(caller),
      isAllowed_(*this && TEBOVSpaceCanDo(space, action, type, nullptr)) {}

int OneLayer::Clear(Wanted wanted, char (&device)[128]) {
  if (UnloadTopLayer(Uuid(), space_, type_, entry.get, wanted, device, sizeof device) == 0) return 0;
  return FAIL_AT(caller_, kErrQuery, "Failed to unload top layer of space type [%X] of space [%s]", type_,
                 space_->path);
}

void OneLayer::Restore(const char *device, char *path, int size) {
  const KeepRecord keep;
  // A failure is only logged, because the steps below must still record what is left.
  if (ReloadTopLayer(type_, device, Uuid(), space_, entry.get, path, size) < 0)
    LogLine(LOG_ERR, caller_.file, caller_.line, "failed to reload layer for [%X] on device [%s] of space [%s]", type_,
            device, space_->path);
  Store(true, caller_);  // a device may have come back under another name, or not at all
  if (FillVSpace(entry.get, space_) < 0)
    LogLine(LOG_ERR, caller_.file, caller_.line, "Failed to check space info of [%s]", space_->reference);
}
