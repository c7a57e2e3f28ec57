/*
 * Wraps the plugin calls around mounting and unmounting: a run is initialised for one of the two
 * events, given its arguments, and then started for each stage with a result. Setting arguments
 * and starting a stage return 0 for a run that isn't initialised, so callers needn't check.
 */
#include "common/common.h"

#include <tebosdk/volume.h>

int TLIBVolumeMountPluginInit(PTLIBPLUGIN *run) {
  return run ? TLIBPluginSDKInit("volume", "volume/mount", run) : RECORD(kErrBadParameter);
}

int TLIBVolumeUnmountPluginInit(PTLIBPLUGIN *run) {
  return run ? TLIBPluginSDKInit("volume", "volume/unmount", run) : RECORD(kErrBadParameter);
}

int TLIBVolumeMountUnmountPluginSetArgs(PTLIBPLUGIN run, const char *device, const char *mountPoint, const char *fsType,
                                        const char *location) {
  if (!TLIBPluginHasInit(run)) return 0;
  if (TLIBPluginSetArg(run, "DEVICE", device) == 0 && TLIBPluginSetArg(run, "MOUNTPOINT", mountPoint) == 0 &&
      TLIBPluginSetArg(run, "TYPE", fsType) == 0 && TLIBPluginSetArg(run, "LOCATION", location) == 0)
    return 0;
  // A run that got only some of its arguments is disabled, so plugins don't start with half the
  // data.
  TLIBPluginDisable(run);
  return -1;
}

int TLIBVolumeMountUnmountPluginAction(int stage, PTLIBPLUGIN run, int result) {
  if (!TLIBPluginHasInit(run)) return 0;
  return TLIBPluginSetArgByInt(run, "RESULT", result) == 0 ? TLIBPluginAction(stage, run) : -1;
}

int TLIBVolumeDevLocationToStr(int location, char *name, size_t size) {
  // The location must equal a single bit; a mask such as 3 matches none and is refused.
  constexpr struct {
    int bit;
    const char *name;
  } kLocations[] = {{1, "INTERNAL"}, {2, "EUNIT"},     {4, "USB"},       {8, "ESATA"},
                    {16, "TMPFS"},   {32, "SSDCACHE"}, {64, "GLUSTERFS"}};
  for (const auto &each : kLocations)
    if (name && each.bit == location) return CopyText(name, size, each.name), 0;
  return RECORD(kErrBadParameter);
}
