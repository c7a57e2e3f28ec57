#include <tebosdk/quota.h>
#include <tebosdk/share.h>
#include <tebosdk/volume.h>

#include "common/account_folders.h"
#include "common/draft.h"
#include "common/tree.h"
#include "user/user_internal.h"

std::string TakeHomesAway(const std::vector<std::string> &names) {
  const KeepRecord keep;
  const Owned<TEBOSHARE, TEBOShareFree> share = [] {
    Owned<TEBOSHARE, TEBOShareFree> homes;
    if (TEBOShareGet("homes", Out(homes)) < 0 && TLIBCErrGet() != kErrNoSuchShare)
      FAILED_BY("TEBOShareGet(%s) failed", "homes");
    return homes;
  }();
  char folder[PATH_MAX];
  if (!share) return {};
  if (TEBOShareTmpPathGet(share->szPath, folder, sizeof folder) < 0)
    return FAILED_BY("Fail to tmp dir path from [%s]", share->szPath), std::string();
  std::string trash = std::string(folder) + "/@del_users_home_XXXXXX";  // everybody may write there
  const Fd homes = Open(share->szPath, O_PATH | O_DIRECTORY);
  const Fd target = homes && mkdtemp(trash.data()) ? Open(trash.c_str(), O_PATH | O_DIRECTORY | O_NOFOLLOW) : Fd();
  if (!target) return FAIL(kErrMakeFolder, "Create %s failed (%m)", trash.c_str()), std::string();
  for (const std::string &name : names) {
    const std::string home = std::string(share->szPath) + '/' + name;
    if (!IsEntryName(name)) continue;
    // What is mounted there is somebody's disk or server: the home stays with it.
    if (TEBOFSISORemoteUnmount(home.c_str(), kMountedByUsers, 1) < 0 || TEBOFSHasMountPoint(home.c_str()) != 0)
      LOG(LOG_ERR, "%s stays: something is mounted there", home.c_str());
    else if (RenameToNew(homes.Get(), name, target.Get(), name) != 0 && errno != ENOENT)
      LOG(LOG_ERR, "Move user %s home folder failed (%m)", name.c_str());
  }
  return trash;
}

void RemoveLeftovers(const std::string &name) {
  const KeepRecord keep;
  if (!IsEntryName(name)) return;
  const Fd root = Open("/", O_RDONLY | O_DIRECTORY);
  std::vector<std::string> folders = {kPreferences, "/tmp/PXMTaskMgr"};
  for (const FolderEntry &entry : ListFolder(root.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with("volume")) folders.push_back(entry.name + "/@tmp/webfm/FBSearch");
  for (const std::string &path : folders)
    if (const Fd folder = OpenBelow(root.Get(), path)) RemoveTree(folder.Get(), name);
}

void RemoveLimits(const std::vector<uint32_t> &uids) {
  constexpr float kNone = 0;
  const Owned<MOUNT_VOL_INFO, TEBOMountVolInfoFree> volumes(TEBOMountVolInfoEnum(0, 1));
  for (const MOUNT_VOL_INFO *volume = volumes.get(); volume; volume = volume->next) {
    if (!volume->writable || volume->fsType == FS_BTRFS || volume->fsType == FS_ZFS) continue;
    for (const uint32_t uid : uids)
      if (TEBOQuotaSetByUID(uid, volume->device, &kNone, 0) < 0 && TLIBCErrGet() != kErrQuotaOff)
        FAILED_BY("Failed to clean quota of uid %u on %s", uid, volume->device);
    TEBOQuotaSync(0, volume->device);
  }
}
