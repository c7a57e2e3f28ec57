/*
 * Builds the needed layers of a space from the bottom up, each on the topmost device so far, and
 * hands out the last one. A layer that fails is logged and left out, and the next goes on the same
 * device.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceCreateAll(SPACE_INFO *space, char *path, int size) {
  const AsRoot root;
  LayerWork work(space);
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_CREATE_ALL, VSPACE_ALL, nullptr)) return -1;
  if (LayerConfInit(space, &work.entry.get) < 0) return FAILED_BY("Failed to init space layer [%s]", space->path);
  std::string top = space->path;
  for (const VSPACE_IMP &layer : Layers()) {
    if (!IsSupported(layer)) continue;
    const LayerConfig config(layer, space);
    if (!IsNeeded(layer, *space, config.get, VSPACE_ACT_CREATE)) continue;
    char made[128];
    const int result = MakeDevice(layer.create, top.c_str(), space, config.get, made);
    if (result < 0) {
      LOG(LOG_DEBUG, "Failed to create layer [%s] on device [%s] of space [%s], ret=%d", layer.name, top.c_str(),
          space->path, result);
    } else if (work.entry.Set(layer.name, made)) {
      top = made;
    }
  }
  // With no layer made, top is still the space's own path and nothing is stored.
  if (top != space->path && work.Store() < 0) {
    for (const VSPACE_IMP &layer : FromTheTop()) {
      VSPACE_UNLOAD_CTX context = {work.Device(layer), space};
      // Stops at the first layer that won't unload, as those below it are still in use.
      if (context.layer && (!layer.unload || layer.unload(&context) < 0)) break;
    }
    return RECORD(kErrQuery);
  }
  if (FillVSpace(work.entry.get, space) < 0) FAILED("Failed to check space info of [%s]", space->reference);
  return HandOut(top.c_str(), path, size);
}
