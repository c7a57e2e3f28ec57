#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

static int DeleteOrForget(const VSPACE_IMP &layer, LayerWork &work, SPACE_INFO &space) {
  const char *device = work.Device(layer);
  // All that only a dead layer had goes with the space. One that has gone already may still be named.
  const bool hasDied = device && HasDied(layer, device, &space);
  if (hasDied && UnLoadLayerByImp(&layer, device, &space, work.entry.get) < 0) return -1;
  if (hasDied || (device && layer.configDelete && access(device, F_OK) != 0)) device = nullptr;
  if (device) {
    char below[256];
    if (GetUnderDevPath(layer.type, work.entry.get, below, sizeof below) < 0)
      return FAILED("Fail to get under dev path");
    VSPACE_DELETE_CTX context = {device, &space, below, 0};
    if (!layer.remove || layer.remove(&context) < 0) return FAILED("Failed to delete [%s]", layer.name);
    TLIBCSzHashRemoveKey(work.entry.get, layer.name);
  } else if (layer.configDelete) {
    VSPACE_CONFDEL_CTX context = {work.Uuid(), {}};
    if (layer.configDelete(&context) < 0) FAILED("Fail to delete config of [%s]", layer.name);
  }
  return 0;
}

int TEBOVSpaceDeleteAll(SPACE_INFO *space, char *path, int size) {
  const AsRoot root;
  LayerWork work(space);
  if (!work || work.RefuseUsedBeside() < 0) return -1;
  for (const VSPACE_IMP &layer : FromTheTop()) {
    if (DeleteOrForget(layer, work, *space) == 0) continue;
    const KeepRecord keep;
    work.Store();  // what is left, so that it can be asked for again
    FillVSpace(work.entry.get, space);
    return -1;
  }
  if (work.Forget(true) < 0) return RECORD(kErrQuery);
  *space->topPath = *space->originPath = '\0';
  return HandOut(space->path, path, size);
}
