/*
 * Takes one layer down and loads it again with its configuration, while the layers above it are
 * out of the way.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceReload(SPACE_INFO *space, int type, char *path, int size) {
  OneLayer work(space, VSPACE_ACT_RELOAD, type);
  char layer[128], below[128], loaded[128];
  if (!work.IsAllowed() || work.Clear(OneLayer::kOwn, layer) < 0) return -1;
  // The upper layers go back on whatever is left: this layer if it can't be unloaded, the path
  // below if it can't be loaded, otherwise the new device.
  const char *device = layer;
  int result = UnLoadLayer(type, layer, space, &work.entry.get, below, sizeof below);
  if (result == 0) {
    const LayerConfig config(*FindImp(type), space);
    result = LoadLayer(type, space, below, config.get, &work.entry.get, loaded, sizeof loaded);
    // This way out skips Restore, so the upper layers aren't loaded again here.
    if (result == VSPACE_KEEP_OFF) return work.Fail();
    device = result == 0 ? loaded : below;
  }
  if (result < 0) work.Fail();
  work.Restore(device, path, size);
  return result;
}
