/*
 * Deletes one layer with those above it taken down; the entry is saved on success, and Restore
 * brings the upper layers back in either case.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceDelete(SPACE_INFO *space, int type, char *path, int size, int extra) {
  OneLayer work(space, VSPACE_ACT_DELETE, type);
  char layer[128], below[128];
  if (!work.IsAllowed() || work.Clear(OneLayer::kOwn, layer) < 0) return -1;
  int result = DeleteLayer(type, layer, space, &work.entry.get, below, sizeof below, extra);
  result = result < 0 ? work.Fail() : work.Save();
  work.Restore(below, path, size);
  return result;
}
