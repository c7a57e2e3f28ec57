#include "common/common.h"

#include <set>

#include <tebosdk/external.h>

#include "common/accounts/backup_accounts.h"
#include "common/plugin_event.h"
#include "user/user_facts.h"
#include "user/user_internal.h"

namespace {

constexpr gid_t kDefaultGroup = 100;

// One account of a batch, and what plug-ins are told of it.
struct Item {
  const char *oldName;  // NULL for a new one
  TEBOUSER *user;
  std::optional<uint32_t> uid;  // of the account that had the old name when the call began
  std::optional<StoredPassword> hashed;
  std::string storedName;  // of the account that is changed
  unsigned storedUid = 0;
  const char *expireState = nullptr;
  bool passwordChanges = false;

  bool IsRenamed() const { return !storedName.empty() && storedName != user->szName; }
  // NULL when the account keeps its password.
  const char *NewPassword() const {
    if (oldName && !passwordChanges) return nullptr;
    return user->szPasswd ? user->szPasswd : "";
  }
};

class UserSet {
 public:
  UserSet(AccountBatch &batch, char *const *oldNames, TEBOUSER *const *users, bool onlyShells)
      : batch_(batch), onlyShells_(onlyShells) {
    for (int i = 0; i < batch.Count(); i++) items_.push_back({oldNames[i], users[i], {}, {}, {}});
    const KeepRecord keep;
    const UsersToRead known;
    for (Item &item : items_) {
      const auto key = item.oldName && known ? AccountKey(item.oldName) : std::nullopt;
      User user;
      if (key && TEBOUserDbGet(known.Get(), key->c_str(), Out(user), 0) == 0) item.uid = user->uid;
    }
  }

  int SetPluginArgs(PTLIBPLUGIN run, int result) const {
    return SetUserFacts(run, result, batch_, items_, [](const Item &item, const auto &set) {
      set("UID", std::to_string(item.user->uid));
      if (item.oldName) set("ORIGIN_USER_NAME", item.oldName);
      if (item.expireState) set("EXPIRE_STATE", item.expireState);
      set("USER_EXPIRE", std::to_string(item.user->expire));
    });
  }

  int Change() {
    const AsRoot root;
    if (onlyShells_) {
      const AccountsLock lock;
      return lock ? batch_.Run([](int) { return 0; }, [] { return RightShells(); }) : -1;
    }
    const auto isMoved = [](const Item &item) { return item.oldName && strcmp(item.oldName, item.user->szName) != 0; };
    // A home of an earlier user goes first: where homes move, it is still there.
    const auto needsHomes = [&](const Item &item) {
      return isMoved(item) || (!item.oldName && IsSomethingLeftOf(item.user->szName));
    };
    if (std::any_of(items_.begin(), items_.end(), needsHomes)) WaitForHomes();
    for (const Item &item : items_)
      if (isMoved(item)) UnmountFromHome(item.oldName);
    HashPasswords();
    WaitForSamba();
    ConnectionsToEnd connections(UsersWhoLose());
    if (ChangeAccounts() < 0) return -1;
    homes_.reset();
    connections.End();
    for (const NewNumber &each : numbers_)
      if (GiveBelongings(each) < 0) batch_.NoteFailure();
    if (!numbers_.empty()) FinishAccounts();
    if (changesBackups_) CloseBackupConnections();
    return batch_.Succeeded() ? 0 : -1;
  }

 private:
  // Their accounts end, or they get other numbers.
  std::vector<ConnectedUser> UsersWhoLose() const {
    std::vector<ConnectedUser> users;
    for (const Item &item : items_)
      if (const TEBOUSER &user = *item.user;
          item.uid && (TEBOUserIsExpired(user.expire) || (user.uid != *item.uid && user.uid != UINT32_MAX)))
        users.push_back({item.oldName, *item.uid});
    return users;
  }

  // What can't be used is refused later, with the other reasons.
  void HashPasswords() {
    const KeepRecord keep;
    for (Item &item : items_) {
      const char *const password = item.user->szPasswd ? item.user->szPasswd : "";
      if (!item.oldName || !IsMadeByCrypt(password)) item.hashed = HashPassword(password);
    }
  }

  int ChangeAccounts() {
    const AccountsLock lock;
    if (!lock) return -1;
    std::vector<std::string> ending;
    for (const Item &item : items_)
      if (item.oldName && TEBOUserIsExpired(item.user->expire)) ending.emplace_back(item.oldName);
    if (JudgeAdministrators(ending) < 0 || Store() < 0) return -1;
    if (follows_ && FollowAccounts() < 0) batch_.NoteFailure();
    return 0;
  }

