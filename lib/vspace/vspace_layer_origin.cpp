/*
 * Fills the SNAPSHOT_ORG row of the layer table, which puts a snapshot origin over a volume's
 * device. The functions check their context and call the snapshot library; the table uses
 * Origin_Create for loading as well as for creating.
 */
#include "common/common.h"

#include "vspace/vspace_internal.h"

// The origin of a volume's snapshots.

int Origin_Create(VSPACE_LAYER_CTX *context, char *layer) {
  if (!context || !context->space || !context->device || !layer) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOSnapOriginCreateForVSpace(context->space, context->device) == 0)
    return HandOut(context->space->originPath, layer, 128);
  return FAILED("Failed to create snapshot-origin of %s is failed", context->device);
}

static int Remove(SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOSnapOriginRemoveForVSpace(space) == 0) return 0;
  return FAILED("failed to remove snapshot-origin %s", space->originPath);
}

// A null context becomes a null space, so the one check in Remove covers both.
int Origin_Delete(VSPACE_DELETE_CTX *context) { return Remove(context ? context->space : nullptr); }
int Origin_UnLoad(VSPACE_UNLOAD_CTX *context) { return Remove(context ? context->space : nullptr); }

int Origin_Change(VSPACE_CHANGE_CTX *context) {
  if (!context || !context->space) return FAIL(kErrBadParameter, "bad parameters");
  // Only a change of the reference path concerns the origin; others succeed without doing
  // anything.
  return context->what & VSPACE_CHANGE_REF_PATH ? RenameOrigin(context->space, context->reference) : 0;
}

int Origin_Resize(VSPACE_RESIZE_CTX *context) {
  if (!context || !context->space || !context->device) return FAIL(kErrBadParameter, "bad parameters");
  if (TEBOSnapOriginUpdateSizeForVSpace(context->space, context->device) == 0) return 0;
  return FAILED("failed to update size on %s", context->device);
}

int Origin_Init(int event) {
  // Events other than these two need no work and count as success.
  if (event != 1 && event != 2) return 0;
  return TEBOSnapOriginInit() >= 0 ? 0 : FAILED_BY("Failed to init snapshot origin,");
}

// Unlike the HA layer, this one isn't used for iSCSI.
int Origin_IsNeeded(VSPACE_NEED_CTX *context) { return context && context->referenceType == SPACE_REF_VOLUME; }

int Origin_IsSupported() {
  // Both the model's support and the setting are required; a missing setting means no origin.
  return TLIBCSupportGet("supportsnapshot") == 1 && KeyValue(kSettings, "enable_snapshot_origin") == "yes";
}
