/*
 * Loads or unloads the layers that belong to a stage. Loading is left to LoadLayers, while
 * unloading walks down from the top, because a layer can't go while another lies on it. Both
 * finish in CommonOutput, which gets the entry and the caller's buffer.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceLoadInStage(SPACE_INFO *space, int stage, int type, VSPACE_CONF *configs, char *path, int size) {
  const AsRoot root;
  LayerWork work(space);
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_LOAD_STAGE, 0, nullptr)) return -1;
  std::string top;
  if (LoadLayers(work, space, configs, {stage, type}, &top) < 0) return -1;
  if (CommonOutput(work.Uuid(), work.entry.get, space, path, size) == 0) return 0;
  return FAILED("Failed to dump output for virtual space operation [%s]", space->path);
}

int TEBOVSpaceUnLoadInStage(SPACE_INFO *space, int stage, int type, char *path, int size) {
  if (!space || !path || size < 1) return RECORD(kErrBadParameter);
  LayerWork work(space);
  if (!work || !TEBOVSpaceCanDo(space, VSPACE_ACT_UNLOAD_STAGE, 0, nullptr)) return -1;
  int started = 0, stop = 0, result = 0;
  for (const VSPACE_IMP &layer : FromTheTop()) {
    const bool isChosen = IsMatchStage(stage, layer.type, type, &started, &stop);
    // Past the end of the stage nothing further down is touched.
    if (!isChosen && stop) break;
    const char *device = work.Device(layer);
    if (!isChosen || !device || UnLoadLayerByImp(&layer, device, space, work.entry.get) == 0) continue;
    result = FAILED("Failed to unload vspace [%s] by implement", layer.name);
    break;
  }
  // The output is made even after a failed unload, since upper layers may have gone already;
  // result still carries the failure.
  if (CommonOutput(work.Uuid(), work.entry.get, space, path, size) == 0) return result;
  return FAILED("Failed to dump output for virtual space operation [%s]", space->path);
}
