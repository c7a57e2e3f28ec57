/*
 * Walks the table of layers to find paths and to unload, load, resize or change what lies over a
 * space. Layers() goes upwards and FromTheTop() downwards, while the entry maps a layer's name to
 * its device; a name without a value is a layer that isn't up. UnloadTopLayer and ReloadTopLayer
 * belong together: the first clears what is above a given layer, the second builds it up again
 * from the same entry.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

// What lies over a space, from the bottom up.

int GetUnderDevPath(int type, PTLIBSZHASH entry, char *path, int size) {
  const AsRoot root;
  if (!entry || !path || size < 1) return FAIL(kErrBadParameter, "Bad Parameters");
  const char *below = Value(entry, kSpace);
  if (!below) return FAILED("Failed to load [%s] for layer [%X]", kSpace, type);
  const char *found = below;
  // Keeps the highest device met before the wanted type. With devices on the first and third
  // layers only, the path under the third is the first one's device, and the path under the first
  // is the value of kSpace.
  for (const VSPACE_IMP &layer : Layers()) {
    if (layer.type == type) return HandOut(found, path, size);
    if (const char *device = Value(entry, layer.name)) found = device;
  }
  // A type that isn't in the table gets the lowest path, not the highest device found.
  return HandOut(below, path, size);
}

int UnloadTopLayer(const char *uuid, SPACE_INFO *space, int type, PTLIBSZHASH entry, int mode, char *path, int size) {
  const AsRoot root;
  if (!uuid || !space || !entry) return FAIL(kErrBadParameter, "Bad Parameters");
  for (const VSPACE_IMP &layer : FromTheTop()) {
    const char *device = Value(entry, layer.name);
    // The wanted layer itself stays up. Mode 1 hands out what lies under it, mode 2 its own device
    // if it has one, and everything else the path of the space.
    if (layer.type == type) {
      char below[128];
      if (mode == 1) return GetUnderDevPath(type, entry, below, sizeof below) < 0 ? -1 : HandOut(below, path, size);
      return HandOut(mode == 2 && device ? device : space->path, path, size);
    }
    VSPACE_UNLOAD_CTX context = {device, space};
    // The entry keeps the unloaded layer's device, because ReloadTopLayer reads there which layers
    // to bring back. A layer that has a device but no unload function counts as a failure.
    if (!device || (layer.unload && layer.unload(&context) >= 0)) continue;
    LOG(LOG_ERR, "Failed to unload layer [%s] on [%s/%s]", layer.name, space->path, uuid);
    const KeepRecord keep;
    // The layers above the one that failed are down by now, so they are loaded again on its
    // device.
    ReloadTopLayer(layer.type, device, uuid, space, entry, nullptr, 0);  // the space is in use
    return -1;
  }
  // Reached only if no layer has the given type, when everything with a device has been unloaded.
  return HandOut(space->path, path, size);
}

int ReloadTopLayer(int type, const char *device, const char *uuid, SPACE_INFO *space, PTLIBSZHASH entry, char *path,
                   int size) {
  const AsRoot root;
  if (!device || !uuid || !space || !entry) return FAIL(kErrBadParameter, "Bad Parameters");
  std::string top = device;
  int result = 0;
  bool isAbove = false;
  for (const VSPACE_IMP &layer : Layers()) {
    // exchange returns the old flag: the layer of the given type only sets it, and loading starts
    // with the next one up.
    if (std::exchange(isAbove, isAbove || layer.type == type) && Value(entry, layer.name)) {
      const LayerConfig config(layer, space);
      char loaded[128];
      // After the first failure result stays negative, so no further layer is loaded, and those
      // that were up lose their keys one by one.
      if (result == 0) result = MakeDevice(layer.load, top.c_str(), space, config.get, loaded);
      if (result < 0) {
        LOG(LOG_ERR, "Failed to load [%s] on [%s]", layer.name, top.c_str());
        TLIBCSzHashRemoveKey(entry, layer.name);  // what is told to be there must be there
      } else if (TLIBCSzHashSetValue(&entry, layer.name, loaded) == 0) {
        top = loaded;
      }
    }
  }
  // The highest device reached is handed out even when a layer failed, so the path can be filled
  // although the result is -1.
  if (HandOut(top.c_str(), path, size) < 0) return -1;
  return result < 0 ? -1 : 0;
}

int DoUnloadLayerAll(SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size, int *mask) {
  const AsRoot root;
  if (!space || !entry || !*entry || !mask || !path || size < 1) return FAIL(kErrBadParameter, "Bad Parameters");
  *mask = 0;
  HandOut(space->path, path, size);
  for (const VSPACE_IMP &layer : FromTheTop()) {
    const char *device = Value(*entry, layer.name);
    if (!device) continue;
    // A copy, because UnLoadLayer gets the entry that device was read from and the name is needed
    // afterwards.
    const std::string known = device;
    char below[128];
    if (UnLoadLayer(layer.type, known.c_str(), space, entry, below, sizeof below) < 0) {
      // On failure the path names the layer that wouldn't go, and mask holds just the layers
      // already taken down.
      HandOut(known.c_str(), path, size);
      return FAILED("Failed to unload layer [%s] of flashcache on [%s] of space [%s]", layer.name, known.c_str(),
                    space->path);
    }
    *mask |= layer.type;
    HandOut(below, path, size);
  }
  return 0;
}

int CanOnlineResizeAll(int mask) {
  const AsRoot root;
  // One layer of the mask without a resize function is enough for 0; an empty mask gives 1.
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type & mask && !layer.onlineResize) return 0;
  return 1;
}

int DoOnlineResizeAll(SPACE_INFO *space, int mask, PTLIBSZHASH entry, char *path, int size) {
  const AsRoot root;
  if (!space || !entry) return FAIL(kErrBadParameter, "Bad Parameters");
  const char *top = space->path;
  // Goes upwards, so that a layer is resized after the one it lies on. With an empty mask the path
  // of the space is handed out.
  for (const VSPACE_IMP &layer : Layers()) {
    if (!(layer.type & mask)) continue;
    char below[128];
    if (GetUnderDevPath(layer.type, entry, below, sizeof below) < 0) return -1;
    VSPACE_RESIZE_CTX context = {space, below};
    if (!layer.onlineResize || layer.onlineResize(&context) < 0)
      return FAILED("Failed to online resize of flashcache on %s of space [%s]", below, space->path);
    top = Value(entry, layer.name);
    if (!top) return FAILED("vspace [%s] is not alive in space [%s]", layer.name, space->path);
  }
  return HandOut(top, path, size);
}

int DoChangeAll(SPACE_INFO *space, int what, const char *reference, const char *oldUuid, const char *newUuid) {
  const AsRoot root;
  if (!space) return FAIL(kErrBadParameter, "Bad Parameters");
  VSPACE_CHANGE_CTX context = {what, space, oldUuid, newUuid, reference};
  // Failures don't stop the loop or reach the caller: they are logged, except for
  // VSPACE_NOT_IMPLEMENTED, and the result is 0.
  for (const VSPACE_IMP &layer : Layers()) {
    const int result = layer.change ? layer.change(&context) : 0;
    if (result < 0 && result != VSPACE_NOT_IMPLEMENTED)
      LOG(LOG_ERR, "Failed to change on vspace [%s] of space [%s]", layer.name, space->reference);
  }
  return 0;
}

// Tells a loop over layers whether to act on the current one. started and stop carry the state
// from call to call, so they must begin at 0. For layers A, B, C and the stage at B, BEFORE
// accepts A and sets stop at B, AFTER accepts C, and AT accepts B and sets stop at C. The loop has
// to heed stop, as BEFORE would accept C as well.
int IsMatchStage(int stage, int type, int stageType, int *started, int *stop) {
  const AsRoot root;
  const bool isStage = type == stageType;
  switch (stage) {
    case VSPACE_STAGE_BEFORE:
      if (isStage) *started = *stop = 1;
      return !isStage;
    case VSPACE_STAGE_AFTER:
      if (isStage) *started = 1;
      return !isStage && *started;
    case VSPACE_STAGE_AT:
      if (*started && !isStage) *stop = 1;
      if (isStage) *started = 1;
      return isStage;
    default:
      LOG(LOG_ERR, "Unknown stage");
      return 0;
  }
}
