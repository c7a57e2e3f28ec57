#include "common/common.h"

#include <tebosdk/external.h>

#include "common/accounts/backup_accounts.h"
#include "common/plugin_event.h"
#include "user/user_facts.h"
#include "user/user_internal.h"

namespace {

// 32 hexadecimal digits, or as many "X" for none.
bool IsSmbHash(std::string_view text) {
  return text.size() == 32 && (std::all_of(text.begin(), text.end(), [](unsigned char c) { return isxdigit(c); }) ||
                               text.find_first_not_of('X') == std::string_view::npos);
}

struct ImportedUser {
  const TEBOUSER *user;
  const char *hash, *lm, *nt;
  std::string name{};  // as it is stored
  bool passwordChanges = false;
};

int Import(const UsersToChange &users, ImportedUser &item) {
  if (!IsCryptHash(item.hash) || !IsSmbHash(item.lm) || !IsSmbHash(item.nt))
    return FAIL(kErrBadParameter, "The stored password for %s is malformed", item.user->szName);
  const auto key = AccountKey(item.user->szName);
  User user;
  Heap<char> texts;
  if (!key || TEBOUserDbGet(users.db.get(), key->c_str(), Out(user), 0) < 0) return -1;
  item.name = user->szName;
  const auto shadow = ShadowToChange(users.db.get(), users.secrets.get(), key->c_str(), user->szName, texts);
  item.passwordChanges = !shadow || strcmp(shadow->sp_pwdp, item.hash) != 0;
  return ImportPassword(users.db.get(), users.secrets.get(), key->c_str(), user.get(), {item.hash, item.lm, item.nt});
}

// Notes whom the backup server is to shut out or let in again.
int StorePasswords(AccountBatch &batch, std::vector<ImportedUser> &items, bool *changesBackups) {
  const UsersToChange users;
  if (!users) return FAIL(kErrOpen, "The accounts can't be opened");
  return batch.Run(
      [&](int i) {
        if (Import(users, items[static_cast<size_t>(i)]) < 0) batch.Refuse(i, kErrCommand);
        return 0;
      },
      [&] {
        Chores &chores = users.db->changes->chores;
        for (size_t i = 0; i < items.size(); i++)
          if (batch.Has(i)) FollowInBackups(items[i].name, items[i].name, nullptr, users.db.get(), chores);
        *changesBackups = !chores.empty();
        return TEBOUserDbDump(users.db.get(), users.secrets.get());
      });
}

int ImportPasswords(AccountBatch &batch, std::vector<ImportedUser> &items) {
  bool changesBackups = false;
  int result = 0;
  WaitForSamba();
  {
    const AccountsLock lock;
    if (!lock || StorePasswords(batch, items, &changesBackups) < 0) return -1;
    if (changesBackups) result = FollowAccounts();
  }
  if (changesBackups) CloseBackupConnections();
  return result;
}

}  // namespace

int TLIBUserImportPasswd(TEBOUSER **users, char **hashes, char **lm, char **nt, int count) {
  const AsRoot root;
  if (INVALID(!users || !hashes || !lm || !nt || count <= 0)) return -1;
  Owned<TLIBCMRESULT, TLIBCMResultFree> results(TLIBCMResultAlloc());
  AccountBatch batch(Out(results), count);
  if (!batch) return -1;
  std::vector<ImportedUser> items;
  for (int i = 0; i < count; i++) {
    items.push_back({users[i], hashes[i], lm[i], nt[i]});
    if (!users[i] || !users[i]->szName || !hashes[i] || !lm[i] || !nt[i]) batch.Refuse(i, 0);
  }
  const int result = ChangeWithPlugins(
      "user", "user_set",
      [&](PTLIBPLUGIN run, int made) {
        return SetUserFacts(run, made, batch, items, [](const auto &, const auto &) {});
      },
      [&] { return ImportPasswords(batch, items); });
  const KeepRecord keep;
  TLIBHwevdNotify(kAccountsChanged);
  return result;
}
