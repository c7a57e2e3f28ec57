// Stands in for the firmware's library of service shares.
#include <limits.h>
#include <tebosdk/copy.h>

#include "base/as_root.h"
#include "share/change_share.h"
#include "teboshare.h"

namespace {

// A process killed while it moved a share may have given up the old folder, on a volume that is there, before it stored
// the new path.
bool IsMoved(const std::string &old, const std::string &target) {
  struct stat system, volume, share;
  return stat("/", &system) == 0 && stat(old.substr(0, old.rfind('/')).c_str(), &volume) == 0 &&
         volume.st_dev != system.st_dev && lstat(old.c_str(), &share) != 0 && errno == ENOENT &&
         lstat(target.c_str(), &share) == 0 && S_ISDIR(share.st_mode);
}

// Homes are found by a link, which leads nowhere while the library moves them itself.
bool FollowWithLinks(const std::string &old, const std::string &target) {
  for (const std::string link : {"/var/services/homes", "/var/services/dirhomes"}) {
    char place[PATH_MAX] = "";
    const std::string draft = link + ".moved";
    if (readlink(link.c_str(), place, sizeof place - 1) < 0 || old != place) continue;
    unlink(draft.c_str());
    if (symlink(target.c_str(), draft.c_str()) != 0 || rename(draft.c_str(), link.c_str()) != 0) return false;
  }
  return true;
}

}  // namespace

int TEBOShareDefaultShareCreate(const char *name, const char *path) {
  if (!name || !BlTLIBIsShareName(name) || !path || *path != '/') return RECORD(TLIBC_ERR_BAD_PARAMETER);
  return ChangeShares([&](TEBOSHARE_DB *db) -> int {
    TEBOSHARE *found = nullptr;
    const bool exists = TEBOShareDBGet(db, name, &found) == 0;
    const Heap<TEBOSHARE> old(found);
    // The process that made the share may have been killed before it told Samba.
    if (exists) return TEBOShareDBDump(db) < 0 ? -1 : int{RECORD(kErrShareExists)};
    if (TEBOShareSetDestFolder(path, 1, 0777) < 0) return -1;
    const TEBOSHARE share = {.szName = name, .szPath = path, .szReadWrite = "@administrators", .browseable = 1};
    if (TEBOShareDBSet(db, nullptr, &share) < 0) return -1;
    if (TEBOShareDBDump(db) == 0) return 0;
    const int code = TLIBCErrGet();
    TEBOShareDBDelete(db, name);
    return RECORD(code);
  });
}

int TEBOShareMove(const char *name, const char *volume, uint32_t, uint32_t) {
  const AsRoot root;
  TEBOSHARE *found = nullptr;
  if (!name || !volume || TEBOShareGet(name, &found) < 0) return -1;
  const Heap<TEBOSHARE> share(found);
  if (share->status & SHARE_ENCRYPTED) return RECORD(kErrEncryptedShare);
  const std::string old = share->szPath, target = std::string(volume) + '/' + share->szName;
  constexpr TEBOCopyArgs kAsItIs = {.keepOwner = 1, .copyACL = 1};
  if (target != old && ShareMove(old.c_str(), target.c_str(), SHARE_MOVE_BOTH, &kAsItIs) < 0 && !IsMoved(old, target))
    return -1;
  if (ChangeShare(name, old, [&](TEBOSHARE &moved) { moved.szPath = target.c_str(); }) < 0) return -1;
  return FollowWithLinks(old, target) ? 0 : int{RECORD(kErrWrite)};
}
