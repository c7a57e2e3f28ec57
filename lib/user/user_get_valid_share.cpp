#include "common/common.h"

#include "common/folders.h"
#include "common/samba/shares_to_read.h"
#include "user/user_internal.h"

namespace {

// Their lists are looked into when the lock is free: accounts are locked before shares, and a directory's server may be slow.
std::optional<std::vector<Share>> ReadShares() {
  const SharesToRead shares;
  if (!shares) return std::nullopt;
  std::vector<Share> all;
  Share share;
  while (TEBOShareDBCursorGet(shares.Get(), Out(share)) == 0) all.push_back(std::move(share));
  if (TLIBCErrGet() != kErrNoMoreRecords) return FAILED_BY("TEBOShareDBCursorGet() error"), std::nullopt;
  return all;
}

bool MayUse(const char *name, const TEBOSHARE &share, bool writableOnly) {
  if (share.status & SHARE_LOCKED || TLIBIsGlusterShare(&share)) return false;
  const int privilege = TEBOShareUserPrivGet(name, &share);
  return privilege != SHARE_PRIV_NONE && !(writableOnly && privilege == SHARE_PRIV_READ) && IsFolder(share.szPath);
}

// 1 when the user has a home folder, which is made when it is missing; 0 when he gets none; -1.
int HasHome(const TEBOUSER &user) {
  char enabled[8];
  if (TLIBCFileGetKeyValue(kSettings, "userHomeEnable", enabled, sizeof enabled, 0) < 0)
    return FAILED_BY("Failed to get EnableHome info.");
  const bool isPerson = user.uid == 0 || (user.uid >= kFirstUid && user.uid != 1025);
  if (strcasecmp(enabled, "yes") != 0 || !isPerson) return 0;
  const AsRoot root;
  return IsFolder(user.szHomeDir) || MakeHome(user.szHomeDir, user.uid, user.gid) == 0 ? 1 : -1;
}

}  // namespace

PTLIBSZLIST TEBOUserGetValidShare(const char *name, int sort, int writableOnly, int withHomes) {
  const AsRoot root;
  if (INVALID(!name)) return nullptr;
  User user;
  if (TEBOUserGet(name, Out(user)) < 0) return FAILED_BY("Failed to get user (%s)", name);
  StringList names;
  const auto shares = ReadShares();
  if (!names || !shares) return nullptr;
  for (const Share &share : *shares)
    if ((withHomes || strcasecmp(share->szName, "homes") != 0) && MayUse(name, *share, writableOnly) &&
        !names.Push(share->szName))
      return nullptr;
  const int home = HasHome(*user);
  if (home < 0 || (home && !names.Push("home"))) return nullptr;
  if (sort) TLIBCSzListSortItems(names.get, 0x10);
  return std::exchange(names.get, nullptr);
}
