#include "common/common.h"

#include "common/volume_groups.h"
#include "lvm/lvm_internal.h"

namespace {

constexpr int kMostGroups = 2047;

void RemoveFolder(const std::string &path) {
  LOG(LOG_ERR, "Remove [%s]", path.c_str());
  if (!RemoveVgFolder(path)) LOG(LOG_ERR, "Fail to rmdir [%s]", path.c_str());
}

// Nodes whose mapping is gone.
void RemoveStaleNodes(const std::string &pattern) {
  for (const std::string &node : Glob(pattern).value_or(std::vector<std::string>())) {
    const ToolOutput table = RunForOutput({"/sbin/dmsetup", "table", node});
    if (table.status < 0) return LOG(LOG_ERR, "Fail to popen cmd [dmsetup table %s]", node.c_str());
    if (!table.text.empty()) continue;
    LOG(LOG_ERR, "Remove [%s]", node.c_str());
    if (unlink(node.c_str()) != 0) LOG(LOG_ERR, "Fail to remove [%s]", node.c_str());
  }
}

}  // namespace

int LVMDeviceMapperClean() {
  const auto known = SpaceVolumeGroups();
  if (!known) return FAILED("Failed to get space info.\n");
  for (int number = 1; number <= kMostGroups; number++) {
    const std::string path = Format("/dev/vg%d", number);
    if (TLIBCFileExist(path.c_str()) && std::find(known->begin(), known->end(), path) == known->end())
      RemoveFolder(path);
  }
  RemoveStaleNodes("/dev/mapper/vg[0-9]*-*");
  RemoveStaleNodes("/dev/mapper/cachedev_*");
  return 0;
}
