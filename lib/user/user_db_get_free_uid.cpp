#include "user/user_internal.h"

int TEBOUserDbGetFreeUid(USER_DB *db, uint32_t *uid) {
  if (INVALID(!db || !uid)) return -1;
  const auto found = FreeId(db->uid, kCurrentUid, kFirstUid, kLastUid, kErrNoFreeUid);
  if (!found) return -1;
  *uid = *found;
  return 0;
}
