#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserDbGetFreeUid(USER_DB *db, uint32_t *uid) {
  if (INVALID(!db || !uid)) return -1;
  constexpr unsigned kFirstFree = 1026;  // 1024 and 1025 are admin and guest, also where these don't exist
  const auto found = FreeId(db->uid, kCurrentUid, kFirstFree, kLastUid, kErrNoFreeUid);
  if (!found) return -1;
  *uid = *found;
  return 0;
}