  int Store() {
    const UsersToChange users;
    if (!users) return FAIL(kErrOpen, "The accounts can't be opened");
    return batch_.Run(
        [&](int i) -> int {
          Item &item = items_[static_cast<size_t>(i)];
          const auto set = item.oldName ? &UserSet::Update : &UserSet::Insert;
          return (this->*set)(users.db.get(), users.secrets.get(), item) == 0
                     ? 0
                     : FAILED_BY("Failed to set %s", item.user->szName);
        },
        [&] {
          Chores &chores = users.db->changes->chores;
          for (size_t i = 0; i < items_.size(); i++)
            if (batch_.Has(i)) Note(items_[i], users.db.get());
          if (!changesBackups_) ShutEndedOutOfBackups(users.db.get(), chores);
          follows_ = !chores.empty();
          return TEBOUserDbDump(users.db.get(), users.secrets.get());
        });
  }

  // What follows in all that knows a user by name.
  void Note(const Item &item, USER_DB *db) {
    Chores &chores = db->changes->chores;
    const char *name = item.user->szName;
    if (!item.oldName && HomesAreOn()) chores.push_back(AccountChore("home", "", name));
    if (item.oldName && item.storedUid != item.user->uid) {
      const std::string old = std::to_string(item.storedUid), now = std::to_string(item.user->uid);
      for (const char *step : {"new uid", "new limits", kNewOwner})
        chores.push_back(AccountChore(step, old, now, item.storedUid));
      numbers_.push_back({item.storedUid, item.user->uid});
    }
    if (item.IsRenamed()) {
      const bool isNew = std::erase(chores, AccountChore("home", "", item.storedName)) > 0;
      for (const char *step : {"home", "folders"}) chores.push_back(AccountChore(step, item.storedName, name));
      // It is made for who he is then, when the one of his name's last user has gone.
      if (isNew) chores.push_back(AccountChore("home", "", name));
    }
    if (HasVpn() && (!item.oldName || item.IsRenamed())) chores.push_back(AccountChore("vpn", item.storedName, name));
    const size_t before = chores.size();
    FollowInBackups(item.storedName, name, item.NewPassword(), db, chores);
    changesBackups_ |= chores.size() > before;
  }

  static int TakeFreeUid(USER_DB *db, uint32_t *uid) {
    return TEBOUserDbGetFreeUid(db, uid) < 0 ? -1 : LastIdSet(db->uid, kCurrentUid, *uid);
  }

  static const StoredPassword *HashOf(const Item &item) { return item.hashed ? &*item.hashed : nullptr; }

  int Insert(USER_DB *db, USER_SECRET_DB *secrets, Item &item) {
    TEBOUSER &user = *item.user;
    const auto key = AccountKey(user.szName);
    if (!key) return RECORD(kErrBadUserName);
    if (*key == "MAILER-DAEMON" || *key == "POSTMASTER") return RECORD(kErrReservedUser);
    if (TEBOUserDbCheckExist(db, key->c_str(), nullptr, 0) || IsSomethingLeftOf(user.szName, user.uid))
      return RECORD(kErrUserExists);
    if (user.gid == UINT32_MAX) user.gid = kDefaultGroup;
    const bool isGiven = user.uid != UINT32_MAX;
    if (isGiven && KeepsFilesOf(user.uid)) return RECORD(kErrUserExists);
    if (isGiven ? !IsIdFree(db->uid, user.uid) : TakeFreeUid(db, &user.uid) < 0) return -1;
    if (InsertUser(db, secrets, &user, HashOf(item)) < 0) return -1;
    item.expireState = "unchanged";
    return 0;
  }

