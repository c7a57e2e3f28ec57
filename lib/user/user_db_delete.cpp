#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserDbDelete(USER_DB *db, USER_SECRET_DB *secrets, const char *nameUpper) {
  const AsRoot root;
  if (INVALID(!db || !secrets || !nameUpper || TEBOGetAuthType(nameUpper) != AUTH_LOCAL)) return -1;
  const auto line = CacheGet(db->name, nameUpper);
  if (!line) return TLIBCErrGet() == kErrKeyAbsent ? RECORD(kErrNoSuchUser) : Failure();
  const Heap<passwd> old(TEBOUserUnpackPasswd(line->c_str()));
  if (!old) return FAILED_BY("TEBOUserUnpackPasswd for %s failed", nameUpper);
  if (IsReservedUid(old->pw_uid)) return RECORD(kErrReservedUser);
  return StoreUser(db, secrets, old.get(), nullptr, {});
}
