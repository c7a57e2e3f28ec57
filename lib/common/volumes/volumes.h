// The volumes of this machine, for whoever must reach all of them.
#pragma once

#include <tebosdk/volume.h>

#include <optional>

#include "common/failure.h"
#include "common/owned.h"

using VolumeList = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;

// Those of the volume table, mounted or not. Nothing, recorded, when it can't be read: TEBOMountVolInfoEnum gives an empty list
// for that, too.
inline std::optional<VolumeList> ReadVolumes(Place caller = Here()) {
  int locations = VOLUME_LOC_INTERNAL | VOLUME_LOC_EUNIT;
  const VOLUME_TABLE_SELECTOR selector = {VolTabEnumSelector, &locations};
  Owned<VOLUME_TABLE_ROW, TLIBVolumeTableFree> rows;
  VolumeList volumes;
  if (TLIBVolumeTableEnum(Out(rows), &selector) == 0 && GetVolInfoListByVolTabList(Out(volumes), rows.get(), 0, 1) == 0)
    return volumes;
  LogLine(LOG_ERR, caller.file, caller.line, "The volumes can't be told");
  return std::nullopt;
}
