#include "common/common.h"

#include "group/group_internal.h"

namespace {

// "administrators" keeps its name and gid, "users" changes in no way.
int JudgeReserved(const TEBOGROUP &old, const char *oldNameUpper, const std::string &key, const TEBOGROUP &group) {
  if (!TEBOGroupIsReservedLocalGid(old.gid) || old.gid == 102) return 0;
  if (key != oldNameUpper) return FAIL(kErrReservedGroup, "Reserved group %s can't be renamed.", old.szName);
  if (group.gid != old.gid) return FAIL(kErrReservedGroup, "Gid of reserved group %s can't be changed.", old.szName);
  if (key == "USERS") return FAIL(kErrReservedGroup, "Default group %s can't be modified.", "users");
  return 0;
}

// Stores a group in place of an old one; either may be absent. All records or none.
int Store(GROUP_DB *db, const TEBOGROUP *old, const TEBOGROUP *group, const std::string &line) {
  std::vector<CacheChange> changes;
  std::string describedName;  // as the file of descriptions has it
  std::optional<std::string> description;
  if (old) {
    const auto key = AccountKey(old->szName);
    if (!key) return -1;
    if (const auto text = CacheGet(db->description, *key)) {
      const size_t colon = text->find(':');
      if (group && colon == std::string::npos) return RECORD(kErrMalformed);
      if (group) description = group->szName + text->substr(colon);
      describedName = AccountName(*text);
    } else if (TLIBCErrGet() != kErrKeyAbsent) {
      return FAILED_BY("TLIBCBdbGet failed");
    }
    changes = {{db->gid, IdKey(old->gid), {}}, {db->name, *key, {}}, {db->description, *key, {}}};
  }
  if (group) {
    const auto key = AccountKey(group->szName);
    if (!key) return -1;
    changes.push_back({db->name, *key, line});
    changes.push_back({db->gid, IdKey(group->gid), *key});
    if (description) changes.push_back({db->description, *key, *description});
  }
  if (kGroupCaches.MarkChanged(db) < 0 || ChangeCaches(changes) < 0) return -1;
  ChangeNameList(changes, db->name, db->gid);
  db->changes->lines[kGroupLines].Set(old ? old->szName : "", group ? std::optional(line) : std::nullopt);
  if (!describedName.empty()) db->changes->lines[kGroupDescLines].Set(describedName, description);
  return 0;
}

}  // namespace

int TEBOGroupDbSet(GROUP_DB *db, const char *oldNameUpper, const TEBOGROUP *group) {
  const AsRoot root;
  if (INVALID(!db || !group || !group->szName || TEBOGetAuthType(group->szName) != AUTH_LOCAL)) return -1;
  const auto key = AccountKey(group->szName);
  if (!key) return -1;
  Group old;
  if (oldNameUpper && TEBOGroupDbGet(db, oldNameUpper, Out(old)) < 0)
    return FAILED_BY("TEBOGroupDbGet(%s) failed", oldNameUpper);
  if (!MayBeCalled(old.get(), group->szName)) return RECORD(kErrBadGroupName);
  if (old && JudgeReserved(*old, oldNameUpper, *key, *group) < 0) return -1;
  if ((!old || *key != oldNameUpper) && TEBOGroupDbCheckExist(db, key->c_str(), nullptr, 0))
    return RECORD(kErrGroupExists);
  std::string line = Format("%s:x:%u:", group->szName, group->gid);
  for (char **member = group->rgszMember; *member; member++) {
    if (!IsFieldText(*member, ":,")) return FAIL(kErrBadParameter, "A member of %s can't be stored", group->szName);
    line.append(member == group->rgszMember ? "" : ",").append(*member);
  }
  return Store(db, old.get(), group, line);
}

int TEBOGroupDbDelete(GROUP_DB *db, const char *nameUpper) {
  const AsRoot root;
  if (INVALID(!db || !nameUpper || TEBOGetAuthType(nameUpper) != AUTH_LOCAL)) return -1;
  Group old;
  if (TEBOGroupDbGet(db, nameUpper, Out(old)) < 0) return FAILED_BY("TEBOGroupDbGet(%s) failed", nameUpper);
  if (TEBOGroupIsReservedLocalGid(old->gid) && old->gid != 102) return RECORD(kErrReservedGroup);
  return Store(db, old.get(), nullptr, {});
}
