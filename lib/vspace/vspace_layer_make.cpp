/*
 * Puts a single layer on a device or takes it off, through the functions of the layer's row in the
 * table. Making goes through MakeDevice, then the new device is entered under the layer's name in
 * the hash and its path is handed to the caller; taking away removes the name again. Only the hash
 * in memory changes here, so the caller has to store it afterwards with StoreEntry or
 * LayerConfSet.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

// One layer over a device, or away from it.

namespace {

// Makes the layer known to the entry and to the caller.
int Enter(const VSPACE_IMP &layer, const SPACE_INFO &space, const char *device, PTLIBSZHASH *entry, char *path,
          int size) {
  const bool isSet = TLIBCSzHashSetValue(entry, kReference, space.reference) == 0 &&
                     TLIBCSzHashSetValue(entry, kSpace, space.path) == 0 &&
                     TLIBCSzHashSetValue(entry, layer.name, device) == 0;
  return isSet ? HandOut(device, path, size) : RECORD(kErrNoMemory);
}

// A layer without an unload function fails here, so its name stays in the entry.
int Unload(const VSPACE_IMP &layer, const char *device, SPACE_INFO &space) {
  VSPACE_UNLOAD_CTX context = {device, &space};
  if (layer.unload && layer.unload(&context) >= 0) return 0;
  return FAILED("Failed to unload [%s] of [%s]", device, space.path);
}

}  // namespace

// Negative codes of make pass through unchanged, because callers tell VSPACE_KEEP_OFF from other
// failures.
int MakeDevice(MakeLayer make, const char *below, SPACE_INFO *space, void *config, char (&device)[128]) {
  VSPACE_LAYER_CTX context = {below, space, config};
  *device = '\0';
  // Without a make function the name stays empty, so the call fails whatever the value of this
  // code.
  const int result = make ? make(&context, device) : VSPACE_NOT_IMPLEMENTED;
  if (result < 0) return result;
  return *device ? 0 : RECORD(kErrStep);  // nothing can be mounted from an empty name
}

// The device is made before the entry is touched, so a failed creation leaves the entry as it was.
int CreateLayer(int type, const char *device, SPACE_INFO *space, void *config, PTLIBSZHASH *entry, char *path,
                int size) {
  const AsRoot root;
  if (!space || !device || !entry || !*entry || !path || size < 1) return FAIL(kErrBadParameter, "Bad Parameters");
  const VSPACE_IMP *layer = FindImp(type);
  if (!layer) return RECORD(kErrNoInterface);
  char made[128];
  const int result = MakeDevice(layer->create, device, space, config, made);
  if (result < 0)
    return FAILED("Failed to create layer on device [%s] of space [%s], ret=%d", device, space->path, result);
  return Enter(*layer, *space, made, entry, path, size);
}

int LoadLayer(int type, SPACE_INFO *space, const char *device, void *config, PTLIBSZHASH *entry, char *path, int size) {
  const AsRoot root;
  const auto state = [](const void *argument) { return argument ? "Not NULL" : "NULL"; };
  if (!space || !device || !entry || !*entry)
    return FAIL(kErrBadParameter, "Bad Parameters, space(%s), under(%s), hash(%s), hash content(%s)", state(space),
                state(device), state(entry), state(entry ? *entry : nullptr));
  const VSPACE_IMP *layer = FindImp(type);
  if (!layer) return RECORD(kErrNoInterface);
  char made[128];
  const int result = MakeDevice(layer->load, device, space, config, made);
  if (result >= 0) return Enter(*layer, *space, made, entry, path, size);
  LOG(LOG_ERR, "Failed to load [%s] on [%s]", layer->name, device);
  // LoadLayers must stop on VSPACE_KEEP_OFF, so this code survives while other failures become -1.
  return result == VSPACE_KEEP_OFF ? VSPACE_KEEP_OFF : -1;
}

// Loading is preferred, and creation is tried only when the layer says it needs no loading. A
// failed load isn't followed by a creation, which could replace a layer that already holds data.
int LoadOrCreateLayer(const VSPACE_IMP *layer, const char *device, SPACE_INFO *space, void *configs, PTLIBSZHASH *entry,
                      char *path, int size) {
  const AsRoot root;
  if (!layer || !device || !space || !entry) return FAIL(kErrBadParameter, "BAD PARAMETERS");
  if (!IsSupported(*layer)) return -1;
  VSPACE_SEARCH_CTX context = {space, configs};
  // The search picks the one configuration for this space out of the list; it may leave null,
  // which the layer's own isNeeded gets to judge.
  void *config = configs ? FindConfig(layer->type, &context) : nullptr;
  char made[128];
  int result;
  if (IsNeeded(*layer, *space, config, VSPACE_ACT_LOAD)) {
    result = MakeDevice(layer->load, device, space, config, made);
    if (result < 0) LOG(LOG_ERR, "Failed to load virtual space of space [%s]", space->path);
  } else if (IsNeeded(*layer, *space, config, VSPACE_ACT_CREATE)) {
    result = MakeDevice(layer->create, device, space, config, made);
    if (result < 0)
      LOG(LOG_ERR, "Failed to create layer [%s] on device [%s] of space [%s], ret=%d", layer->name, device, space->path,
          result);
  } else {
    // A layer that isn't needed gives the same -1 as a failed one. LoadLayers takes it as a layer
    // to leave out and goes on with the device below.
    return -1;
  }
  if (result < 0) return result == VSPACE_KEEP_OFF ? VSPACE_KEEP_OFF : -1;
  // Only the layer's own name is set; unlike Enter, this expects the space and the reference to be
  // in the entry already.
  if (TLIBCSzHashSetValue(entry, layer->name, made) < 0) return RECORD(kErrNoMemory);
  return HandOut(made, path, size);
}

// On success path receives the device that was under the layer, which is now the one to use.
int UnLoadLayer(int type, const char *layer, SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size) {
  const AsRoot root;
  if (!space || !layer || !entry || !*entry || size < 1) return FAIL(kErrBadParameter, "Bad Parameters");
  const VSPACE_IMP *found = FindImp(type);
  if (!found) return RECORD(kErrNoInterface);
  if (Unload(*found, layer, *space) < 0) return -1;
  // Removed only after the unload worked: while the device exists, the entry must go on naming it.
  TLIBCSzHashRemoveKey(*entry, found->name);
  return GetUnderDevPath(type, *entry, path, size);
}

// For callers that walk the table and have the row at hand. It asks the layer first whether it may
// be unloaded, which UnLoadLayer doesn't, and hands out no path.
int UnLoadLayerByImp(const VSPACE_IMP *layer, const char *path, SPACE_INFO *space, PTLIBSZHASH entry) {
  const AsRoot root;
  if (!layer || !path || !space || !entry) return FAIL(kErrBadParameter, "Bad Parameters");
  if (!IsNeeded(*layer, *space, nullptr, VSPACE_ACT_UNLOAD))
    return FAIL(kErrPermission, "Not allow to to unload [%s] on [%s]", path, space->path);
  if (Unload(*layer, path, *space) < 0) return -1;
  TLIBCSzHashRemoveKey(entry, layer->name);
  return 0;
}

int DeleteLayer(int type, const char *layer, SPACE_INFO *space, PTLIBSZHASH *entry, char *path, int size, int extra) {
  const AsRoot root;
  if (!space || !layer || !entry || !*entry || !path || size < 1) return FAIL(kErrBadParameter, "Bad Parameters");
  // If a later step fails, the caller still holds the layer's own device; success overwrites it
  // with the device below.
  HandOut(layer, path, size);
  const VSPACE_IMP *found = FindImp(type);
  if (!found) return RECORD(kErrNoInterface);
  char below[128] = "";
  // Looked up before the removal, because the layer's remove function needs the device below. The
  // buffer starts empty since the result of the lookup isn't examined.
  GetUnderDevPath(type, *entry, below, sizeof below);
  VSPACE_DELETE_CTX context = {layer, space, below, extra};
  if (!found->remove || found->remove(&context) < 0) return FAILED("Failed to delete [%s] of [%s]", layer, space->path);
  TLIBCSzHashRemoveKey(*entry, found->name);
  return HandOut(below, path, size);
}
