/*
 * Fills the HA row of the layer table: thin functions that check their context and pass the space
 * and the device below it to the HA library. Making or loading writes the name of the new device
 * into layer, which MakeDevice then examines.
 */
#include "common/common.h"

#include <tebosdk/ha.h>

#include "vspace/vspace_internal.h"

// The device that a high-availability pair replicates.

static bool IsComplete(const VSPACE_LAYER_CTX *context, const char *layer) {
  return context && context->space && context->device && layer;
}

int HA_Create(VSPACE_LAYER_CTX *context, char *layer) {
  LOG(LOG_DEBUG, "HA_Create.");
  if (!IsComplete(context, layer)) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOHASpaceCreateDL(context->space, context->device) < 0)
    return FAILED("failed to create drbd %s", context->space->path);
  // The name can be asked for only once the device exists. The 128 is the size of the buffer that
  // MakeDevice passes, as layer carries no length.
  if (TEBODrbdNameGetDL(context->space, layer, 128) < 0)
    return FAILED("failed to get drbd dev name for %s", context->space->path);
  return 0;
}

int HA_Load(VSPACE_LAYER_CTX *context, char *layer) {
  LOG(LOG_DEBUG, "HA_Load.");
  if (!IsComplete(context, layer)) return FAIL(kErrBadParameter, "bad parameters");
  // The library's result goes back unchanged, so MakeDevice sees its negative codes as they are.
  return TEBOHADrbdLoadDL(context->space, context->device, layer, 128);
}

int HA_Delete(VSPACE_DELETE_CTX *context) {
  LOG(LOG_DEBUG, "HA_Delete.");
  if (!context || !context->space) return FAIL(kErrBadParameter, "bad parameters");
  return TEBOHASpaceDeleteDL(context->space) == 0 ? 0 : FAILED("failed to remove drbd %s", context->space->path);
}

int HA_UnLoad(VSPACE_UNLOAD_CTX *context) {
  LOG(LOG_DEBUG, "HA_UnLoad.");
  if (!context || !context->space) return FAIL(kErrBadParameter, "bad parameters");
  return TEBOHADrbdUnloadDL(context->space);
}

int HA_Resize(VSPACE_RESIZE_CTX *context) {
  if (!context || !context->space || !context->device) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOHASpaceExpandResizeDL(context->space, context->device) >= 0) return 0;
  return FAILED("failed to update size on %s", context->device);
}

// The action isn't looked at, so LoadOrCreateLayer, which asks about loading first, loads this
// layer and doesn't reach its creation. A null context counts as not needed.
int HA_IsNeeded(VSPACE_NEED_CTX *context) {
  if (!context) return FAIL(kErrBadParameter, "bad parameters"), 0;
  return context->referenceType == SPACE_REF_VOLUME || context->referenceType == SPACE_REF_ISCSI;
}
