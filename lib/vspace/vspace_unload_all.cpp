#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

// The copy of the file keeps the layers of a space that is only taken down.
int TEBOVSpaceUnloadAll(SPACE_INFO *space, char *path, int size) {
  LayerWork work(space);
  if (!work || work.RefuseUsedBeside() < 0) return -1;
  for (const VSPACE_IMP &layer : FromTheTop()) {
    const char *device = work.Device(layer);
    if (!device || UnLoadLayerByImp(&layer, device, space, work.entry.get) == 0) continue;
    const KeepRecord keep;
    work.Store(false);  // what is left is in use
    FillVSpace(work.entry.get, space);
    return FAILED("Failed to unload vspace by implement");
  }
  if (work.Forget(false) < 0) return -1;
  *space->topPath = *space->originPath = '\0';
  return HandOut(space->path, path, size);
}
