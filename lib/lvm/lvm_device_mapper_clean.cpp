/*
 * Clears away what removed storage groups left below /dev. Folders of groups that no registered
 * space lies on go first, then mapper nodes without a table. IsLive has the last word in both
 * passes, so that nothing leading to a running volume is removed. Failed removals are logged but
 * don't change the result.
 */
#include "common/common.h"

#include <tebosdk/space.h>

#include "common/owned.h"
#include "lvm/lvm_internal.h"

namespace {

constexpr int kMostGroups = 2047;

void RemoveFolder(const std::string &path) {
  const auto links = Glob(path + "/*");
  // The list of spaces may be lost while they are in use.
  if (!links || std::any_of(links->begin(), links->end(), IsLive)) return;
  LOG(LOG_ERR, "Remove [%s]", path.c_str());
  if (!RemoveVgFolder(path)) LOG(LOG_ERR, "Fail to rmdir [%s]", path.c_str());
}

// The groups that the registered storage spaces lie on; nothing when the registry can't be read.
std::optional<std::vector<std::string>> KnownGroups() {
  Owned<SPACE_INFO, TEBOSpaceInfoFree> spaces;
  if (TEBOSpaceMapFileParse("/tmp/space/space_mapping.xml", Out(spaces)) < 0) return std::nullopt;
  std::vector<std::string> groups;
  // A space without a group adds nothing to the list.
  for (const SPACE_INFO *space = spaces.get(); space; space = space->next)
    if (space->vg) groups.emplace_back(space->vg->path);
  return groups;
}

// Nodes whose mapping is gone.
void RemoveStaleNodes(const std::string &pattern) {
  for (const std::string &node : Glob(pattern).value_or(std::vector<std::string>())) {
    const ToolOutput table = RunForOutput({"/sbin/dmsetup", "table", node});
    // If dmsetup can't be run for one node, the rest of this pattern is given up.
    if (table.status < 0) return LOG(LOG_ERR, "Fail to popen cmd [dmsetup table %s]", node.c_str());
    if (!table.text.empty() || IsLive(node)) continue;
    LOG(LOG_ERR, "Remove [%s]", node.c_str());
    if (unlink(node.c_str()) != 0) LOG(LOG_ERR, "Fail to remove [%s]", node.c_str());
  }
}

}  // namespace

int LVMDeviceMapperClean() {
  const AsRoot root;
  const auto known = KnownGroups();
  // Without the registry every group would look unknown, so nothing is touched.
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
