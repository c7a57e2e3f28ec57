/*
 * Puts the file system of a device on a volume's folder and makes it ready for use. The entry
 * point sets the read-ahead, detects type and options, then runs the plugins' pre-action, the
 * mount and the post-action in this order, and a failed pre-action stops the mount. The mount step
 * works under a lock on the mount point and looks at what is there first, so a later call can
 * finish what an earlier one left half done.
 */
#include "common/common.h"

#include <tebosdk/quota.h>
#include <tebosdk/ssdcache.h>
#include <tebosdk/system.h>

#include "base/change.h"
#include "common/kernel/same_device.h"
#include "common/moves/retire.h"
#include "common/run_logged.h"
#include "common/volumes/btrfs.h"
#include "volume/volume_event.h"

namespace {

int MountFs(const char *device, const char *mountPoint, const char *fsName, const char *options, Place caller) {
  struct stat folder;
  if (stat(mountPoint, &folder) != 0) {
    if (errno != ENOENT) return FAIL_AT(caller, kErrStat, "%s not found, errno=%m", mountPoint);
    // Only a folder that is missing is made here; any other error of stat has already ended the
    // call.
    if (mkdir(mountPoint, 0777) != 0) return FAIL_AT(caller, kErrMakeFolder, "mkdir %s failed, errno=%m", mountPoint);
  }
  const Arguments command = {"/bin/mount", "-t", fsName, "-o", options, device, mountPoint};
  const int status = MountAmongCopies(fsName, [&] { return RunLogged(command, "/var/log/mount.log"); });
  return status == 0 ? 0
                     : FAIL_AT(caller, kErrCommand, "Failed to '%s', errno=%d", CommandLine(command).c_str(), status);
}

int TurnOnQuota(const std::string &mountPoint) {
  // Quota is simply switched on when both the user and the group file exist; if one is missing or
  // switching on fails, it is set up anew.
  const bool counted = access((mountPoint + "/aquota.user").c_str(), F_OK) == 0 &&
                       access((mountPoint + "/aquota.group").c_str(), F_OK) == 0;
  return counted && QuotaOn(mountPoint.c_str()) == 0 ? 0 : TEBOQuotaInit(mountPoint.c_str());  // also what is damaged
}

// Whether this device is what lies there already.
bool IsMountedFrom(const char *device, const char *mountPoint) {
  // When the source of the mount point can't be found out, the answer is no, so callers treat the
  // place as not mounted from this device.
  char source[PATH_MAX];
  return TEBOVolPathToDevPath(mountPoint, source, sizeof source) == 0 && IsSameDevice(source, device);
}

// Mounts a volume and makes it ready for use, also one whose mounting was cut off.
int MountVolume(const char *device, const char *mountPoint, int fsType, const char *options, Place caller = Here()) {
  constexpr int kSeconds = 60;
  // Held until the function returns, so no other holder can mount here between the look at the
  // mount table and the steps that rest on it.
  const ChangeLock lock(mountPoint, kSeconds);
  if (lock.Code()) return FAIL_AT(caller, lock.Code(), "Others mount '%s', errno=%m", mountPoint);
  const int there = TEBOFSIsInMountTable(mountPoint);
  if (there < 0) return FAIL_AT(caller, kErrQuery, "Failed to mount '%s' on '%s'", device, mountPoint);
  const bool isMounted = there != FS_NOT_MOUNTED;
  // A second file system on the same folder would hide the first one's files.
  if (isMounted && fsType != FS_ZFS && !IsMountedFrom(device, mountPoint))
    return FAIL_AT(caller, kErrExists, "Failed to mount '%s' on '%s': it is in use", device, mountPoint);
  // ZFS is mounted by the mount point alone; the device only shows up in the message, and the
  // comparison of devices above is skipped for it.
  if (fsType == FS_ZFS && !isMounted && TEBOZFSVolumeMount(mountPoint) < 0)
    return FAIL_AT(caller, kErrCommand, "Failed to import zpool '%s' on '%s'", device, mountPoint);
  // The tool of a caller that was killed may have mounted it meanwhile.
  if (fsType != FS_ZFS && !isMounted && MountFs(device, mountPoint, rgszFsType[fsType], options, caller) < 0 &&
      !IsMountedFrom(device, mountPoint))
    return FAILED("Failed to mount '%s' on '%s'", device, mountPoint);

  // This has to follow the mount: it then changes the root of the mounted file system, not the
  // folder that lies hidden beneath it.
  if (chmod(mountPoint, 0755) != 0) return FAIL_AT(caller, kErrFailure, "chmod '%s' failed (%m)", mountPoint);
  // The old entry goes first, so that mounting the same place again doesn't leave two lines for
  // it.
  TEBOFstabRemove(mountPoint);
  if (TEBOFstabAddWithOpts(device, mountPoint, rgszFsType[fsType], options) < 0)
    return FAILED("Failed to add fstab for '%s' on '%s'", device, mountPoint);
  const bool hasQuota = fsType == FS_EXT3 || (fsType == FS_EXT4 && TEBOSupportQUOTA() == 1);  // as mounted
  if (hasQuota && TurnOnQuota(mountPoint) < 0) return FAILED("Failed to turn on quota on '%s'", mountPoint);
  if (VolumeCreateTmpDir(mountPoint) < 0) return FAILED("Failed to create @tmp on '%s'", mountPoint);
  return 0;
}

}  // namespace

int VolumeMount(const char *device, const char *mountPoint) {
  const AsRoot root;
  if (!device || !mountPoint) return FAIL(kErrBadParameter, "Bad parameters");
  if (!TEBOSpaceCanEnable(mountPoint)) return FAIL(kErrNotReady, "%s lacks what is on its SSD cache", mountPoint);
  // Read-ahead only affects speed, so a failure is logged and the mount goes on.
  if (TEBOSysBlkDevReadAheadSet(device, static_cast<unsigned>(VolumeReadaheadGet(device))) < 0)
    LOG(LOG_ERR, "Failed to set RA on '%s'", device);

  // Both keep these values if detection fails without filling them: empty options become
  // "defaults" further down, and the type must still pass the range check.
  char options[1024] = "";
  int fsType = FS_UNKNOWN;
  if (TEBOFSMountOptsDetect(device, options, sizeof options, &fsType) < 0)
    LOG(LOG_ERR, "Failed to detect mount options. Use defaults.");
  // The type is later an index into rgszFsType, so it must be within the table before anything is
  // mounted.
  if (fsType < 0 || fsType >= FS_TYPE_COUNT) return FAIL(kErrFsNotSupported, "Cannot detect fs type");

  PluginRun run;
  MOUNT_VOL_INFO info;
  // A failed init doesn't stop the mount, because the action call returns 0 for a run that isn't
  // initialised.
  if (TLIBVolumeMountPluginInit(Out(run)) == 0) DescribeToPlugins(run, mountPoint, &info);
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_PRE, run.get(), 0) < 0)
    return FAIL(kErrCommand, "Failed to do volume mount plugin pre-action");
  if (MountVolume(device, mountPoint, fsType, *options ? options : "defaults") < 0) return -1;
  GiveNamesBack(mountPoint);
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_POST, run.get(), 0) < 0)
    return FAIL(kErrCommand, "Failed to do volume mount plugin post-action");
  return 0;
}
