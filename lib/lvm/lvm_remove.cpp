#include "common/common.h"

#include "lvm/lvm_internal.h"

int LVMRemove(const char *vgPath, PTLIBSZLIST pvs) {
  if (!vgPath) return FAIL(kErrBadParameter, "Bad parameters");
  if (LVMVgRemove(vgPath) < 0) LOG(LOG_ERR, "failed to remove VG %s", vgPath);
  for (int i = 0; pvs && i < pvs->count; i++) LVMPvRemove(pvs->items[i]);
  LVMRemoveDev(vgPath);
  return 0;
}

int LVMRemoveDev(const char *vgPath) {
  LVM_PATH path;
  if (LVMPathParse(vgPath, &path) < 0) return FAILED("Failed to parse '%s'", vgPath ? vgPath : "NULL");
  const auto nodes = Glob(Format("/dev/mapper/%s-*", path.vgName));
  if (!nodes) return FAILED("Failed to opendir %s, errno=%m", "/dev/mapper");
  for (const std::string &node : *nodes) {
    Run({"/sbin/dmsetup", "remove", BaseName(node)});
    unlink(node.c_str());
  }
  for (const std::string &link : Glob(Format("%s/*", path.vgPath)).value_or(std::vector<std::string>()))
    unlink(link.c_str());
  if (rmdir(path.vgPath) != 0 && errno != ENOENT) return FAIL(kErrUnlink, "Failed to rm -rf '%s'", path.vgPath);
  return 0;
}

int LVMRemoveLV(const char *pvPath) {
  if (!pvPath) return FAIL(kErrBadParameter, "Bad parameters");
  char volume[257];
  LVM_PATH path;
  if (LVMGetLVPath(pvPath, volume, sizeof volume) < 0) return 0;
  if (LVMPathParse(volume, &path) < 0) return FAILED("szLVPath=[%s]", volume);
  for (const std::string &point : UnmountAll(Format("%ss", volume))) {  // its snapshots
    sleep(1);
    if (rmdir(point.c_str()) != 0) LOG(LOG_ERR, "Failed to rmdir(%s)", point.c_str());
  }
  for (const std::string &snapshot : Glob(Format("%ss*", volume)).value_or(std::vector<std::string>()))
    RunLvm({"/sbin/lvremove", "-f", snapshot});
  RunLvm({"/sbin/lvremove", "-f", volume});
  RunLvm({"/sbin/vgremove", "-f", path.vgPath});
  RunLvm({"/sbin/pvremove", "-f", pvPath});
  return 0;
}
