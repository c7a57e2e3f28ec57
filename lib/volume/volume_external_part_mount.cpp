#include "common/common.h"

#include <sys/resource.h>
#include <tebosdk/log.h>
#include <tebosdk/usb.h>

#include "common/folders.h"
#include "common/moves/retire.h"
#include "common/volumes/btrfs.h"
#include "common/volumes/external_disks.h"
#include "volume/volume_event.h"
#include "volume/volume_external.h"

namespace {

enum PartitionKind { kWholeDisk = 1, kOrdinary = 2, kData = 3, kOfSpecialDevice = 4 };

// How users see a partition, and where it is mounted.
struct Naming {
  std::string share, path, title;
};

Naming NameOnCardReader(const DISK_PARTITION &partition, int disk) {
  if (partition.kind != kOrdinary) return {"sdshare1", Format("/volumeUSB%d/usbshare%d", disk, disk), "SD Card 1"};
  return {Format("sdshare1-%d", partition.number), Format("/volumeUSB%d/usbshare%d-%d", disk, disk, partition.number),
          Format("SD Card 1 Partition %d", partition.number)};
}

std::optional<Naming> NameOnUsb(const DISK_PARTITION &partition, int disk, bool single) {
  if (single || partition.kind == kData || partition.kind == kOfSpecialDevice)
    return Naming{Format("usbshare%d", disk), Format("/volumeUSB%d/usbshare", disk), Format("USB Disk %d", disk)};
  if (partition.kind != kOrdinary) return std::nullopt;
  const std::string share = Format("usbshare%d-%d", disk, partition.number);
  return Naming{share, Format("/volumeUSB%d/%s", disk, share.c_str()),
                Format("USB Disk %d Partition %d", disk, partition.number)};
}

std::optional<Naming> NameOnEsata(const DISK_PARTITION &partition, int disk, bool single) {
  char second[32];
  if (TEBOExternalEsataPortGet(2, second, sizeof second) < 0 && (single || partition.kind == kData))
    return Naming{"satashare", "/volumeSATA/satashare", "External SATA Disk"};
  const bool isWhole = partition.kind == kWholeDisk;
  if (!isWhole && partition.kind != kOrdinary && partition.kind != kData) return std::nullopt;
  const std::string share = isWhole ? Format("satashare%d", disk) : Format("satashare%d-%d", disk, partition.number);
  return Naming{share, Format("/volumeSATA%d/%s", disk, share.c_str()),
                isWhole ? Format("External SATA Disk %d ", disk)
                        : Format("External SATA Disk %d Partition %d", disk, partition.number)};
}

std::optional<Naming> NameOf(const DISK_PARTITION &partition, int disk, bool single, int portType) {
  if (!IsUsbPort(portType)) return NameOnEsata(partition, disk, single);
  if (TEBOUsbIsCardreader(partition.disk)) return NameOnCardReader(partition, disk);
  return NameOnUsb(partition, disk, single);
}

// Makes the folder to mount on. Files that somebody has put there stay, hidden by the mount.
int MakeMountPoint(const std::string &path, Place caller = Here()) {
  const std::string parent = path.substr(0, path.rfind('/'));
  struct stat folder;
  for (const std::string &each : {parent, path}) {
    if (MakeOpenFolder(each))
      if (lstat(each.c_str(), &folder) == 0 && S_ISDIR(folder.st_mode)) continue;
    return FAIL_AT(caller, kErrMakeFolder, "mkdir %s failed.(errno:%d/%m)", each.c_str(), errno);
  }
  return 0;
}

// Nothing on somebody's disk gives rights on this machine.
std::string Safe(const std::string &options) {
  return (options.empty() ? "" : options.substr(strlen("-o ")) + ",") + "nosuid,nodev";
}

// Half of somebody's mirror stays as the other one is: once they are joined again, what was written to one alone would be mixed
// with what is on the other. Tools that make FAT and NTFS leave the marks of an array that is gone: these may be written to.
std::string OptionsForHalf(const DISK_PARTITION &partition, int fsType) {
  const bool isExt = fsType == FS_EXT3 || fsType == FS_EXT4;
  if (!isExt && fsType != FS_BTRFS) return {};
  for (const std::string &device : {std::string(partition.path), PartitionPath(partition.disk, 0)}) {
    const auto marks = FindArrayMarks(device);
    if (marks && marks->empty()) continue;
    LOG(LOG_WARNING, "%s is read-only, as half of a mirror", partition.path);
    return isExt ? ",ro,noload" : ",ro,rescue=nologreplay";
  }
  return {};
}

int MountPartition(const DISK_PARTITION &partition, int fsType, const std::string &mountPoint, Place caller = Here()) {
  if (fsType < 0) return FAIL_AT(caller, kErrFsNotSupported, "%s has no known file system", partition.path);
  char options[256];
  if (VolumeExternalDecideMountOpt(fsType, partition.kind, options, sizeof options) < 0) return -1;
  const bool isWritableNtfs = fsType == FS_NTFS && TLIBCSupportGet("supportntfswrite");
  Arguments command = isWritableNtfs ? Arguments{"/bin/ntfs-3g"} : Arguments{"/bin/mount", "-t", rgszFsType[fsType]};
  command.insert(command.end(), {"-o", Safe(options) + OptionsForHalf(partition, fsType), partition.path, mountPoint});
  const int status = MountAmongCopies(rgszFsType[fsType], [&] { return Run(command); });
  if (status != 0) return FAIL_AT(caller, kErrUnmount, "%s failed.(status:%d)", CommandLine(command).c_str(), status);
  if (chmod(mountPoint.c_str(), 0777) != 0 && errno != EROFS && errno != EPERM && errno != EOPNOTSUPP) {
    FAIL_AT(caller, kErrFailure, "chmod '%s' failed (%m)", mountPoint.c_str());
    return Run({"/bin/umount", mountPoint}), -1;
  }
  if (VolumeCreateTmpDir(mountPoint.c_str()) < 0) LOG(LOG_ERR, "Failed to create @tmp on '%s'", mountPoint.c_str());
  if (isWritableNtfs) {
    pid_t drivers[256];
    const int count = TLIBCPs("/bin/ntfs-3g", drivers, 256);
    for (int i = 0; i < count; i++) setpriority(PRIO_PROCESS, static_cast<id_t>(drivers[i]), 19);
  }
  return 0;
}

}  // namespace

