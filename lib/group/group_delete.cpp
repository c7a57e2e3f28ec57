#include "common/common.h"

#include <unordered_set>

#include "common/accounts/account_batch.h"
#include "common/accounts/account_chores.h"
#include "common/plugin_event.h"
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

int DeleteGroup(GROUP_DB *db, const char *name, uint32_t gidBefore, Group &group) {
  const auto key = AccountKey(name);
  if (!key) return -1;
  Group found;
  if (TEBOGroupDbGet(db, key->c_str(), Out(found)) < 0) return FAILED_BY("TEBOGroupDbGet(%s) failed", name);
  if (IsAnotherNow(*found, gidBefore)) return FAIL(kErrNoSuchGroup, "Another group is called %s now", name);
  group = std::move(found);
  if (TEBOGroupDbDelete(db, key->c_str()) < 0) return FAILED_BY("TEBOGroupDbDelete(%s) failed", name);
  return 0;
}

int DeleteAll(const char *const *names, const std::vector<uint32_t> &gids, AccountBatch &batch,
              std::vector<Group> &groups) {
  const AccountsLock lock;
  if (!lock) return -1;
  const Owned<GROUP_DB, TEBOGroupDbClose> db(TEBOGroupDbOpen());
  if (!db) return RECORD(kErrOpen);
  const auto remove = [&](int i) {
    const auto item = static_cast<size_t>(i);
    return DeleteGroup(db.get(), names[i], gids[item], groups[item]);
  };
  const auto write = [&] {
    for (int i = 0; i < batch.Count(); i++)
      if (const Group &group = groups[static_cast<size_t>(i)]; batch.Has(i))
        for (const char *step : {"folders", "group rights"})
          db->changes->chores.push_back(AccountChore(step, std::string("@") + group->szName, "", group->gid));
    return TEBOGroupDbDump(db.get());
  };
  return batch.Run(remove, write) == 0 ? FollowAccounts() : -1;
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

  std::vector<uint32_t> gids(static_cast<size_t>(count), UINT32_MAX);
  for (int i = 0; i < count; i++)
    if (batch.Has(i)) gids[static_cast<size_t>(i)] = GidBefore(names[i]);
  std::vector<Group> groups(static_cast<size_t>(count));
  const auto facts = [&](PTLIBPLUGIN run, int result) { return SetFacts(run, result, names, batch, groups); };
  return ChangeWithPlugins("group", "group_delete", facts, [&] { return DeleteAll(names, gids, batch, groups); });
}
