#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserDbCheckExist(USER_DB *db, const char *nameUpper, char *realName, size_t size) {
  if (INVALID(!db || !nameUpper || (realName && size == 0) || strchr(nameUpper, '\\'))) return 0;
  const auto line = CacheGet(db->name, nameUpper);
  if (!line) {
    if (TLIBCErrGet() != kErrKeyAbsent) return FAILED_BY("TLIBCBdbGet(%s) failed", nameUpper), 0;
    return RECORD(kErrNoSuchUser), 0;
  }
  if (!realName) return 1;
  *realName = '\0';
  if (line->find(':') == std::string::npos) return RECORD(kErrMalformed), 0;
  const std::string_view name = AccountName(*line);
  if (name.size() >= size) return RECORD(kErrFailure), 0;
  return CopyText(realName, size, name);
}
