#include "common/common.h"

#include <tebosdk/log.h>
#include <tebosdk/servicedata.h>

#include "common/spaces/disk_users.h"
#include "common/volumes/mount_users.h"
#include "volume/volume_event.h"
#include "volume/volume_external.h"

namespace {

// Whether what lies uppermost on a folder is this device: another disk may have been mounted over it.
bool IsUppermost(const std::string &device, const char *mountPoint) {
  const auto mounts = ReadMounts();
  if (!mounts) return false;
  const auto last = std::find_if(mounts->rbegin(), mounts->rend(),
                                 [mountPoint](const Mount &mount) { return mount.path == mountPoint; });
  return last != mounts->rend() && last->source == device;
}

// The disk of a partition that was also mounted at another place, such as a user's home, leaves with the last of them.
bool IsStillMounted(const std::string &device) {
  const auto mounts = ReadMounts();
  return mounts &&
         std::any_of(mounts->begin(), mounts->end(), [&device](const Mount &mount) { return mount.source == device; });
}

constexpr char kUmount[] = "/bin/umount";

// What is mounted inside, such as a folder of another machine or an image, leaves first: it would keep the disk.
void DetachInner(const std::string &mountPoint) {
  const auto mounts = ReadMounts();
  if (!mounts) return;
  for (auto mount = mounts->rbegin(); mount != mounts->rend(); ++mount)
    if (mount->path != mountPoint && mount->IsBelow(mountPoint)) Run({kUmount, "-l", "-c", mount->path});
}

// The exit status of the tool. A disk that is gone can't be written any more: its mount only has to leave the folder.
int Unmount(const std::string &device, const char *mountPoint) {
  if (!IsUppermost(device, mountPoint)) return FAIL(kErrUnmount, "%s is not what is on %s", device.c_str(), mountPoint);
  if (access(("/sys/class/block/" + device.substr(strlen("/dev/"))).c_str(), F_OK) != 0)
    return Run({kUmount, "-l", mountPoint});
  DetachInner(mountPoint);
  const int status = Run({kUmount, mountPoint});
  return status == 0 || IsHeldForGood(mountPoint) || EndMountUsers(mountPoint) != 0 ? status
                                                                                    : Run({kUmount, mountPoint});
}

}  // namespace

int TLIBVolumeExternalPartUnmount(const char *disk, EXT_PART_VOL_INFO *partition, int removing, int isUsb, int announce,
                                  int usbVolumeSupport) {
  const AsRoot root;
  if (INVALID(!disk) || INVALID(!partition)) return -1;
  const std::string device = PartitionPath(disk, partition->number);
  if (removing && announce) TEBOServiceStopbyVolume(partition->path);
  PluginRun run;
  if (announce && TLIBVolumeUnmountPluginInit(Out(run)) < 0) LOG(LOG_ERR, "Failed to init volume umount plugin");
  if (TLIBVolumeMountUnmountPluginSetArgs(run.get(), device.c_str(), partition->path, partition->fsType,
                                          isUsb ? "USB" : "ESATA") < 0)
    LOG(LOG_ERR, "Failed to set External device umount plugin args");
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_PRE, run.get(), 0) < 0)
    LOG(LOG_ERR, "Failed to do external device unmount preaction");

  std::optional<HandOff> handOff;
  if (removing && announce && TLIBCIsJackBrick()) handOff.emplace(partition->path);
  int status = Unmount(device, partition->path);
  const bool isHeld = status == 0 && !IsStillMounted(device) && !IsReleased(device);
  if (isHeld) status = FAIL(kErrUnmount, "%s is still in use", device.c_str());
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_POST, run.get(), status) < 0)
    LOG(LOG_ERR, "Failed to do external umount prostaction");
  const bool isBack = isHeld && removing && MountAgain(disk, *partition, isUsb) == 0;
  if (handOff) handOff->Finish(status == 0 || (isHeld && !isBack));
  if (status != 0) {
    TEBOLogSet1(1, 1, 0x12300003, partition->name, "", "", "");
    if (removing && announce && IsUppermost(device, partition->path)) TEBOServiceStartbyVolume(partition->path);
    return FAIL(kErrCommand, "Failed to unmount %s from %s", device.c_str(), partition->path);
  }
  partition->mounted = 0;
  const bool isOurFolder = strncmp(partition->path, "/volume", strlen("/volume")) == 0;  // else it was there before
  if (isOurFolder && rmdir(partition->path) != 0) LOG(LOG_ERR, "%s stays (%m)", partition->path);
  TEBOLogSet1(1, 1, 0x12300002, partition->name, "", "", "");
  constexpr char kUuids[] = "/usr/tebo/etc/volume_uuid.map";
  if (usbVolumeSupport && TLIBCFileRemoveKey(kUuids, partition->path) < 0)
    FAILED_BY("Fail to remove key [%s] from %s", partition->path, kUuids);
  return 0;
}