int VolumeExternalDecideMountOpt(int fsType, int partitionKind, char *options, size_t size) {
  const AsRoot root;
  if (!options || size == 0) return FAIL(kErrBadParameter, "buffer for mount option can not be NULL or zero size");
  constexpr int kOwner = 1024, kGroup = 100;
  const std::string owner = Format("uid=%d,gid=%d", kOwner, kGroup);
  std::string text;
  if (partitionKind == kOfSpecialDevice) {
    text = "-o utf8,umask=000,shortname=mixed";
  } else if (fsType == FS_VFAT) {
    text = "-o utf8,umask=000,shortname=mixed," + owner + ",quiet";
  } else if (fsType == FS_NTFS) {
    text = TLIBCSupportGet("supportntfswrite") ? "-o " + owner + ",big_writes"
                                               : "-o ro,nls=utf8,fmask=000,dmask=000," + owner;
  } else if (fsType == FS_HFSPLUS) {
    text = "-o force," + owner + ",umask=000";
  } else if (partitionKind == kData) {
    text = "-o ro";
  } else if (fsType == FS_EXT4) {
    const bool isDelayed = KeyValue(kSettings, "external_device_delalloc") == "yes";
    text = isDelayed ? "-o delalloc" : "-o nodelalloc";
    if (TLIBCSupportGet("support_teboacl")) text += ",teboacl";
  }
  return CopyText(options, size, text) ? 0 : RECORD(kErrBufferTooSmall);
}

int TLIBVolumeExternalPartMount(DISK_PARTITION *partition, int fsType, int single, int shareNumber, int portType) {
  const AsRoot root;
  if (INVALID(!partition) || INVALID(!*partition->name) || INVALID(fsType < FS_UNKNOWN) ||
      INVALID(fsType >= FS_TYPE_COUNT))
    return -1;
  const auto naming = NameOf(*partition, shareNumber, single != 0, portType);
  if (!naming) return RECORD(kErrBadParameter);
  const char *mountPoint = naming->path.c_str();
  const int there = TEBOIBlPathMounted(mountPoint);
  if (there < 0) return FAILED_BY("The Path cannot be mounted: %s", mountPoint);
  if (there > 0) return FAIL(kErrExists, "The Path cannot be mounted: %s", mountPoint);
  if (MakeMountPoint(naming->path) < 0) return -1;

  PluginRun run;
  if (TLIBVolumeMountPluginInit(Out(run)) < 0) LOG(LOG_ERR, "External volume mount plugin init failed");
  if (TLIBVolumeMountUnmountPluginSetArgs(run.get(), partition->path, mountPoint, FsNameForPlugins(fsType),
                                          IsUsbPort(portType) ? "USB" : "ESATA") < 0)
    LOG(LOG_ERR, "Failed to set plugin args");
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_PRE, run.get(), 0) < 0)
    LOG(LOG_ERR, "Failed to do external mount plugin pre-action");
  const int result = MountPartition(*partition, fsType, naming->path);
  if (result == 0) {
    partition->mounted = 1;
    GiveNamesBack(naming->path);
    TEBOLogSet1(1, 1, 0x12300001, naming->title.c_str(), naming->share.c_str(), "", "");
  } else {
    rmdir(mountPoint);
  }
  if (TLIBVolumeMountUnmountPluginAction(SDK_PLUGIN_POST, run.get(), result) < 0)
    LOG(LOG_ERR, "Failed to do external mount plugin post-action");
  return result;
}
