#include "common/common.h"

#include "common/accounts/name_service.h"
#include "group/group_internal.h"

int GroupOfEntry(const struct group &entry, TEBOGROUP **group) {
  return TEBOGroupAlloc(group, entry.gr_name, entry.gr_gid, entry.gr_mem);
}

int TEBOGroupGet(const char *name, TEBOGROUP **group) {
  if (INVALID(!name || !group)) return -1;
  if (TEBOGetAuthType(name) == AUTH_LOCAL) return TEBOGroupGetLocal(name, group);
  struct group entry;
  Heap<char> texts;
  if (FindEntry(getgrnam_r, "getgrnam_r", name, kErrNoSuchGroup, entry, texts) < 0) return -1;
  return GroupOfEntry(entry, group);
}

int TEBOGroupGetLocal(const char *name, TEBOGROUP **group) {
  if (INVALID(!name || !group)) return -1;
  if (TEBOGetAuthType(name) != AUTH_LOCAL) return RECORD(kErrNoSuchGroup);
  const auto key = AccountKey(name);
  if (!key) return -1;
  const GroupsToRead groups;
  return groups ? TEBOGroupDbGet(groups.Get(), key->c_str(), group) : -1;
}
