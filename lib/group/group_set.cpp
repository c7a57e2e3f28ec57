#include "common/common.h"

#include "common/accounts/account_chores.h"
#include "common/plugin_event.h"
#include "group/group_internal.h"

namespace {

constexpr char kMail[] = "smmsp";

int Change(const char *oldName, TEBOGROUP *group, uint32_t gidBefore) {
  const AccountsLock lock;
  if (!lock) return -1;
  const Owned<GROUP_DB, TEBOGroupDbClose> db(TEBOGroupDbOpen());
  const Owned<USER_DB, TEBOUserDbClose> users(TEBOUserDbOpen());
  if (!db || !users) return RECORD(kErrOpen);
  const auto oldKey = AccountKey(oldName ? oldName : "");
  Group old;
  if (!oldKey || (oldName && TEBOGroupDbGet(db.get(), oldKey->c_str(), Out(old)) < 0)) return -1;
  if (old && IsAnotherNow(*old, gidBefore)) return FAIL(kErrNoSuchGroup, "Another group is called %s now", oldName);
  if (!MayBeCalled(old.get(), group->szName)) return RECORD(kErrBadGroupName);
  const bool isNewName = !old || strcasecmp(old->szName, group->szName) != 0;
  const bool isNewGid = group->gid != UINT32_MAX && (!old || group->gid != old->gid);
  if ((isNewName && IsSomethingLeftOf(std::string("@") + group->szName)) ||
      (isNewGid && IsSomethingLeftOf("", group->gid)))
    return RECORD(kErrGroupExists);

  // Files and rights go by the gid: a group keeps it unless another one is asked for.
  uint32_t gid = group->gid;
  const bool fresh = gid == UINT32_MAX && !old;
  if (fresh && TEBOGroupDbGetFreeGid(db.get(), &gid) < 0) return -1;
  if (gid == UINT32_MAX) gid = old->gid;
  if ((!old || gid != old->gid) && !IsIdFree(db->gid, gid)) return -1;

  std::vector<std::string_view> given;
  for (char **member = group->rgszMember; member && *member; member++) {
    if (!IsFieldText(*member, ":,")) return FAIL(kErrBadParameter, "A member of %s can't be stored", group->szName);
    given.emplace_back(*member);
  }
  const std::string members = KnownMembers(given, users.get());
  const Group stored(TEBOGroupUnpack(Format("%s:x:%u:%s", group->szName, gid, members.c_str()).c_str()));
  if (!stored) return -1;

  if (TEBOGroupDbSet(db.get(), old ? oldKey->c_str() : nullptr, stored.get()) < 0)
    return FAILED("TEBOGroupDbSet failed. teboerr=0x%04X", TLIBCErrGet());
  if (gid == kAdministratorsGid)
    db->changes->chores.push_back(AccountChore("shells", std::string("@") + kAdministrators, ""));
  if (old && strcmp(old->szName, stored->szName) != 0)
    db->changes->chores.push_back(
        AccountChore("folders", std::string("@") + old->szName, std::string("@") + stored->szName));
  if (old && gid != old->gid) db->changes->chores.push_back(AccountChore("new gid", "", std::to_string(gid), old->gid));
  if (fresh && LastIdSet(db->gid, kCurrentGid, gid) < 0) return -1;
  if (TEBOGroupDbDump(db.get()) < 0) return FAILED("TEBOGroupDbDump failed. teboerr=0x%04X", TLIBCErrGet());
  group->gid = gid;
  return old && (strcmp(old->szName, group->szName) != 0 || gid != old->gid) ? FollowAccounts() : 0;
}

template <class Work>
int ChangeAndTell(const char *oldName, const char *name, const Work &work, Place caller = Here()) {
  const auto facts = [&](PTLIBPLUGIN run, int result) {
    const bool set = TLIBPluginSetArgByInt(run, "RESULT", result) == 0 &&
                     TLIBPluginSetArg(run, "ORIGIN_GROUP_NAME", oldName ? oldName : "") == 0 &&
                     TLIBPluginSetArg(run, "GROUP_NAME", name) == 0;
    return set ? 0 : -1;
  };
  return ChangeWithPlugins("group", "group_set", facts, work, caller);
}

}  // namespace

int TEBOGroupSet(const char *oldName, TEBOGROUP *group) {
  const AsRoot root;
  if (INVALID(!group || !group->szName)) return -1;
  const uint32_t gidBefore = GidBefore(oldName);
  return ChangeAndTell(oldName, group->szName, [&] {
    if (Change(oldName, group, gidBefore) < 0) return -1;
    if (group->gid != kAdministratorsGid) return 0;
    if (TLIBUserRefreshShells() < 0) return static_cast<int>(FAILED_BY("Refresh admin group shells failed."));
    return FinishAccounts();  // nobody's shell may have been wrong
  });
}

int TEBOSmmspGroupSet(const char *oldMember, const char *newMember, int operation) {
  const AsRoot root;
  enum { kAdd = 1, kReplace, kRemove };
  if (INVALID((operation == kAdd && !newMember) || (operation == kReplace && (!oldMember || !newMember)) ||
              (operation == kRemove && !oldMember)))
    return -1;
  return ChangeAndTell(kMail, kMail, [&] {
    const AccountsLock lock;  // nobody changes the members after they are read
    Group group, changed;
    if (!lock || TEBOGroupGetLocal(kMail, Out(group)) < 0) return -1;
    std::vector<const char *> members;
    for (char **member = group->rgszMember; *member; member++) {
      const bool old = oldMember && TLIBCUnicodeUTF8StrCaseCmp(*member, oldMember) == 0;
      if (!old || (operation != kReplace && operation != kRemove))
        members.push_back(*member);
      else if (operation == kReplace)
        members.push_back(newMember);
    }
    if (operation == kAdd) members.push_back(newMember);
    members.push_back(nullptr);
    if (TEBOGroupAlloc(Out(changed), kMail, group->gid, members.data()) < 0) return -1;
    return Change(kMail, changed.get(), group->gid);
  });
}
