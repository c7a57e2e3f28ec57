#include "common/common.h"

#include <tebosdk/volume.h>

int TEBOVolumeExpand(SPACE_INFO *space) {
  constexpr int kExpand = 2;
  return space ? TEBOVolManageWithTempDev(space, kExpand, 0) : RECORD(kErrBadParameter);
}
