#include "common/common.h"

#include <tebosdk/iscsi.h>

#include "common/iscsi_luns.h"

int TEBOiSCSICrashHandler(SPACE_INFO *space) {
  if (!space) return FAIL(kErrBadParameter, "Bad parameters");
  const auto onSpace = HasLuns(space->path), onVolume = HasLuns(space->reference);
  if (!onSpace || !onVolume) return FAILED("Failed to get lun config.");
  if (!*onSpace && !*onVolume) return 0;
  return FAIL(kErrNotSupported, "The LUNs on %s can't be taken off the network yet", space->path);
}
