#include "common/common.h"

#include <tebosdk/disk.h>
#include <tebosdk/sata.h>
#include <tebosdk/share.h>

#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"
#include "common/volumes/mount_usage.h"

using Share = Owned<TEBOSHARE, TEBOShareFree>;

// The first shared folder on a mounted disk.
static void FindShareOn(const Mount &mount, EXTERNAL_VOL_INFO *info) {
  StringList names;
  TEBOShareEnum(&names.get, SHARE_TYPE_SATA);
  for (const char *name : names) {
    Share share;
    if (TEBOShareGet(name, Out(share)) < 0) {
      LOG(LOG_ERR, "TEBOShareGet(%s) failed.(%X)", name, TLIBCErrGet());
    } else if (Format("%s/", share->szPath).starts_with(mount.path + "/")) {
      CopyText(info->share, sizeof info->share, share->szName);
      CopyText(info->sharePath, sizeof info->sharePath, share->szPath);
      return;
    }
  }
}

int TEBOSATAGetVolInfo(const char *disk, EXTERNAL_VOL_INFO *info) {
  const AsRoot root;
  if (INVALID(!disk || !*disk || !info)) return -1;
  *info = {};
  CopyText(info->name, sizeof info->name, "External SATA Disk");
  uint64_t mebibytes;
  char sector[512];
  if (TEBODiskUSBGetInfo(disk, &mebibytes) < 0 || TEBOReadOneSectorFromDev(disk, 0, sector) < 0) info->status = 2;
  const auto mounts = ReadMounts();
  if (!mounts) return -1;
  for (const Mount &mount : *mounts) {
    if (mount.type == "aufs" || !PartitionOnDisk(mount.source, disk)) continue;
    const MountUsage usage = UsageOf(mount);
    info->total = usage.total;
    info->used = usage.used;
    info->status = std::max(info->status, usage.status);
    CopyText(info->path, sizeof info->path, mount.path);
    CopyText(info->fsType, sizeof info->fsType, mount.type == "fuseblk" ? "ntfs" : mount.type);
    FindShareOn(mount, info);
    break;
  }
  return 0;
}

int TEBOESATACheckSupport() {
  const AsRoot root;
  return ParseNumber<uint64_t>(KeyValue(kDefaults, "esataportcfg").value_or("0"), 16).value_or(0) != 0;
}

int TEBOSATADevEnum() {
  const AsRoot root;
  if (!IsOwnFile(kEsataTables.devices)) return 0;
  const auto text = ReadFile(kEsataTables.devices);
  if (!text) return RECORD(kErrRead), 0;
  for (const std::string_view line : Split(std::string_view(*text), "\n")) {
    const auto words = Split(line, " =\t");
    if (!words.empty() && words[0].size() >= 2) return 1;
  }
  return 0;
}
