/*
 * Answers which device of an entry is to be used and copies the answer into SPACE_INFO.
 * TEBOVSpaceInfoCheck starts from the status file and also marks crashed layers, while
 * CommonOutput first stores a changed entry and then fills the space from it.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

int GetLayerTopPath(PTLIBSZHASH entry, char *path, int size) {
  if (!entry || !path || size < 1) return FAIL(kErrBadParameter, "BAD PARAMETERS");
  const char *top = "";
  // The table runs from the bottom to the top, so the last layer found wins: with FCACHE and
  // SNAPSHOT_ORG in the entry it is the latter's device. An entry without layers gives an empty
  // path and success.
  for (const VSPACE_IMP &layer : Layers())
    if (const char *device = Value(entry, layer.name)) top = device;
  if (CopyText(path, static_cast<size_t>(size), top)) return 0;
  *path = '\0';  // no other device may be used
  return RECORD(kErrBufferTooSmall);
}

int GetLayerPath(PTLIBSZHASH entry, int type, char *path, int size) {
  if (!entry || !path || size < 1) return FAIL(kErrBadParameter, "BAD PARAMETERS");
  const char *name = GetStrSpaceType(type), *device = name ? Value(entry, name) : nullptr;
  if (!device) return -1;
  return CopyText(path, static_cast<size_t>(size), device) ? 0 : RECORD(kErrBufferTooSmall);
}

int FillVSpace(PTLIBSZHASH entry, SPACE_INFO *space) {
  if (!space || GetLayerTopPath(entry, space->topPath, sizeof space->topPath) < 0) return -1;
  // An entry without an origin is normal, so the result is ignored; originPath then keeps its old
  // text, which is why TEBOVSpaceInfoCheck clears it first.
  GetLayerPath(entry, VSPACE_SNAPSHOT_ORG, space->originPath, sizeof space->originPath);
  return 0;
}

int TEBOVSpaceInfoCheck(SPACE_INFO *space) {
  const AsRoot root;
  if (!space) return 0;
  *space->topPath = *space->originPath = '\0';
  const auto lines = ReadLayerLines();
  if (!lines) return -1;
  const LayerLine *line = LineOf(*lines, *space);
  StringHash entry;
  // A space without a line has no layers: its paths stay empty, and that is success.
  if (!line) return 0;
  if (LayerConfEntryParse(line->text.c_str(), &entry.get, nullptr) < 0 || FillVSpace(entry.get, space) < 0)
    return FAILED("Failed to fill virtual space [%s]", space->path);
  for (const VSPACE_IMP &layer : Layers())
    if (const char *device = Value(entry.get, layer.name); device && HasDied(layer, device, space))
      space->status |= SPACE_STATUS_CRASHED;
  return 0;
}

int CommonOutput(const char *key, PTLIBSZHASH entry, SPACE_INFO *space, char *path, int size) {
  if (!key || !entry || !space || !path || size < 1) return RECORD(kErrBadParameter);
  if (LayerConfSet(key, entry) < 0) return RECORD(kErrQuery);
  if (FillVSpace(entry, space) < 0) return FAILED("Failed to fill virtual space [%s]", space->path);
  // Only logged, since the entry is already stored and the space filled.
  if (GetLayerTopPath(entry, path, size) < 0) LOG(LOG_ERR, "Failed to get mount path of space [%s]", space->path);
  return 0;
}
