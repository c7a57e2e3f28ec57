#include "common/common.h"

#include "common/spaces/foreign_groups.h"
#include "common/spaces/identity.h"
#include "lvm/lvm_internal.h"

int LVMRemove(const char *vgPath, PTLIBSZLIST pvs) {
  if (!vgPath) return FAIL(kErrBadParameter, "Bad parameters");
  const Named named(pvs);
  if (CheckIdle(vgPath) < 0) return -1;
  if (LVMVgRemove(vgPath) < 0) LOG(LOG_ERR, "failed to remove VG %s", vgPath);
  for (int i = 0; pvs && i < pvs->count; i++) LVMPvRemove(pvs->items[i]);
  LVMRemoveDev(vgPath);
  return 0;
}

int LVMRemoveDev(const char *vgPath) {
  const AsRoot root;
  LVM_PATH path;
  if (LVMPathParse(vgPath, &path) < 0) return FAILED("Failed to parse '%s'", vgPath ? vgPath : "NULL");
  const auto nodes = Glob(MapperPath(path.vgName, "") + '*');
  if (!nodes) return FAILED("Failed to opendir %s, errno=%m", "/dev/mapper");
  bool isInUse = false;
  for (const std::string &node : *nodes) {
    if (IsForeignVolume(node)) continue;
    // A mapping in use stays, and so does its node: without it nobody could remove the mapping later.
    if (RunLvm({"/sbin/dmsetup", "remove", BaseName(node)}) != 0 && Open(node.c_str(), O_RDONLY))
      isInUse = true;
    else
      unlink(node.c_str());
  }
  if (isInUse || !RemoveVgFolder(path.vgPath)) return FAIL(kErrUnlink, "Failed to rm -rf '%s'", path.vgPath);
  return 0;
}

static void Try(const Arguments &command) {
  if (RunLvm(command) != 0) LOG(LOG_ERR, "Failed to %s", CommandLine(command).c_str());
}

int LVMRemoveLV(const char *pvPath) {
  const AsRoot root;
  if (!pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  char volume[257];
  LVM_PATH path;
  if (LVMGetLVPath(pvPath, volume, sizeof volume) < 0) return TLIBCErrGet() == kErrNotFound ? 0 : -1;
  if (LVMPathParse(volume, &path) < 0) return FAILED("szLVPath=[%s]", volume);
  // Another group may have the name, and volumes that are called the same.
  const Named named(pvPath);
  const auto group = GroupOn(pvPath);
  if (!group) return -1;
  const auto running = RunningVolume(volume);
  if (!running || running->group == *group) {
    // Its snapshots are called like the volume, with an "s" behind it, and go with it.
    const auto points = UnmountAll(Format("%ss", volume), MapperPath(path.vgName, path.lvName) + 's');
    if (!points) return -1;
    for (const std::string &point : *points)
      if (rmdir(point.c_str()) != 0) LOG(LOG_ERR, "Failed to rmdir(%s)", point.c_str());
  }
  if (CheckIdle(group->c_str()) < 0) return -1;
  Try({"/sbin/vgremove", "-f", "--select", "vg_uuid=" + *group});
  Try({"/sbin/pvremove", "-f", pvPath});
  return 0;
}
