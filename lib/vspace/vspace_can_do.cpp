/*
 * Decides whether an action on the layers of a space may go ahead, with 1 for yes and 0 for no. A
 * single named layer is first judged by its own rules; then the mask of layers that the space has
 * is weighed against the action. A second answer goes out through a pointer.
 */
#include "common/common.h"

#include <tebosdk/steps/vspace.h>

#include "vspace/vspace_internal.h"

static int JudgeLayer(SPACE_INFO &space, int action, int type) {
  const VSPACE_IMP *layer = FindImp(type);
  if (!layer) return RECORD(kErrNoInterface);
  if (!IsSupported(*layer)) return RECORD(kErrModelLacks);
  const LayerConfig config(*layer, &space);
  const bool isCreated = action == VSPACE_ACT_CREATE;  // its configuration comes with it
  return IsNeeded(*layer, space, config.get, action, isCreated) ? 0 : RECORD(kErrPermission);
}

int TEBOVSpaceCanDo(SPACE_INFO *space, int action, int type, int *answer) {
  if (!space) return RECORD(kErrBadParameter), 0;
  if (type != 0 && type != VSPACE_ALL && JudgeLayer(*space, action, type) < 0) return 0;
  int mask = 0, unused;
  if (TEBOVSpaceLayerNumGet(space, &mask) < 0) return RECORD(kErrQuery), 0;
  // With type 0 this is false whatever the mask holds, so a load in a stage is not refused for
  // layers that are present.
  const bool isPresent = mask & type;
  // Without a pointer from the caller the second answer lands in a local, so the cases below can
  // write it unconditionally.
  int &has = answer ? *answer : unused;
  has = mask != 0;
  switch (action) {
    case VSPACE_ACT_CREATE:
    case VSPACE_ACT_LOAD:
    case VSPACE_ACT_CREATE_ALL:
    case VSPACE_ACT_LOAD_ALL:
    case VSPACE_ACT_LOAD_STAGE:
      has = !isPresent;
      return isPresent ? (RECORD(kErrLayerPresent), 0) : 1;
    case VSPACE_ACT_DELETE:
    case VSPACE_ACT_UNLOAD:
    case VSPACE_ACT_UNLOAD_STAGE:
    case 6:
    case 10:
      return 1;
    case VSPACE_ACT_RELOAD:
      has = 1;
      return isPresent;
    case VSPACE_ACT_RESIZE_ALL:
      has = !CanOnlineResizeAll(mask);
      return 1;
    case VSPACE_ACT_CHANGE_ALL:
      has = 0;
      return 1;
    default:
      LOG(LOG_ERR, "bad action (%d) [%s]", action, space->path);
      return RECORD(kErrBadParameter), 0;
  }
}
