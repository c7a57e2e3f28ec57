/*
 * Looks users up by name. A local name is read from the user database under its AccountKey, any
 * other comes from the name service. The functions for numbers and expiry build on TEBOUserGet and
 * free the record themselves.
 */
#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserGet(const char *name, TEBOUSER **user) {
  if (INVALID(!name || !user)) return -1;
  return TEBOGetAuthType(name) == AUTH_LOCAL ? TEBOUserGetLocal(name, user) : TEBOUserGetNss(name, user);
}

int TEBOUserGetLocal(const char *name, TEBOUSER **user) {
  if (INVALID(!name || !user)) return -1;
  if (TEBOGetAuthType(name) != AUTH_LOCAL) return -1;
  const auto key = AccountKey(name);
  if (!key) return -1;
  const UsersToRead users;
  return users ? TEBOUserDbGet(users.Get(), key->c_str(), user, 1) : -1;
}

int TEBOUserGetUGID(const char *name, uint32_t *uid, uint32_t *gid) {
  if (INVALID(!name || (!uid && !gid))) return -1;
  User user;
  if (TEBOUserGet(name, Out(user)) < 0) return -1;
  // If either number is missing the call fails and writes nothing, even when only the other was
  // asked for.
  if (user->uid == UINT32_MAX || user->gid == UINT32_MAX) return -1;
  if (uid) *uid = user->uid;
  if (gid) *gid = user->gid;
  return 0;
}

int TEBOUserCheckExpired(const char *name) {
  User user;
  if (TEBOUserGet(name, Out(user)) < 0) return -1;
  return TEBOUserIsExpired(user->expire);
}
