/*
 * Finds a user by number, first in the local database, where the number leads to a key and the key
 * to the record, then through getpwuid_r.
 */
#include "common/common.h"

#include "common/accounts/name_service.h"
#include "user/user_internal.h"

int TEBOUserGetLocalByUID(uint32_t uid, TEBOUSER **user) {
  if (INVALID(!user)) return -1;
  const UsersToRead users;
  if (!users) return -1;
  auto key = CacheGet(users->uid, IdKey(uid));
  if (!key) return TLIBCErrGet() == kErrKeyAbsent ? RECORD(kErrNoSuchUser) : Failure();
  if (uid == 21) key = "FTP";  // other accounts may share its number
  if (TEBOGetAuthType(key->c_str()) != AUTH_LOCAL) return RECORD(kErrNoSuchUser);
  User found;
  if (TEBOUserDbGet(users.Get(), key->c_str(), Out(found), 1) < 0) return -1;
  if (found->uid != uid && uid != 21) return RECORD(kErrNoSuchUser);  // another one, whose name differs in case only
  // Only success replaces and frees what `*user` held, so it must be null or a record on entry.
  TEBOUserFree(std::exchange(*user, found.release()));
  return 0;
}

int TEBOUserGetByUID(uint32_t uid, TEBOUSER **user) {
  if (INVALID(!user)) return -1;
  // Any local failure, not just an unknown number, leads on to the system's lookup.
  if (TEBOUserGetLocalByUID(uid, user) == 0) return 0;
  passwd entry;
  Heap<char> texts;
  if (FindEntry(getpwuid_r, "getpwuid_r", uid, kErrNoSuchUser, entry, texts) < 0) return -1;
  return UserOfEntry(entry, user);
}
