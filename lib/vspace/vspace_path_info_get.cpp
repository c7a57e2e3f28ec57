/*
 * Reads from a space's entry where a layer is, what lies under it and which layers have a device.
 * Each function opens its own LayerWork and gives up with -1 if that fails.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpacePathInfoGet(SPACE_INFO *space, int type, char *layer, int layerSize, char *below, int belowSize) {
  if (!layer || layerSize < 1 || !below || belowSize < 1) return RECORD(kErrBadParameter);
  const LayerWork work(space);
  if (!work) return -1;
  // A type without an implementation is no error here: the result is 0 and both buffers stay as
  // they were.
  if (!FindImp(type)) return 0;
  if (GetLayerPath(work.entry.get, type, layer, layerSize) < 0)
    return FAILED("Can't find virtual space path [vspace type: %d], [space path: %s]", type, space->path);
  if (GetUnderDevPath(type, work.entry.get, below, belowSize) < 0)
    return FAILED("Can't find underlying path [vspace type: %d], [space path: %s]", type, space->path);
  return 0;
}

int TLIBVSpaceUnderDevPathGet(SPACE_INFO *space, int type, char *path, int size) {
  if (!GetStrSpaceType(type) || !path || size < 1) return FAIL(kErrBadParameter, "Bad parameters");
  const LayerWork work(space);
  char layer[128];
  if (!work || GetLayerPath(work.entry.get, type, layer, sizeof layer) < 0) return -1;
  return GetUnderDevPath(type, work.entry.get, path, size);
}

int TEBOVSpaceLayerNumGet(SPACE_INFO *space, int *mask) {
  if (!mask) return RECORD(kErrBadParameter);
  const LayerWork work(space);
  if (!work) return -1;
  *mask = 0;
  // The types are bits: if only the layers of types 1 and 4 had a device, the mask would be 5.
  for (const VSPACE_IMP &layer : Layers())
    if (work.Device(layer)) *mask |= layer.type;
  return 0;
}
