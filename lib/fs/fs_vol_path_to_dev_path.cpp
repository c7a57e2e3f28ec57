#include "common/common.h"

#include "fs/fs_internal.h"

// The volume is the mount nearest to the root: users may have mounted an image inside.
static const Mount *VolumeHolding(const std::vector<Mount> &mounts, const std::string &path) {
  const Mount *found = nullptr;
  for (const Mount &mount : mounts)
    if (mount.path.starts_with("/volume") && mount.type != "aufs" && Mount{.path = path}.IsBelow(mount.path) &&
        (!found || mount.path.size() <= found->path.size()))
      found = &mount;
  return found;
}

int TEBOVolPathToDevPath(const char *path, char *device, int size) {
  const AsRoot root;
  if (!path || !device || size < 1) return RECORD(kErrBadParameter);
  std::string source = path;
  if (!source.starts_with("/dev/")) {
    const Heap<char> resolved(realpath(path, nullptr));
    if (!resolved) return RECORD(kErrCommand);
    const auto mounts = ReadMounts();
    if (!mounts) return -1;
    const Mount *volume = VolumeHolding(*mounts, resolved.get());
    if (!volume) return RECORD(kErrNoVolume);
    source = volume->source;
    if (volume->type == "zfs" || volume->type == "fuse.zfs") {
      const auto pools = ReadZfsPools(source);
      if (!pools) return -1;
      const auto pool = std::find_if(pools->begin(), pools->end(), [&](const ZfsPool &p) { return p.name == source; });
      if (pool == pools->end()) return RECORD(kErrNoVolume);
      source = pool->device;
    }
  }
  return CopyText(device, static_cast<size_t>(size), source) ? 0 : RECORD(kErrBufferTooSmall);
}
