#include "common/common.h"

#include "group/group_internal.h"

int TEBOGroupDbCheckExist(GROUP_DB *db, const char *nameUpper, char *realName, size_t size) {
  if (INVALID(!db || !nameUpper || (realName && size == 0) || strchr(nameUpper, '\\'))) return 0;
  const auto line = CacheGet(db->name, nameUpper);
  if (!line && TLIBCErrGet() == kErrKeyAbsent) return RECORD(kErrNoSuchGroup), 0;
  if (!line) return FAILED_BY("TLIBCBdbGet failed"), 0;
  if (!realName) return 1;
  *realName = '\0';
  if (line->find(':') == std::string::npos) return RECORD(kErrMalformed), 0;
  const std::string_view name = AccountName(*line);
  if (name.size() >= size) return RECORD(kErrFailure), 0;
  return CopyText(realName, size, name);
}
