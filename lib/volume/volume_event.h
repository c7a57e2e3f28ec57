// What the plug-ins of "volume/mount" and "volume/unmount" are told about an internal volume.
#pragma once

#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "common/failure.h"
#include "common/owned.h"

using PluginRun = Owned<TLIBPLUGIN, TLIBPluginExit>;

inline const char *FsNameForPlugins(int fsType) {
  return fsType >= 0 && fsType < FS_TYPE_COUNT ? rgszFsType[fsType] : "UNKONWN";
}

// Sets the facts of the volume that belongs to a mount point; info gets its record. 0, or -1 logged for the caller.
int DescribeToPlugins(const PluginRun &run, const char *mountPoint, MOUNT_VOL_INFO *info, Place caller = Here());
