// What follows renamed and deleted accounts, step by step.
#include "common/common.h"

#include <set>

#include <tebosdk/quota.h>
#include <tebosdk/share.h>

#include "base/change.h"
#include "common/accounts/account_chores.h"
#include "common/accounts/account_folders.h"
#include "common/accounts/extra_admins.h"
#include "common/accounts/privileges.h"
#include "common/background.h"
#include "common/draft.h"
#include "common/samba/shares_to_read.h"
#include "common/tree.h"
#include "common/volumes/volumes.h"
#include "user/user_internal.h"

namespace {

// A chore has the old name in [1] and the new one in [2], which is empty for a deleted account.
// All replacements go out in one call, so the chores are done together or all stay.
int ChangeLists(Chores &chores) {
  StringHash replacements;
  for (const Chore &each : chores) {
    const auto key = AccountKey(each[1]);
    if (!key || !replacements.Set(*key, each[2])) return -1;
  }
  if (TEBOUserModifySmbConf(replacements.get) < 0)
    return FAILED_BY("The lists of shares have accounts by their old names");
  chores.clear();
  return 0;
}

// A home loses its name before it is deleted, which takes long: see RemoveDeletedHomes.
bool TakeHomeAway(const Fd &homes, const std::string &path, const std::string &name) {
  // What is mounted there is somebody's disk or server, and that one may not answer.
  if (TEBOFSHasMountPoint((path + '/' + name).c_str()) != 0) return false;
  // The entry itself is looked at, not what a link points to. If it is gone already, as when this
  // step is repeated, the chore counts as done.
  struct stat status;
  if (fstatat(homes.Get(), name.c_str(), &status, AT_SYMLINK_NOFOLLOW) != 0) return errno == ENOENT;
  char folder[PATH_MAX];
  if (TEBOShareTmpPathGet(path.c_str(), folder, sizeof folder) < 0) return false;
  std::string trash = std::string(folder) + '/' + kDeletedHome + "XXXXXX";  // everybody may write there
  if (!mkdtemp(trash.data())) return false;
  // A folder may be renamed onto an empty one, so the home takes the place of the folder that
  // mkdtemp has just made under a unique name.
  if (renameat(homes.Get(), name.c_str(), AT_FDCWD, trash.c_str()) == 0) return true;
  rmdir(trash.c_str());
  // A file or a link can't replace a folder, so it is deleted on the spot. A real folder that
  // couldn't be moved stays where it is, and so does its chore.
  return !S_ISDIR(status.st_mode) && unlinkat(homes.Get(), name.c_str(), 0) == 0;
}

// True when the home is moved or there is none by the old name. An empty folder with the new name
// gives way to it. One with files stays, and the old home goes inside: from "ann" to "bob" it ends
// up as bob/ann.
bool MoveHome(const Fd &homes, const std::string &from, const std::string &to) {
  const auto move = [&](int folder, const std::string &name) {
    return RenameToNew(homes.Get(), from, folder, name) == 0 || errno == ENOENT;
  };
  if (move(homes.Get(), to)) return true;
  if (errno != EEXIST) return false;
  if (unlinkat(homes.Get(), to.c_str(), AT_REMOVEDIR) == 0) return move(homes.Get(), to);
  const Fd begun = OpenBelow(homes.Get(), to);  // the user got a new home before this was done: the old one goes there
  return begun && move(begun.Get(), from);
}

// True means that the chore is done with, also where no home can be made: for a name that can't be
// a key or a folder, or a user who no longer exists. Other failures keep the chore. The folder is
// spelled as in the user's record, not as in the chore.
bool MakeNewHome(const std::string &homes, USER_DB *users, const std::string &name) {
  const auto key = AccountKey(name);
  User user;
  if (!key || !IsEntryName(name)) return true;
  if (TEBOUserDbGet(users, key->c_str(), Out(user), 0) < 0) return TLIBCErrGet() == kErrNoSuchUser;
  return MakeHome((homes + '/' + user->szName).c_str(), user->uid, user->gid) == 0;
}

// An empty [1] asks for a new home, an empty [2] for removal, and both names for a move. What
// succeeds is taken out of `chores`.
int FollowInHomes(Chores &chores) {
  const HomesFolder homes;
  std::optional<UsersToRead> users;
  // Without a homes folder there is nothing to follow. If it is only away, the chores are kept.
  if (!homes.IsAway() && !homes.Folder()) chores.clear();
  const auto isOld = [](const Chore &each) { return !each[1].empty(); };
  // Must be found out before the erasing below, which takes away the very chores that changed
  // something.
  const bool changesOld = std::any_of(chores.begin(), chores.end(), isOld);
  if (homes.Folder())
    std::erase_if(chores, [&](const Chore &each) {
      const std::string &from = each[1], &to = each[2];
      if (!from.empty())
        return !IsEntryName(from) ||
               (to.empty() ? TakeHomeAway(homes.Folder(), homes.Path(), from) : MoveHome(homes.Folder(), from, to));
      const KeepRecord keep;
      // The user database is opened for the first new home only, and then serves the others.
      if (!users) users.emplace();
      return *users && MakeNewHome(homes.Path(), users->Get(), to);
    });
  // The note is on another disk than the homes: it mustn't forget what a power failure would undo.
  const Fd changed = changesOld ? Open(homes.Path().c_str(), O_RDONLY | O_DIRECTORY) : Fd();
  if (changed && fsync(changed.Get()) != 0) LOG(LOG_ERR, "Failed to sync %s, errno=%m", homes.Path().c_str());
  // Only a missed move is an error. A home that couldn't be removed or made stays in `chores`,
  // though the step returns 0.
  const bool isMissed =
      std::any_of(chores.begin(), chores.end(), [](const Chore &each) { return !each[1].empty() && !each[2].empty(); });
  return isMissed ? FAIL(kErrMove, "Failed to move home folders") : 0;
}

// Preferences take the new name, tasks and searches only go.
int FollowInFolders(Chores &chores) {
  const KeepRecord keep;
  const Fd root = Open("/", O_RDONLY | O_DIRECTORY);
  std::vector<std::string> folders = {"/tmp/PXMTaskMgr"};
  for (const FolderEntry &entry : ListFolder(root.Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with("volume")) folders.push_back(entry.name + "/@tmp/webfm/FBSearch");
  const Fd preferences = Open(kPreferences, O_PATH | O_DIRECTORY);
  std::erase_if(chores, [&](const Chore &each) {
    struct stat old;
    // A name that can't be a single folder entry is dropped, since it would be used as a path
    // below.
    if (!IsEntryName(each[1])) return true;
    if (each[2].empty())
      for (const std::string &path : folders)
        if (const Fd folder = OpenBelow(root.Get(), path)) RemoveTree(folder.Get(), each[1]);
    // This has to come before the removal of what is under the new name. When the step is repeated
    // after the rename, the old entry is gone, and the preferences just moved would be deleted
    // otherwise.
    if (!preferences || fstatat(preferences.Get(), each[1].c_str(), &old, AT_SYMLINK_NOFOLLOW) != 0) return true;
    // Nobody has had the new name: what is there was left behind.
    return RemoveTree(preferences.Get(), each[2].empty() ? each[1] : each[2]) == 0 &&
           (each[2].empty() || renameat(preferences.Get(), each[1].c_str(), preferences.Get(), each[2].c_str()) == 0);
  });
  return 0;
}

// By the number: the name is gone.
uint32_t IdIn(const Chore &chore) { return ParseNumber<uint32_t>(chore[3]).value_or(0); }

template <int kType>
int ReplaceAdmin(const Chore &chore, uint32_t id) {
  return ReplaceLocalAdmin(kType == APPPRIV_USER ? "local_uid" : "local_gid", IdIn(chore), id);
}

// The chores are cleared only after both the administrators and the rules are done. If either
// fails, all of them stay, and the next run goes through the whole list again.
int DeleteRights(Chores &chores) {
  std::vector<uint32_t> uids;
  for (const Chore &each : chores) {
    if (ReplaceAdmin<APPPRIV_USER>(each, 0) < 0) return -1;
    uids.push_back(IdIn(each));
  }
  if (TLIBAppPrivUidDel(uids.data(), static_cast<int>(uids.size())) < 0) return FAILED_BY("TLIBAppPrivUidDel failed");
  chores.clear();
  return 0;
}

template <int kType>
int MoveRights(Chores &chores) {
  // One account at a time, each erased only when its administrator entry and its rules have moved.
  // A failure keeps this chore and those behind it. One whose new number can't be read is dropped.
  while (!chores.empty()) {
    const auto id = ParseNumber<uint32_t>(chores.front()[2]);
    if (id && (ReplaceAdmin<kType>(chores.front(), *id) < 0 || MoveRules(kType, IdIn(chores.front()), *id) < 0))
      return -1;
    chores.erase(chores.begin());
  }
  return 0;
}

int DeleteGroupRights(Chores &chores) {
  for (const Chore &each : chores)
    if (ReplaceAdmin<APPPRIV_GROUP>(each, 0) < 0) return -1;
  const PrivilegeDb db;
  if (!db) return -1;
  // A group without rules is done at once. If its rules can't be read or deleted, its chore stays,
  // while the other groups go on.
  std::erase_if(chores, [&db](const Chore &each) {
    const PrivilegeRules rules(TLIBAppPrivDListAlloc());
    return rules && TLIBAppPrivRuleGet(db.Get(), APPPRIV_GROUP, IdIn(each), nullptr, 0, rules.get()) == 0 &&
           (TLIBCDListCount(rules.get()) == 0 || TLIBAppPrivRuleDelPure(rules.get(), db.Get()) == 0);
  });
  return chores.empty() ? 0 : FAILED_BY("Failed to delete the privileges of groups");
}

constexpr float kNoLimit = 0;

int RemoveLimit(const Chore &chore, const char *device) { return TEBOQuotaSetByUID(IdIn(chore), device, &kNoLimit, 0); }

// The new number gets the limit before the old one loses it, so a failure in between leaves both
// limited, and a repetition sets the same value again. Where the old number had no limit, the new
// one keeps what it has.
int MoveLimit(const Chore &chore, const char *device) {
  TEBO_QUOTA old{};
  const auto now = ParseNumber<uint32_t>(chore[2]);
  if (!now || TEBOQuotaGetByUID(IdIn(chore), device, &old) < 0) return now ? -1 : 0;
  if (old.quota == kNoLimit) return 0;
  return TEBOQuotaSetByUID(*now, device, &old.quota, 0) < 0 ? -1 : RemoveLimit(chore, device);
}

// On each volume that has limits.
template <int (*kChange)(const Chore &chore, const char *device)>
int ChangeLimits(Chores &chores) {
  const KeepRecord keep;
  const auto volumes = ReadVolumes();
  if (!volumes) return -1;
  for (const MOUNT_VOL_INFO *volume = volumes->get(); volume; volume = volume->next) {
    if (!volume->writable || volume->fsType == FS_BTRFS || volume->fsType == FS_ZFS) continue;
    for (const Chore &each : chores)
      if (kChange(each, volume->device) < 0 && TLIBCErrGet() != kErrQuotaOff)
        FAILED_BY("Failed to change quota of uid %u on %s", IdIn(each), volume->device);
    TEBOQuotaSync(0, volume->device);
  }
  // Cleared even if a volume failed, which is only logged. Just an unreadable list of volumes
  // keeps the chores.
  chores.clear();
  return 0;
}

// What the chores say doesn't matter here: one call serves them all.
int ChangeShells(Chores &chores) {
  if (RightShells() < 0) return -1;
  chores.clear();
  return 0;
}

// The names are those under which chores are noted: what FollowInLists notes as "lists" comes to
// ChangeLists. A name changed here must change there, too.
constexpr ChoreStep kSteps[] = {{"shells", ChangeShells},
                                {"lists", ChangeLists},
                                {"home", FollowInHomes},
                                {"folders", FollowInFolders},
                                {"new uid", MoveRights<APPPRIV_USER>},
                                {"new gid", MoveRights<APPPRIV_GROUP>},
                                {"rights", DeleteRights},
                                {"group rights", DeleteGroupRights},
                                {"limits", ChangeLimits<RemoveLimit>},
                                {"new limits", ChangeLimits<MoveLimit>},
                                {kNewOwner, ForgetGivenHomes},
                                {"vpn", SetVpnPrivileges},
                                {"backup", SetBackupAccounts}};

}  // namespace

// Notes how the lists must change, in an order in which no new name meets an old one still
// waiting. If ann becomes bob and bob becomes ann, with an empty mark, the chores are ann to /bob,
// bob to ann, and at the end /bob to bob. Without the detour both accounts would be bob after the
// first step.
int FollowInLists(const LineChanges &accounts, const std::string &mark, Chores &chores) {
  struct NewName {
    std::string old, now, oldKey, nowKey;
  };
  std::vector<NewName> renamed;
  std::set<std::string> listed;  // old names that the lists still have
  for (const auto &[name, line] : accounts.All()) {
    const std::string now(line ? AccountName(*line) : "");
    // An account without an old name is new, and one with the same name hasn't changed: the lists
    // needn't follow either. A deleted one has no line, so its new name is empty.
    if (name.empty() || name == now) continue;
    const auto oldKey = AccountKey(name), nowKey = AccountKey(now);
    if (!oldKey || !nowKey) return -1;
    renamed.push_back({name, now, *oldKey, *nowKey});
    listed.insert(*oldKey);
  }
  Chores last;
  for (const NewName &each : renamed) {
    // Its own old name no longer counts as taken, so a change from Bob to bob needs no detour.
    listed.erase(each.oldKey);
    // Where accounts change names with each other, one has a name meanwhile that no account can have.
    const std::string now = each.now.empty() ? "" : mark + each.now;
    const std::string first = listed.contains(each.nowKey) ? Format("%s/%s", mark.c_str(), each.now.c_str()) : now;
    chores.push_back(AccountChore("lists", mark + each.old, first));
    if (first != now) last.push_back(AccountChore("lists", first, now));
  }
  chores.insert(chores.end(), last.begin(), last.end());
  return 0;
}

// The chores wait until the account files themselves are finished; if that fails, none is done.
int FollowAccounts(Place caller) { return FinishAccountFiles(caller) ? DoChores(kAccountChores, kSteps, caller) : -1; }

static void FinishKilledChange(Fd accountFiles) {
  AccountFilesLock::TakeOver(std::move(accountFiles));
  {
    // This lock ends with the block, before FinishAccounts takes the files for itself.
    const AccountFilesLock files;
    if (!files || !FinishAccountFiles()) return;
  }
  FinishAccounts();
}

// Of deleted users. Where nobody waits for that, another process does it, unless one is at work already.
static void RemoveHomes(bool areAwaited) {
  const KeepRecord keep;
  Share share;
  char folder[PATH_MAX];
  if (TEBOShareGet("homes", Out(share)) < 0 || !IsFolder(share->szPath) ||
      TEBOShareTmpPathGet(share->szPath, folder, sizeof folder) < 0)
    return;
  std::vector<std::string> homes;
  for (const FolderEntry &entry :
       ListFolder(Open(folder, O_RDONLY | O_DIRECTORY | O_NOFOLLOW).Get()).value_or(std::vector<FolderEntry>()))
    if (entry.name.starts_with(kDeletedHome)) homes.push_back(std::string(folder) + '/' + entry.name);
  const auto remove = [&] {
    const ChangeLock turn("/run/deleted_homes", 0);
    // Where somebody waits, the homes are removed even without the lock, since the caller relies
    // on them being gone on return.
    if (!areAwaited && turn.Code()) return;
    for (const std::string &home : homes) RemoveTree(home);
  };
  if (areAwaited)
    remove();
  else if (!homes.empty())
    InBackground(remove);
}

// The watcher comes first, then the files, then the accounts. If a lock isn't had, the constructor
// returns early and nothing is followed up.
AccountsLock::AccountsLock(Place caller) {
  bool isNew;
  const Fd &accountFiles = AccountFilesLock::Open(&isNew);
  watcher_.emplace(accountFiles, isNew, FinishKilledChange);
  files_.emplace(15, caller);
  if (!*files_) return;
  // A caller may hold the accounts already when it comes here, and wait for the files.
  constexpr unsigned kAll = LOCK_USER | LOCK_GROUP | LOCK_SHARE | TLIBC_LOCK_EXCLUSIVE;
  // Tries again for up to 15 seconds and lends the files out between tries, so that a holder of
  // the accounts who waits for them can finish. Keeping them would block both.
  for (Deadline end(15); !accounts_.emplace(kAll, 1);) {
    if (end.IsOver()) {
      FAIL_AT(caller, kErrLock, "The accounts are locked");
      return;
    }
    if (!files_->LendOut(15, caller)) return;
  }
  const KeepRecord keep;
  // Asked before FollowAccounts, which may finish the chores. Only what an earlier change left
  // calls for the two steps at the end.
  const bool isLeft = access(kAccountChores, F_OK) == 0;
  FollowAccounts(caller);
  if (!isLeft) return;
  RemoveHomes(false);
  GiveLeftHomes();
}

int FinishAccounts(Place caller) {
  const AsRoot root;
  FinishLeftShares();
  // The lock is taken just for what its constructor does, and is given back at the end of this
  // statement. Without noted chores it isn't taken at all.
  const int result = access(kAccountChores, F_OK) != 0 || AccountsLock(caller) ? 0 : -1;
  // Also without chores, as homes may still lie in the temporary folder from a removal that was
  // cut short.
  RemoveHomes(false);
  return result;
}

// In doubt the answer is yes: when the notes can't be read or the name has no key. An empty name
// matches no chore by name.
bool IsSomethingLeftOf(const std::string &name, unsigned id) {
  const auto chores = NotedChores(kAccountChores);
  const auto key = AccountKey(name);
  const auto isOfName = [&](const Chore &each) { return !name.empty() && AccountKey(each[1]) == key; };
  return !chores || !key || std::any_of(chores->begin(), chores->end(), isOfName) || HasChoreOf(*chores, id);
}

void RemoveDeletedHomes() { RemoveHomes(true); }
