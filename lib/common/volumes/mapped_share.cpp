/*
 * Follows a key through the share map, where a section may only name another, and replaces the
 * stored path by the one that the share has now. For that the mounted volumes are compared with
 * the key: its identifier before the bar, its suffix after it.
 */
#include "common/common.h"

#include "common/volumes/mapped_share.h"

#include <tebosdk/fs.h>
#include <tebosdk/volume.h>

#include "common/kernel/mounts.h"
#include "common/tmp_files.h"
#include "common/volumes/external_disks.h"

namespace {

// Whether a volume is the one of a key: by the identifier of its file system, or by that of its disk.
bool IsVolumeOf(const std::string &key, const Mount &mount) {
  const size_t end = key.find('|');
  const std::string id = key.substr(0, end);
  char uuid[64];
  if (TLIBCIsJackBrick() && TEBOFSUuidGet(mount.path.c_str(), uuid, sizeof uuid) == 0 && id == uuid) return true;
  // "/dev/sdq1" gives "sdq", the name by which both tables are searched.
  const std::string name = BaseName(mount.source), disk = name.substr(0, name.find_first_of("0123456789"));
  return key.substr(end + 1) == MappedSuffix(mount.path) &&
         (OwnKeyValue(kUsbTables.guids, disk.c_str()) == id || OwnKeyValue(kEsataTables.guids, disk.c_str()) == id);
}

// Where a share is now that was at this path. Disks get other numbers, and so other folders, when they come back.
std::string PathNow(const std::string &key, const std::string &path) {
  const KeepRecord keep;
  VOLUME_PATH_INFO old, volume;
  if (key.find('|') == std::string::npos || VolumePathParseEx(path.c_str(), &old) < 0 ||
      !(old.type & (VOLUME_USB | VOLUME_SATA)))
    return path;
  const auto mounts = ReadMounts();
  // When the mounts can't be read, the old folder counts as taken by another disk, and the path
  // becomes empty.
  bool isOthers = !mounts;
  for (const Mount &mount : mounts.value_or(std::vector<Mount>())) {
    if (VolumePathParseEx(mount.path.c_str(), &volume) < 0 || mount.path != volume.root) continue;
    // With the old root "/volumeUSB1/usbshare" and the disk now on "/volumeUSB2/usbshare",
    // "/volumeUSB1/usbshare/a" becomes "/volumeUSB2/usbshare/a".
    if (IsVolumeOf(key, mount)) return mount.path + path.substr(strlen(old.root));
    // No reason to stop yet: the disk itself may follow later in the table, mounted elsewhere.
    isOthers = isOthers || mount.path == old.root;
  }
  return isOthers ? "" : path;
}

}  // namespace

std::string MappedSuffix(const std::string &mountPoint) {
  const size_t dash = mountPoint.rfind('-');
  return dash == std::string::npos ? "" : mountPoint.substr(dash + 1);
}

int ReadMappedShare(std::string key, StringHash &pairs) {
  if (access(kShareMap, F_OK) != 0) return errno == ENOENT ? 0 : -1;
  // The limit ends a circle of sections that name each other; the result is then 0, as for an
  // unknown key.
  for (int steps = 0; steps < 8; steps++) {
    TLIBCHashRemoveAll(pairs.get);
    const int count = TLIBCFileGetSection(kShareMap, key.c_str(), &pairs.get);
    if (count <= 0) return count;
    const char *other = pairs["guid"];
    if (!other) return !pairs["path"] || pairs.Set("path", PathNow(key, pairs["path"])) ? count : -1;
    key = other;
  }
  return 0;
}

std::optional<MappedShare> FindMappedShare(const std::string &key) {
  const KeepRecord keep;
  StringHash pairs;
  if (!pairs || ReadMappedShare(key, pairs) <= 0) return std::nullopt;
  const char *name = pairs["display name"], *path = pairs["path"];
  return name && *name ? std::optional(MappedShare{name, path ? path : ""}) : std::nullopt;
}
