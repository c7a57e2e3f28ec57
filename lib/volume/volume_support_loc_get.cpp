/*
 * Tells, as a mask, where volumes may lie; internal locations stand in when the mask would be
 * empty.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

int TEBOVolumeSupportLocGet() {
  const int internal = VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT;
  const int locations =
      (TLIBCIsJackBrick() ? 0 : internal) | (TLIBCSupportGet("support_usb_volume") ? VOLUME_LOC_USB : 0);
  return locations ? locations : internal;
}