  int Update(USER_DB *db, USER_SECRET_DB *secrets, Item &item) {
    TEBOUSER &user = *item.user;
    const auto key = AccountKey(item.oldName);
    if (!key) return RECORD(kErrBadUserName);
    if (!changed_.insert(*key).second) return FAIL(kErrBadParameter, "Duplicated key:[%s]", key->c_str());
    User old;
    Heap<char> texts;
    if (TEBOUserDbGet(db, key->c_str(), Out(old), 0) < 0) return -1;
    if (item.uid && *item.uid != old->uid) return FAIL(kErrNoSuchUser, "%s is somebody else by now", old->szName);
    const auto shadow = ShadowToChange(db, secrets, key->c_str(), old->szName, texts);
    const int hadExpired = TEBOUserIsExpired(old->expire), expires = TEBOUserIsExpired(user.expire);
    item.expireState = hadExpired == expires ? "unchanged" : expires ? "disabled" : "enabled";
    item.passwordChanges = !user.szPasswd || !shadow || !KeepsPassword(user.szPasswd, shadow->sp_pwdp);
    if (strcmp(old->szName, user.szName) != 0 && JudgeNewName(*old, user.szName) < 0) return -1;

    if (user.gid == UINT32_MAX) user.gid = kDefaultGroup;
    if (user.uid == UINT32_MAX) {
      user.uid = old->uid;
      if (old->uid == 1022 && TakeFreeUid(db, &user.uid) < 0) return -1;
    }
    if (user.uid != old->uid && (IsSomethingLeftOf("", user.uid) || KeepsFilesOf(user.uid)))
      return RECORD(kErrUserExists);
    if (user.uid != old->uid && !IsIdFree(db->uid, user.uid)) return -1;
    TEBOUSER wanted = user;
    std::string home = HomeOf(user.szName);
    wanted.szHomeDir = home.data();
    if (UpdateUser(db, secrets, key->c_str(), &wanted, HashOf(item)) < 0) return -1;
    item.storedName = old->szName;
    item.storedUid = old->uid;
    if (item.IsRenamed()) left_.insert(old->szName);
    return 0;
  }

  // Whoever leaves a number in this call can't be given the files with it now: its next user would read them.
  bool KeepsFilesOf(unsigned uid) {
    return std::any_of(items_.begin(), items_.end(), [&](const Item &item) {
      if (item.storedName.empty() || item.storedUid != uid || item.user->uid == uid) return false;
      if (!homes_) homes_.emplace();
      return IsHomeAway(*homes_, item.storedName);
    });
  }

  // A home follows its renamed user, or the next user of the old name would have it.
  int JudgeNewName(const TEBOUSER &old, const char *name) {
    if (strcasecmp(old.szName, name) != 0 && IsSomethingLeftOf(name)) return RECORD(kErrUserExists);
    if (!homes_) homes_.emplace();
    if (homes_->IsAway()) return FAIL(kErrNoVolume, "The homes are not there: that of %s can't be renamed", old.szName);
    if (left_.contains(name) || CanMoveHome(*homes_, old.szName, name)) return 0;
    return FAIL(kErrTargetExists, "There is a home folder of %s", name);
  }

  AccountBatch &batch_;
  std::vector<Item> items_;
  const bool onlyShells_;
  std::set<std::string> changed_;  // accounts by their old names
  std::set<std::string> left_;     // names whose homes go elsewhere
  std::vector<NewNumber> numbers_;
  std::optional<HomesFolder> homes_;
  bool follows_ = false, changesBackups_ = false;
};

int ChangeUsers(char *const *oldNames, TEBOUSER *const *users, int count, PTLIBCMRESULT *results, bool onlyShells) {
  const AsRoot root;
  const auto change = [&]() -> int {
    if (INVALID(!oldNames || !users || !results || !*results || count < 0)) return -1;
    if (count == 0) return 0;
    AccountBatch batch(results, count);
    if (!batch) return -1;
    for (int i = 0; i < count; i++)
      if (INVALID(!users[i] || !users[i]->szName || !*users[i]->szName)) return -1;
    UserSet set(batch, oldNames, users, onlyShells);
    return ChangeWithPlugins(
        "user", "user_set", [&](PTLIBPLUGIN run, int result) { return set.SetPluginArgs(run, result); },
        [&] { return set.Change(); });
  };
  const int result = change();
  const KeepRecord keep;
  TLIBHwevdNotify(kAccountsChanged);
  ReloadVpn();
  return result;
}

}  // namespace

int TEBOUserSet(char **oldNames, TEBOUSER **users, int count, PTLIBCMRESULT *results) {
  return ChangeUsers(oldNames, users, count, results, false);
}

int SetShells(const std::vector<TEBOUSER *> &users) {
  std::vector<char *> names;
  names.reserve(users.size());
  for (const TEBOUSER *user : users) names.push_back(user->szName);
  Owned<TLIBCMRESULT, TLIBCMResultFree> results(TLIBCMResultAlloc());
  return ChangeUsers(names.data(), users.data(), static_cast<int>(users.size()), Out(results), true);
}

int TEBOUserSetOne(const char *oldName, TEBOUSER *user, PTLIBCMRESULT *results) {
  if (INVALID(!user || !results || !*results)) return -1;
  char *name = const_cast<char *>(oldName);
  return TEBOUserSet(&name, &user, 1, results);
}
