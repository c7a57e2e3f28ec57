/*
 * Finds the mount record for any path on a volume. USB, SATA and Gluster volumes are described
 * straight from the file system mounted at their root, while the other types are looked up in the
 * list made from the volume table. In both ways the result is built apart and handed over at the
 * end, and the caller may pass NULL just to learn whether the volume is there.
 */
#include "common/common.h"

#include "volume/volume_internal.h"

namespace {

// The first parts of a path: "/volumeUSB1/usbshare" for 2; empty when it has fewer.
std::string FirstParts(std::string_view path, int count) {
  // For "/volumeUSB1/usbshare/a" and 2, end goes from 0 to 11 and then to 20, which cuts off "/a".
  // A single slash at the end doesn't count as a part, so "/volumeUSB1/" has only one.
  size_t end = 0;
  for (; count > 0; count--) {
    if (end == path.size() || end + 1 == path.size()) return {};
    end = std::min(path.find('/', end + 1), path.size());
  }
  return std::string(path.substr(0, end));
}

// An external volume is described by its mount alone.
int DescribeMount(const std::string &root, const int numberAndType[2], MOUNT_VOL_INFO *info) {
  MountedFs mounted;
  const int found = FSInfoGet(root.c_str(), Out(mounted));
  if (found < 0) return FAIL(kErrNotFound, "Failed to FSInfoGet (%s)", root.c_str());
  // Done before the test below, so a record for a place with nothing mounted at least says that it
  // can't be written.
  if (info) info->writable = 0;
  if (!mounted) return RECORD(kErrNotFound);
  MOUNT_VOL_INFO volume = {.number = numberAndType[0],
                           .type = numberAndType[1],
                           .container = VOLUME_CNR_NONE,
                           .fsType = mounted->type,
                           .mounted = 1,
                           .free = mounted->free,
                           .total = mounted->total,
                           .writable = mounted->access == FS_READ_WRITE};
  CopyText(volume.path, sizeof volume.path, root);
  CopyText(volume.device, sizeof volume.device, mounted->device);
  return GiveVolume(volume, info), 0;
}

}  // namespace

int TEBOMountVolInfoGet(const char *path, MOUNT_VOL_INFO *info) {
  int numberAndType[2];
  if (!path || VolumePathParse(path, numberAndType) != 1) return RECORD(kErrBadParameter);
  const std::string root = FirstParts(path, 1);
  switch (numberAndType[1]) {
    case VOLUME_USB:
    case VOLUME_SATA: {
      const std::string share = FirstParts(path, 2);
      // The share folder is tried first; if the path has none or nothing is mounted there, the
      // volume's own folder is asked.
      if (!share.empty() && DescribeMount(share, numberAndType, info) == 0) return 0;
      return DescribeMount(root, numberAndType, info);
    }
    case VOLUME_GLUSTER:
      return DescribeMount(root, numberAndType, info);
    default:
      break;
  }
  // The flag 1 keeps volumes used by GlusterFS in the list, so they can be found as well.
  const Volumes volumes(TEBOMountVolInfoEnum(0, 1));
  const MOUNT_VOL_FILTER filter = {nullptr, nullptr, root.c_str()};
  MOUNT_VOL_INFO *found = nullptr;
  if (TEBOMountVolInfoSearch(volumes.get(), &filter, &found) != 1) return RECORD(kErrNotFound);
  return GiveVolume(*found, info), 0;
}
