#include "common/common.h"

#include "group/group_internal.h"

int TEBOGroupDbGet(GROUP_DB *db, const char *nameUpper, TEBOGROUP **group) {
  if (INVALID(!db || !nameUpper || !group)) return -1;
  const auto line = CacheGet(db->name, nameUpper);
  if (!line && TLIBCErrGet() == kErrKeyAbsent) return RECORD(kErrNoSuchGroup);
  if (!line) return FAILED_BY("TLIBCBdbGet(%s) failed", nameUpper);
  TEBOGROUP *found = TEBOGroupUnpack(line->c_str());
  if (!found) return FAILED_BY("TEBOGroupUnpack failed");
  TEBOGroupFree(std::exchange(*group, found));
  return 0;
}

bool IsListedGroup(const std::string &name, unsigned gid) {
  const auto is = [&](const char *other) { return strcasecmp(name.c_str(), other) == 0; };
  return !TEBOGroupIsReservedLocalGid(gid) || gid == 102 || is("users") || is("administrators") || is("http");
}

int TEBOGroupDbGetByCursor(GROUP_DB *db, TEBOGROUP **group, uint32_t authType, int all) {
  if (INVALID(!db || !group)) return -1;
  void *key = nullptr, *value = nullptr;
  int keyLength = 0, valueLength = 0;
  for (;;) {
    const int result = TLIBCBdbCursorGet(db->name, 1, &key, &keyLength, &value, &valueLength);
    Group found(result == 0 ? TEBOGroupUnpack(static_cast<char *>(value)) : nullptr);
    free(std::exchange(key, nullptr));
    free(std::exchange(value, nullptr));
    if (result != 0) return TLIBCErrGet() == kErrNoMoreRecords ? -1 : RECORD(kErrNoSuchGroup);
    if (!found) return FAILED_BY("TEBOGroupUnpack failed");
    if (!(found->authType & authType)) continue;
    if (!all && found->authType == AUTH_LOCAL && !IsListedGroup(found->szName, found->gid)) continue;
    TEBOGroupFree(std::exchange(*group, found.release()));
    return 0;
  }
}
