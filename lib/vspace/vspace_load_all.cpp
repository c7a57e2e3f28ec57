/*
 * Builds the whole stack of layers on a space, from its own device upwards, each on the top of
 * what is there so far. TEBOVSpaceLoadAll first takes down a dead layer, then LoadLayers reuses or
 * loads the rest, and only then is the entry stored and the space filled.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int LoadLayers(LayerWork &work, SPACE_INFO *space, const VSPACE_CONF *configs, LayerChoice choice, std::string *top,
               Place caller) {
  *top = space->path;
  int started = 0, stop = 0;
  for (const VSPACE_IMP &layer : Layers()) {
    const char *known = work.Device(layer);
    // Stage 0 chooses all layers. Otherwise started and stop carry the state of IsMatchStage from
    // one layer to the next.
    const bool isChosen = choice.stage == 0 || IsMatchStage(choice.stage, layer.type, choice.type, &started, &stop);
    if (known && (!isChosen || Open(known, O_RDONLY))) {  // a process killed while it unloads layers leaves its entry
      *top = known;
    } else if (isChosen) {
      if (IsSupported(layer) && RefuseWithoutCache(layer.type, *space, caller) < 0) return -1;
      const VSPACE_CONF *given = configs;
      while (given && given->type && given->type != layer.type) given++;
      void *list = given ? given->configs : IsSupported(layer) ? GetConfig(layer.type) : nullptr;
      char loaded[128];
      // If loading fails, the entry must not go on naming a device that can't be opened.
      TLIBCSzHashRemoveKey(work.entry.get, layer.name);
      const int result = LoadOrCreateLayer(&layer, top->c_str(), space, list, &work.entry.get, loaded, sizeof loaded);
      // A given list belongs to the caller; only one from GetConfig is freed.
      if (!given) FreeConfig(layer.type, list);
      if (result == VSPACE_KEEP_OFF)
        return FAIL_AT(caller, kErrQuery, "[%s] holds data that %s lacks: nothing may use space [%s]", layer.name,
                       top->c_str(), space->path);
      // After another failure top stays, so the next layer goes onto the device below the missing
      // one.
      if (result == 0) *top = loaded;
    }
    if (!isChosen && stop) break;
  }
  return 0;
}

// A layer that can't be used any more goes with all above it, to be loaded anew; not while the space is in use.
static void TakeDownDead(LayerWork &work, SPACE_INFO *space) {
  const VSPACE_IMP *dead = nullptr;
  for (const VSPACE_IMP &layer : Layers())
    if (const char *device = work.Device(layer); device && HasDied(layer, device, space)) dead = &layer;
  // If FCACHE is dead under HA and SNAPSHOT_ORG, they go in the order SNAPSHOT_ORG, HA, FCACHE,
  // because a device can't go while another stands on it. The first failure ends the walk.
  for (const VSPACE_IMP &layer : FromTheTop()) {
    const char *device = dead ? work.Device(layer) : nullptr;
    if (device && UnLoadLayerByImp(&layer, device, space, work.entry.get) < 0) return;
    if (&layer == dead) return;
  }
}

int TEBOVSpaceLoadAll(SPACE_INFO *space, VSPACE_CONF *configs, char *path, int size) {
  const AsRoot root;
  LayerWork work(space);
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_LOAD_ALL, 0, nullptr)) return -1;
  TakeDownDead(work, space);
  std::string top;
  if (LoadLayers(work, space, configs, {}, &top) < 0) return -1;
  // Stored before the path is handed out, so a caller doesn't get a device that the status file
  // lacks.
  if (work.Store() < 0) return FAILED_BY("Failed to write layer status [%s] (UUID: %s)", space->reference, work.Uuid());
  if (FillVSpace(work.entry.get, space) < 0) FAILED("Failed to check space info of [%s]", space->reference);
  return HandOut(top.c_str(), path, size);
}
