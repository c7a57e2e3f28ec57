#include "common/common.h"

#include "common/volumes/folder_clients.h"

#include <tebosdk/share.h>

#include "base/deadline.h"
#include "common/accounts/homes.h"
#include "common/folders.h"
#include "common/kernel/nfs_server.h"
#include "common/samba/sections.h"
#include "common/volumes/folder_views.h"
#include "common/volumes/mapped_share.h"
#include "common/volumes/mount_users.h"

namespace {

int AddSection(const TEBOSHARE *share, void *argument) {
  auto &[folder, sections] = *static_cast<std::pair<std::string, std::vector<std::string>> *>(argument);
  if (IsAtOrBelow(share->szPath, folder)) sections.push_back(SectionName(share->szName));
  return SHARE_SKIP;
}

// An export that clients may write to, of a folder above one that has left its name, or of one that hasn't.
std::string FindExport(const std::vector<NfsExport> &exports, const std::vector<FolderView> &views, bool hasLeft) {
  for (const NfsExport &each : exports)
    for (const FolderView &view : views)
      if (each.isWritable && IsAtOrBelow(view.path, each.path) && !(hasLeft && each.path == view.path))
        return each.path;
  return "";
}

// NFS clients of a folder that has left its name are refused from now on. Those of one above it go on, also in files that are
// deleted: the export that they use, empty when none does.
std::string EndNfsClients(const std::string &folder, const std::string &now) {
  const FolderViews views(now);
  const auto find = [&](const std::vector<NfsExport> &exports) {
    return FindExport(exports, views.here, now != folder);
  };
  const std::string used = find(ReadUsedExports()), known = used.empty() ? find(ReadExports()) : used;
  for (const Deadline end(10);;) {
    ForgetUsedExports();
    if (known.empty()) return "";
    Pause(2'000'000);  // who is at work comes back, and who is gone doesn't
    const auto hasWriters = HasNfsWriters(views.device);
    // Where nobody can tell, who was there in the last half hour may have files open.
    const std::string busy = !hasWriters ? used : *hasWriters ? known : find(ReadUsedExports());
    if (busy.empty() || end.IsOver()) return busy;
  }
}

void EndSambaClients(const std::string &folder) {
  std::pair<std::string, std::vector<std::string>> shares = {folder, {}};
  const TEBOSHARE_FILTER filter = {AddSection, &shares};
  StringList none;
  if (TLIBCFileExist(kShareDb) && TLIBShareEnum(&none.get, &filter) < 0)
    LOG(LOG_ERR, "Failed to look for shares at %s", folder.c_str());
  if (IsHomes(folder)) shares.second.push_back("home");  // each user's own
  CloseSections(shares.second);
}

}  // namespace

bool EndClients(const std::string &folder, const std::string &now) {
  EndSambaClients(folder);
  if (const std::string used = EndNfsClients(folder, now); !used.empty())
    return LOG(LOG_ERR, "%s is in use by NFS clients of %s", folder.c_str(), used.c_str()), false;
  for (const Deadline end(10);; Pause(100'000)) {
    const std::string user = FindFolderUser(folder, now);
    if (user.empty()) return true;
    if (end.IsOver()) return LOG(LOG_ERR, "%s is in use by %s", folder.c_str(), user.c_str()), false;
  }
}

int RefuseUsedFolder(const std::string &folder, Place caller) {
  const std::string user = FindFolderUser(folder, folder, true);
  return user.empty() ? 0 : FAIL_AT(caller, kErrUnmount, "%s is in use by %s", folder.c_str(), user.c_str());
}
