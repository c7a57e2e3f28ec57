#include "common/common.h"

#include "common/directory/domain_names.h"
#include "user/user_internal.h"

int TLIBUserRealNameGet(const char *name, char *realName, size_t size) {
  if (INVALID(!name || !realName || size == 0)) return -1;
  if (TEBOGetAuthType(name) == AUTH_DOMAIN) return StoredDomainName("user", name, realName, size);
  const auto key = AccountKey(name);
  if (!key) return -1;
  const UsersToRead users;
  if (!users) return -1;
  if (TEBOUserDbCheckExist(users.Get(), key->c_str(), realName, size)) return 0;
  *realName = '\0';
  return -1;
}
