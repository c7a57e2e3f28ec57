#include "common/common.h"

#include <tebosdk/ha.h>
#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

namespace {

// Takes all layers down and brings them back, so that each sees the new size. What doesn't come back stays written: its
// device is missing then, and nobody takes the one below it for the space.
int ResizeOffline(LayerWork &work, SPACE_INFO *space, char (&top)[128]) {
  int mask = 0, result = DoUnloadLayerAll(space, &work.entry.get, top, sizeof top, &mask);
  for (const VSPACE_IMP &layer : Layers()) {
    if (!(layer.type & mask)) continue;
    const LayerConfig config(layer, space);
    const std::string below = top;
    if (LoadLayer(layer.type, space, below.c_str(), config.get, &work.entry.get, top, sizeof top) < 0)
      return FAILED("Failed to load layer [%s] on [%s]", layer.name, below.c_str());
  }
  return work.Store() < 0 ? -1 : result;
}

}  // namespace

int TEBOVSpaceResizeAll(const VSPACE_RESIZE_REQ *request, char *path, int size) {
  if (!request || !request->space) return RECORD(kErrBadParameter);
  SPACE_INFO *space = request->space;
  if (space->referenceType == SPACE_REF_SSD_CACHE) return 0;
  LayerWork work(space);
  int isOffline = 0, mask = 0, result = -1;
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_RESIZE_ALL, VSPACE_ALL, &isOffline)) return -1;
  const auto tell = [&](int step) {
    SPACE_PROGRESS progress = {step, nullptr, space};
    if (isOffline && request->progress) request->progress(&progress);
  };
  tell(8), tell(10);
  char top[128];
  if (TEBOVSpaceLayerNumGet(space, &mask) < 0)
    RECORD(kErrQuery);
  else
    result =
        isOffline ? ResizeOffline(work, space, top) : DoOnlineResizeAll(space, mask, work.entry.get, top, sizeof top);
  tell(11), tell(9);
  if (result < 0) return -1;
  if (FillVSpace(work.entry.get, space) < 0) FAILED("Failed to check space info of [%s]", space->reference);
  if (TEBOHAIsRunning() && TEBOHAIsActive()) LOG(LOG_ERR, "vspace resise all finished, start to manage DRBD");
  return HandOut(top, path, size);
}
