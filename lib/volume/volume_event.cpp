#include "common/common.h"

#include "volume/volume_event.h"

int DescribeToPlugins(const PluginRun &run, const char *mountPoint, MOUNT_VOL_INFO *info, Place caller) {
  const auto log = [caller](const char *what, const char *about) {
    LogLine(LOG_ERR, caller.file, caller.line, "Failed to %s %s", what, about);
    return -1;
  };
  *info = {.fsType = FS_UNKNOWN};
  if (TEBOMountVolInfoGet(mountPoint, info) < 0) return log("get volume info", mountPoint);
  char location[32];
  if (TLIBVolumeDevLocationToStr(info->type, location, sizeof location) < 0)
    return log("get location string", std::to_string(info->type).c_str());
  if (TLIBVolumeMountUnmountPluginSetArgs(run.get(), info->device, info->path, FsNameForPlugins(info->fsType),
                                          location) < 0)
    return log("set volume mount plugin arguments", "");
  return 0;
}
