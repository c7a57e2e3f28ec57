/*
 * Chooses the mount options that suit the file system found on a device. The type gives the base
 * text, and the system's settings add to it. An ext4 with neither quota nor parity below it may
 * end as "defaults,teboacl,data=ordered,barrier=1".
 */
#include "common/common.h"

#include <tebosdk/fs.h>
#include <tebosdk/quota.h>
#include <tebosdk/raid.h>
#include <tebosdk/system.h>

#include "common/owned.h"

static bool IsOnParity(const char *device) {
  const KeepRecord keep;
  Owned<RAID_INFO, RAIDInfoFree> info;
  return strncmp(device, "/dev/md", 7) == 0 && RAIDInfoGet(device, Out(info)) == 1 &&
         (info->level == RAID_5 || info->level == RAID_6);
}

int TEBOFSMountOptsDetect(const char *device, char *options, size_t size, int *type) {
  const AsRoot root;
  if (!device || !options || size == 0) return RECORD(kErrBadParameter);
  const int found = TEBOFSTypeGetFromDisk(device);
  if (type) *type = found;
  std::string text;
  if (found == FS_EXT4) {
    // "defaults" keeps the text from being empty, so that each addition may begin with a comma.
    text = TEBOSupportQUOTA() ? "usrjquota=aquota.user,grpjquota=aquota.group,jqfmt=vfsv0" : "defaults";
    if (TEBOKernelVersionCheck(3, 0, 0) == 1 && IsOnParity(device)) text += ",nomblk_io_submit";
  } else if (found == FS_EXT3) {
    text = "usrquota,grpquota";
  } else if (found == FS_BTRFS) {
    text = "defaults";  // "space_cache" doesn't mount what today's tools make, and its successor can't be taken back
  } else {
    // For other types the call succeeds but leaves the options untouched; the type, already
    // stored, tells the caller.
    return 0;
  }
  if (found != FS_EXT3 && TLIBCFileCheckKeyValue(kDefaults, "support_teboacl", "yes", 0)) text += ",teboacl";
  // Btrfs is left out because it has no "data=" option, and an unknown option makes the mount
  // fail.
  if (found != FS_BTRFS && TLIBCFileCheckKeyValue(kSettings, "runha", "yes", 0)) text += ",data=ordered,barrier=1";
  return CopyText(options, size, text) ? 0 : RECORD(kErrBufferTooSmall);
}
