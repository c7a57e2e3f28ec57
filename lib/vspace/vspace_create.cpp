/*
 * Creates or loads one layer while those above it are down. OneLayer clears them away, the layer
 * is made on the device below, the entry is saved, and Restore puts the upper layers back.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

static int BringUp(SPACE_INFO *space, int action, int type, void *config, char *path, int size, Place caller = Here()) {
  OneLayer work(space, action, type, caller);
  char below[128], made[128];
  // The refusals stand before Clear, so a refused call has not taken any layer down.
  if (!work.IsAllowed() || RefuseWithoutCache(type, *space, caller) < 0 || work.Clear(OneLayer::kBelow, below) < 0)
    return -1;
  const LayerConfig known(*FindImp(type), space);
  if (!config) config = known.get;
  int result = action == VSPACE_ACT_CREATE ? CreateLayer(type, below, space, config, &work.entry.get, made, sizeof made)
                                           : LoadLayer(type, space, below, config, &work.entry.get, made, sizeof made);
  if (result == VSPACE_KEEP_OFF) return work.Fail();  // the upper layers may not go on over the device below
  const char *device = below;
  if (result < 0)
    work.Fail();
  else if (result = work.Save();
           result == 0 || UnLoadLayer(type, made, space, &work.entry.get, below, sizeof below) < 0)
    device = made;
  work.Restore(device, path, size);
  return result;
}

int TEBOVSpaceCreate(SPACE_INFO *space, int type, void *config, char *path, int size) {
  return BringUp(space, VSPACE_ACT_CREATE, type, config, path, size);
}

int TEBOVSpaceLoad(SPACE_INFO *space, int type, void *config, char *path, int size) {
  return BringUp(space, VSPACE_ACT_LOAD, type, config, path, size);
}
