#include "common/common.h"

#include "common/directory/domain_names.h"
#include "group/group_internal.h"

int TLIBGroupRealNameGet(const char *name, char *realName, size_t size) {
  if (INVALID(!name || !realName || size == 0)) return -1;
  if (TEBOGetAuthType(name) == AUTH_DOMAIN) {
    if (StoredDomainName("group", name, realName, size) == 0) return 0;
    return TLIBCErrGet() == kErrNoSuchUser ? RECORD(kErrNoSuchGroup) : Failure();
  }
  const auto key = AccountKey(name);
  if (!key) return -1;
  const GroupsToRead groups;
  if (!groups) return -1;
  if (TEBOGroupDbCheckExist(groups.Get(), key->c_str(), realName, size)) return 0;
  *realName = '\0';
  return -1;
}
