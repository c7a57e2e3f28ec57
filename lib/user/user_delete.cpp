#include "common/common.h"

#include <set>

#include <tebosdk/backup.h>
#include <tebosdk/quota.h>

#include "common/accounts/account_batch.h"
#include "common/accounts/backup_accounts.h"
#include "common/plugin_event.h"
#include "user/user_internal.h"

namespace {

struct LeavingUser {
  const char *name;
  User user;  // as it is stored
};

class UserDelete {
 public:
  UserDelete(AccountBatch &batch, char **names) : batch_(batch) {
    for (int i = 0; i < batch.Count(); i++) items_.push_back({names[i], nullptr});
  }

  // Before plug-ins hear of it.
  int Judge() {
    std::set<std::string> seen;
    for (int i = 0; i < batch_.Count(); i++)
      if (const int code = Refusal(items_[static_cast<size_t>(i)].name, seen)) batch_.Refuse(i, code);
    if (batch_.IsEmpty() || JudgeAdministrators(Leaving()) < 0) return -1;
    int result = 0;
    for (int i = 0; i < batch_.Count(); i++) {
      auto &[name, user] = items_[static_cast<size_t>(i)];
      if (TEBOUserGet(name, Out(user)) == 0) continue;
      result = FAILED_BY("There is no user %s", name ? name : "");
      if (batch_.Has(i)) batch_.Refuse(i, TLIBCErrGet());
    }
    return result;
  }

  int SetPluginArgs(PTLIBPLUGIN run, int result) const {
    std::vector<const char *> names, storedNames;
    int failed = TLIBPluginSetArgByInt(run, "NITEMS", batch_.Count()) | TLIBPluginSetArgByInt(run, "RESULT", result);
    for (const LeavingUser &item : items_) {
      names.push_back(item.name);
      storedNames.push_back(item.user->szName);
      failed |= TLIBPluginSetArg(run, Format("UID_%zu", names.size()).c_str(), std::to_string(item.user->uid).c_str());
      failed |= TLIBPluginSetArg(run, Format("GID_%zu", names.size()).c_str(), std::to_string(item.user->gid).c_str());
    }
    return failed | TLIBPluginSetArgByArray(run, "USER_NAME", names.data(), batch_.Count()) |
           TLIBPluginSetArgByArray(run, "USER_REAL_NAME", storedNames.data(), batch_.Count()) |
           TLIBPluginSetArgByTeboErrArray(run, "USER_OP_RESULT", batch_.Codes(), batch_.Count());
  }

  int Change() {
    const AsRoot root;
    for (const std::string &name : Leaving()) UnmountFromHome(name.c_str());
    WaitForSamba();
    std::vector<ConnectedUser> leaving;
    for (int i = 0; i < batch_.Count(); i++)
      if (const TEBOUSER &user = *items_[static_cast<size_t>(i)].user; batch_.Has(i))
        leaving.push_back({user.szName, user.uid});
    ConnectionsToEnd connections(std::move(leaving));
    int result;
    {
      const AccountsLock lock;
      if (!lock) return -1;
      if (JudgeAdministrators(Leaving()) < 0 || RemoveAccounts() < 0) return -1;
      result = FollowAccounts();
      if (result < 0) batch_.NoteFailure();
    }
    connections.End();
    RemoveDeletedHomes();
    for (const std::string &name : Leaving())
      if (TEBONetBkpIsAuthUser(name.c_str())) CloseBackupConnections();
    ReloadVpn();
    return result;
  }

 private:
  static int Refusal(const char *name, std::set<std::string> &seen) {
    if (!name || !*name || TEBOGetAuthType(name) != AUTH_LOCAL) return kErrBadParameter;
    for (const char *builtIn : {"root", "admin", "nobody", "anonymous"})
      if (strcasecmp(name, builtIn) == 0) return kErrReservedUser;
    const auto key = AccountKey(name);
    if (!key) return TLIBCErrGet();
    return seen.insert(*key).second ? 0 : kErrUserTwice;
  }

  // The names of those who are neither refused nor stay for another reason: as they are stored, once that is known.
  std::vector<std::string> Leaving() const {
    std::vector<std::string> names;
    for (int i = 0; i < batch_.Count(); i++) {
      const LeavingUser &item = items_[static_cast<size_t>(i)];
      if (batch_.Has(i)) names.emplace_back(item.user ? item.user->szName : item.name);
    }
    return names;
  }

  int RemoveAccounts() {
    const UsersToChange users;
    if (!users) return FAIL(kErrOpen, "The accounts can't be opened");
    return batch_.Run(
        [&](int i) -> int {
          auto &[name, user] = items_[static_cast<size_t>(i)];
          const auto key = AccountKey(name);
          User now;
          if (key && TEBOUserDbGet(users.db.get(), key->c_str(), Out(now), 0) == 0 && now->uid != user->uid)
            return FAIL(kErrNoSuchUser, "%s is somebody else by now", name);
          if (now && TEBOUserDbDelete(users.db.get(), users.secrets.get(), key->c_str()) == 0) {
            user = std::move(now);
            return 0;
          }
          return FAILED_BY("TEBOUserDbDelete(%s) failed", name);
        },
        [&] {
          for (int i = 0; i < batch_.Count(); i++)
            if (batch_.Has(i)) Note(*items_[static_cast<size_t>(i)].user, users.db->changes->chores);
          return TEBOUserDbDump(users.db.get(), users.secrets.get());
        });
  }

  // What a deleted user leaves would belong to the next user who gets the same name or number.
  static void Note(const TEBOUSER &user, Chores &chores) {
    for (const char *step : {"home", "folders", "rights"})
      chores.push_back(AccountChore(step, user.szName, "", user.uid));
    if (TEBOSupportQUOTA()) chores.push_back(AccountChore("limits", user.szName, "", user.uid));
    if (HasVpn()) chores.push_back(AccountChore("vpn", user.szName, ""));
    FollowInBackups(user.szName, "", nullptr, nullptr, chores);
  }

  AccountBatch &batch_;
  std::vector<LeavingUser> items_;
};

}  // namespace

int TEBOUserDelete(char **names, int count, PTLIBCMRESULT *results) {
  const AsRoot root;
  if (INVALID(!names || count < 0 || !results || !*results)) return -1;
  if (count == 0) return 0;
  AccountBatch batch(results, count);
  if (!batch) return -1;
  UserDelete users(batch, names);
  if (users.Judge() < 0) return -1;
  return ChangeWithPlugins(
      "user", "user_delete", [&](PTLIBPLUGIN run, int result) { return users.SetPluginArgs(run, result); },
      [&] { return users.Change(); });
}
