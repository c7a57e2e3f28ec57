#include <unordered_set>

#include "common/account_batch.h"
#include "common/account_folders.h"
#include "common/plugin_event.h"
#include "common/privileges.h"
#include "common/renamed_accounts.h"
#include "group/group_internal.h"

namespace {

// A refused name's code; 0 when it may be the name of a group to be deleted.
int Judge(const char *name, std::unordered_set<std::string> &seen) {
  if (!name || !*name || TEBOGetAuthType(name) != AUTH_LOCAL) return kErrBadParameter;
  if (strcasecmp(name, "users") == 0 || strcasecmp(name, kAdministrators) == 0) return kErrReservedGroup;
  const auto key = AccountKey(name);
  if (!key) return TLIBCErrGet();
  return seen.insert(*key).second ? 0 : kErrGroupTwice;
}

int DeleteGroup(GROUP_DB *db, const char *name, Group &group) {
  const auto key = AccountKey(name);
  if (!key) return -1;
  if (TEBOGroupDbGet(db, key->c_str(), Out(group)) < 0) return FAILED_BY("TEBOGroupDbGet(%s) failed", name);
  if (TEBOGroupDbDelete(db, key->c_str()) < 0) return FAILED_BY("TEBOGroupDbDelete(%s) failed", name);
  return 0;
}

// By the gid: the name is gone.
int DeleteRules(uint32_t gid) {
  const PrivilegeDb db;
  const PrivilegeRules rules(TLIBAppPrivDListAlloc());
  if (!db || !rules || TLIBAppPrivRuleGet(db.Get(), APPPRIV_GROUP, gid, nullptr, 0, rules.get()) < 0) return -1;
  return TLIBCDListCount(rules.get()) > 0 ? TLIBAppPrivRuleDelPure(rules.get(), db.Get()) : 0;
}

// Rights that were left would be those of the next group with the name or the gid.
int DeleteRights(const AccountBatch &batch, const std::vector<Group> &groups) {
  int result = 0;
  for (int i = 0; i < batch.Count(); i++) {
    if (!batch.Has(i)) continue;
    const TEBOGROUP &group = *groups[static_cast<size_t>(i)];
    if (DeleteRules(group.gid) < 0) result = FAILED_BY("Failed to delete the privileges of %s", group.szName);
  }
  return FollowInShares() == 0 ? result : -1;
}

int DeleteAll(const char *const *names, AccountBatch &batch, std::vector<Group> &groups) {
  const FileLock lock(kAllAccounts | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return -1;
  const AccountFilesLock files;
  if (!files) return -1;
  FollowInShares();  // what an interrupted change has left
  const Owned<GROUP_DB, TEBOGroupDbClose> db(TEBOGroupDbOpen());
  if (!db) return RECORD(kErrOpen);
  const auto remove = [&](int i) { return DeleteGroup(db.get(), names[i], groups[static_cast<size_t>(i)]); };
  return batch.Run(remove, [&] { return TEBOGroupDbDump(db.get()); }) == 0 ? DeleteRights(batch, groups) : -1;
}

int SetFacts(PTLIBPLUGIN run, int result, const char *const *names, const AccountBatch &batch,
             const std::vector<Group> &groups) {
  const int count = batch.Count();
  std::vector<const char *> stored(groups.size());
  std::transform(groups.begin(), groups.end(), stored.begin(),
                 [](const Group &group) { return group ? group->szName : ""; });
  int failed = TLIBPluginSetArgByInt(run, "NITEMS", count) | TLIBPluginSetArgByArray(run, "GROUP_NAME", names, count) |
               TLIBPluginSetArgByArray(run, "GROUP_REAL_NAME", stored.data(), count) |
               TLIBPluginSetArgByTeboErrArray(run, "GROUP_OP_RESULT", batch.Codes(), count) |
               TLIBPluginSetArgByInt(run, "RESULT", result);
  for (int i = 0; i < count; i++) {
    const Group &group = groups[static_cast<size_t>(i)];
    failed |=
        TLIBPluginSetArg(run, Format("GID_%d", i + 1).c_str(), std::to_string(group ? group->gid : UINT32_MAX).c_str());
  }
  return failed;
}

}  // namespace

int TEBOGroupDelete(const char *const *names, int count) {
  const AsRoot root;
  if (INVALID(!names || count < 0)) return -1;
  if (count == 0) return 0;
  Owned<TLIBCMRESULT, TLIBCMResultFree> results(TLIBCMResultAlloc());
  AccountBatch batch(Out(results), count);
  if (!batch) return -1;
  std::unordered_set<std::string> seen;
  for (int i = 0; i < count; i++)
    if (const int code = Judge(names[i], seen)) {
      RECORD(code);
      batch.Refuse(i, code);
    }
  if (batch.IsEmpty()) return -1;

  std::vector<Group> groups(static_cast<size_t>(count));
  const auto facts = [&](PTLIBPLUGIN run, int result) { return SetFacts(run, result, names, batch, groups); };
  return ChangeWithPlugins("group", "group_delete", facts, [&] {
    const int result = DeleteAll(names, batch, groups);
    for (int i = 0; i < count; i++)
      if (batch.Has(i) && batch.Codes()[i] == 0)
        RemoveAccountFolders("@" + std::string(groups[static_cast<size_t>(i)]->szName));
    return result;
  });
}
