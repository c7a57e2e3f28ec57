// Copies of what a change to port definitions may touch.
#include "common/common.h"

#include "common/services/ports_in_force.h"
#include "common/tree.h"
#include "serviceport/serviceport_internal.h"

namespace {

constexpr int kCopied = SERVICE_PORT_FILE | SERVICE_PORT_FIREWALL | SERVICE_PORT_ROUTER;

bool IsSound(const TEBO_SERVICE_CONF_SET_INFO *change) {
  return change && change->updates & (kCopied | SERVICE_PORT_SETTINGS) &&
         (!(change->updates & SERVICE_PORT_FILE) || change->folder & (SERVICE_PORT_SYSTEM | SERVICE_PORT_PACKAGES));
}

std::vector<std::string> LivePaths(const TEBO_SERVICE_CONF_SET_INFO &change) {
  std::vector<std::string> paths;
  const bool isOneFolder = change.folder == SERVICE_PORT_SYSTEM || change.folder == SERVICE_PORT_PACKAGES;
  if (change.updates & SERVICE_PORT_FILE && isOneFolder) paths.emplace_back(PortFolder(change.folder));
  if (change.updates & SERVICE_PORT_FIREWALL) paths.emplace_back("/etc/firewall");
  if (change.updates & SERVICE_PORT_ROUTER) paths.emplace_back(TLIBServiceRouterBasepathGet());
  return paths;
}

std::string BackupOf(const std::string &path) { return Format("%s.tmp.%d", path.c_str(), getpid()); }

bool IsThere(const std::string &path) { return access(path.c_str(), F_OK) == 0; }

}  // namespace

int TLIBServiceConfBackup(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  if (INVALID(!IsSound(change))) return -1;
  for (const std::string &path : LivePaths(*change)) {
    // An older process of our number may have left one.
    if (RemoveTree(BackupOf(path)) == 0 && (!IsThere(path) || Run({"/bin/cp", "-a", "--", path, BackupOf(path)}) == 0))
      continue;
    FAIL(kErrCopy, "Failed to cp -rf %s %s", path.c_str(), BackupOf(path).c_str());
    const KeepRecord record;
    TLIBServiceBackupConfDelete(change);
    return -1;
  }
  return 0;
}

int TLIBServiceConfRestore(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  if (INVALID(!IsSound(change))) return -1;
  for (const std::string &path : LivePaths(*change)) {
    const std::string backup = BackupOf(path);
    if (!IsThere(backup)) continue;
    // At every moment there is one of the two.
    if (renameat2(AT_FDCWD, backup.c_str(), AT_FDCWD, path.c_str(), RENAME_EXCHANGE) != 0 &&
        rename(backup.c_str(), path.c_str()) != 0)
      return FAIL(kErrMove, "Failed to mv -f %s %s, errno=%m", backup.c_str(), path.c_str());
    RemoveTree(backup);
  }
  const KeepRecord record;
  if (change->restart == 2) PutPortsInForce();
  return 0;
}

int TLIBServiceBackupConfDelete(const TEBO_SERVICE_CONF_SET_INFO *change) {
  const AsRoot root;
  if (INVALID(!IsSound(change))) return -1;
  int result = 0;
  for (const std::string &path : LivePaths(*change))
    if (RemoveTree(BackupOf(path)) < 0) result = -1;
  return result;
}
