#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserDbInsert(USER_DB *db, USER_SECRET_DB *secrets, TEBOUSER *user) {
  const AsRoot root;
  return InsertUser(db, secrets, user, nullptr);
}

int InsertUser(USER_DB *db, USER_SECRET_DB *secrets, const TEBOUSER *user, const StoredPassword *hashed) {
  if (INVALID(!db || !secrets || !user || !user->szName || TEBOGetAuthType(user->szName) != AUTH_LOCAL)) return -1;
  if (!TLIBUserNameIsValid(user->szName)) return RECORD(kErrBadUserName);
  const auto key = AccountKey(user->szName);
  if (!key) return -1;
  if (TEBOUserDbCheckExist(db, key->c_str(), nullptr, 0)) return RECORD(kErrUserExists);
  const spwd entry = {.sp_min = user->fNoChangePasswd ? 100000 : 0,
                      .sp_max = 99999,
                      .sp_warn = 7,
                      .sp_inact = -1,
                      .sp_expire = user->expire};
  const WholeUser whole(*user);
  const auto password = hashed ? *hashed : HashPassword(whole.record.szPasswd);
  const auto lines = password ? LinesWithNewPassword(whole.record, entry, *password) : std::nullopt;
  return lines ? StoreUser(db, secrets, nullptr, user, *lines) : -1;
}
