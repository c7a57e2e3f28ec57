#pragma once

#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "common/failure.h"
#include "common/owned.h"

#include <vector>

using Volumes = Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree>;
using VolumeRows = Owned<VOLUME_TABLE_ROW, TLIBVolumeTableFree>;
using MountedFs = Owned<FS_INFO, FSInfoFree>;

// The rows of a VOLUME_LOC_ mask, the last line first; nothing, logged, when the table can't be read.
std::optional<VolumeRows> ReadVolumeTable(int locations, Place caller = Here());

// What is mounted at the path of each row, or NULL. The mount table is read once for all of them.
std::vector<MountedFs> MountedAt(const VOLUME_TABLE_ROW *rows, Place caller = Here());

// Fills the record of a row's volume; -1, logged, when its path is none of a volume.
int DescribeVolume(const VOLUME_TABLE_ROW &row, const FS_INFO *mounted, MOUNT_VOL_INFO *info, Place caller = Here());

// Fills a caller's record, which may stand in a list of its own; NULL is allowed.
inline void GiveVolume(const MOUNT_VOL_INFO &volume, MOUNT_VOL_INFO *info) {
  if (info) memcpy(info, &volume, offsetof(MOUNT_VOL_INFO, next));
}
