#include "common/common.h"

#include <tebosdk/ssdcache.h>

#include "common/kernel/same_device.h"
#include "common/spaces/space_records.h"
#include "fs/fs_internal.h"

int RefuseWithoutCache(const char *device, Place caller) {
  SpaceInfo spaces;
  if (TEBOSpaceInfoEnum(SPACE_REF_VOLUME | SPACE_REF_ISCSI, Out(spaces)) < 0) return -1;
  for (const SPACE_INFO &space : Each(spaces))
    if (IsSameDevice(space.path, device) && !TEBOSpaceCanEnable(space.reference))
      return FAIL_AT(caller, kErrNotReady, "%s lacks what is on its SSD cache", device);
  return 0;
}
