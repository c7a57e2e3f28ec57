/*
 * Takes one layer out of a space and puts the layers above it on what was below. If the layer has
 * no device, nothing is unloaded and the present top path is handed out.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceUnload(SPACE_INFO *space, int type, char *path, int size) {
  OneLayer work(space, VSPACE_ACT_UNLOAD, type);
  if (!work.IsAllowed()) return -1;
  char layer[128], below[128];
  // A layer that isn't there has no device: its function would take down what it is given.
  if (GetLayerPath(work.entry.get, type, layer, sizeof layer) < 0)
    return GetLayerTopPath(work.entry.get, below, sizeof below) < 0 ? -1
                                                                    : HandOut(*below ? below : space->path, path, size);
  if (work.Clear(OneLayer::kOwn, layer) < 0) return -1;
  // If unloading fails, the upper layers go back on the layer itself.
  const char *device = layer;
  int result = UnLoadLayer(type, layer, space, &work.entry.get, below, sizeof below);
  if (result < 0) {
    LOG(LOG_ERR, "Failed to unload layer [%X] of flashcache on [%s] of space [%s]", type, layer, space->path);
  } else {
    device = below;
    // Even if this fails, Restore must follow because the upper layers are down; the caller still
    // gets this result.
    result = work.Save();
  }
  work.Restore(device, path, size);
  return result;
}
