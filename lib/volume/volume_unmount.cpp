/*
 * Unmounts a volume and lets plugins act before and after it. Trouble with the plugins is logged
 * and does not stop the unmount, whose status is passed to the post action. TEBOFstabRemove runs
 * only after success.
 */
#include "common/common.h"

#include "common/run_logged.h"
#include "common/volumes/mount_users.h"
#include "volume/volume_event.h"

// Quotas stay on until the volume is off: they go with it, and still hold when it has to stay.
static int Unmount(const char *mountPoint) {
  const Arguments command = {"/bin/umount", "-f", mountPoint};
  constexpr char kLog[] = "/tmp/umount.info";
  const int status = RunLogged(command, kLog);
  // A second try needs three things: the first one failed, the mount is not held for good, and
  // EndMountUsers returned 0. Otherwise the first status is the result.
  return status == 0 || IsHeldForGood(mountPoint) || EndMountUsers(mountPoint) != 0 ? status : RunLogged(command, kLog);
}

int VolumeUnmount(const char *mountPoint) {
  const AsRoot root;
  if (!mountPoint) return FAIL(kErrBadParameter, "Bad parameters");
  PluginRun run;
  MOUNT_VOL_INFO info = {.fsType = FS_UNKNOWN};
  if (TLIBVolumeUnmountPluginInit(Out(run)) < 0) LOG(LOG_ERR, "Failed to init volume umount plugin");
  if (DescribeToPlugins(run, mountPoint, &info) < 0) TLIBPluginDisable(run.get());
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_PRE, run.get(), 0) < 0)
    LOG(LOG_ERR, "Faied to do volume umount plugin preaction");

  const int status = info.fsType == FS_ZFS ? TEBOZFSVolumeUmount(mountPoint) : Unmount(mountPoint);
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_POST, run.get(), status) < 0)
    LOG(LOG_ERR, "Failed to do volume umount plugin postaction");
  if (status != 0) return FAIL(kErrUnmount, "Failed to unmount '%s', errno=%d", mountPoint, status);
  TEBOFstabRemove(mountPoint);
  return 0;
}
