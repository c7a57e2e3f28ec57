#include "common/common.h"

#include "common/accounts/name_service.h"
#include "group/group_internal.h"

int TEBOGroupGetLocalByGID(uint32_t gid, TEBOGROUP **group) {
  if (INVALID(!group)) return -1;
  const GroupsToRead groups;
  if (!groups) return -1;
  const auto key = CacheGet(groups->gid, IdKey(gid));
  if (!key) return TLIBCErrGet() == kErrKeyAbsent ? RECORD(kErrNoSuchGroup) : Failure();
  if (TEBOGetAuthType(key->c_str()) != AUTH_LOCAL) return RECORD(kErrNoSuchGroup);
  Group found;
  if (TEBOGroupDbGet(groups.Get(), key->c_str(), Out(found)) < 0) return -1;
  if (found->gid != gid) return RECORD(kErrNoSuchGroup);  // another one, whose name differs in case only
  TEBOGroupFree(std::exchange(*group, found.release()));
  return 0;
}

int TEBOGroupGetByGID(uint32_t gid, TEBOGROUP **group) {
  if (INVALID(!group)) return -1;
  if (TEBOGroupGetLocalByGID(gid, group) == 0) return 0;
  struct group entry;
  Heap<char> texts;
  if (FindEntry(getgrgid_r, "getgrgid_r", gid, kErrNoSuchGroup, entry, texts) < 0) return -1;
  return GroupOfEntry(entry, group);
}
