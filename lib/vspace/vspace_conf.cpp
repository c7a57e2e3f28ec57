/*
 * Works on the configurations of the layers, going through the table from the bottom up. It
 * gathers them into an array, frees such an array, runs the layers' own checks, and passes events
 * to their init functions. The array ends with an element of type 0, which TEBOVSpaceConfFree
 * relies on.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int TEBOVSpaceConfEnum(VSPACE_CONF **configs) {
  if (!configs) return RECORD(kErrBadParameter);
  // One element more than there are layers, zeroed by calloc: three layers take four, and the last
  // one ends the list.
  auto *list = static_cast<VSPACE_CONF *>(calloc(Layers().size() + 1, sizeof(VSPACE_CONF)));
  if (!list) return FAIL(kErrNoMemory, "failed to calloc, errno=%m");
  *configs = list;
  for (const VSPACE_IMP &layer : Layers()) *list++ = {layer.type, GetConfig(layer.type)};
  return 0;
}

int TEBOVSpaceConfFree(VSPACE_CONF *configs) {
  for (const VSPACE_CONF *config = configs; config && config->type; config++) FreeConfig(config->type, config->configs);
  free(configs);
  return 0;
}

int TEBOVSpaceConfCheck(const VSPACE_CONF_CHECK_REQ *request) {
  if (!request || !request->type) return RECORD(kErrBadParameter);
  const bool isByStage = request->mode == VSPACE_CHECK_BY_STAGE;
  const bool isStage = request->stage != 4 && (request->type == VSPACE_FCACHE || request->type == VSPACE_SNAPSHOT_ORG);
  if (isByStage && !isStage) return RECORD(kErrBadParameter);
  int result = 0, started = 0, stop = 0;
  for (const VSPACE_IMP &layer : Layers()) {
    if (request->mode == VSPACE_CHECK_BY_TYPE && !(layer.type & request->type)) continue;
    // started and stop carry what IsMatchStage has seen from one layer to the next, so they are
    // set once, before the loop.
    if (isByStage && !IsMatchStage(request->stage, layer.type, request->type, &started, &stop) && !stop) continue;
    const int check = layer.configCheck ? layer.configCheck() : VSPACE_NOT_IMPLEMENTED;
    if (check == VSPACE_NOT_IMPLEMENTED) {
      LOG(LOG_ERR, "[INFO] No implementation, skip checking configuration of virtual space [%s]", layer.name);
      continue;
    }
    LOG(LOG_ERR, "[INFO] \"%s\" checking configuration of virtual space [%s], app: [%d]",
        check == 1 ? "PASS" : "Not PASS", layer.name, request->mode);
    // A 0 fails the call but not the loop, so the remaining layers are still checked and logged.
    if (check == 0) result = -1;
  }
  return result;
}

int TEBOVSpaceTriggerEvent(int mask, int event) {
  if (mask == 0 || event == 0) return RECORD(kErrBadParameter);
  for (const VSPACE_IMP &layer : Layers())
    if (layer.type & mask && layer.init) layer.init(event);
  return 0;
}
