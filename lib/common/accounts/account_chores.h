// What belongs to accounts beside the account files, such as homes and rights. It is found by name and number: a later
// account of the same name would inherit what is left. Callers hold the locks of all accounts and shares.
#pragma once

#include <optional>

#include "common/accounts/account_cache.h"
#include "common/change_watcher.h"

inline constexpr char kAccountChores[] = "/etc/.tebouser.chores";

// A renamed account, or one that goes: then it has no new name. Names of groups stand behind an "@".
inline Chore AccountChore(const char *step, const std::string &oldName, const std::string &name, unsigned id = 0) {
  return {step, oldName, name, std::to_string(id)};
}

inline bool HasChoreOf(const Chores &chores, unsigned id) {
  return std::any_of(chores.begin(), chores.end(), [&](const Chore &each) { return each[3] == std::to_string(id); });
}

// What becomes of the accounts' names in the lists of shares. Those of groups begin with a mark. 0, or -1 recorded.
int FollowInLists(const LineChanges &accounts, const std::string &mark, Chores &chores);

int FollowAccounts(Place caller = Here());  // does what is noted: 0, or -1 recorded

// The locks for a change of accounts, or of shares by what accounts say, taken in such an order that no process waits for
// long while it holds one that others need. What an interrupted change has left is done first. When a process is killed
// while it holds them, its watcher completes the change before any other program gets the account files: that would build
// on half of it. Callers act as root already (`const AsRoot root;`).
class AccountsLock {
 public:
  explicit AccountsLock(Place caller = Here());
  explicit operator bool() const { return accounts_ && *accounts_; }  // false: recorded

 private:
  std::optional<ChangeWatcher> watcher_;
  std::optional<AccountFilesLock> files_;
  std::optional<FileLock> accounts_;
};

// For callers who have no locks: does what changes of accounts and shares that were cut off have left, such as the last ones
// before the machine went down. 0, or -1 recorded.
int FinishAccounts(Place caller = Here());

// Whether something is left of an older account of this name or number.
bool IsSomethingLeftOf(const std::string &name, unsigned id = UINT32_MAX);
