/*
 * Homes of directory users are on a share of their own exactly when one setting exists, and its
 * value is the share's name.
 */
#include "common/common.h"

#include "home/home_internal.h"

int TEBOServiceRemoteHomeCheck(int authTypes, char *share, int size) {
  const AsRoot root;
  if (INVALID(!(authTypes & (AUTH_LOCAL | AUTH_DOMAIN | AUTH_LDAP))) || INVALID(share && size < 1)) return 0;
  // A mask with local users in it gives 0, even if others are asked for too.
  if (authTypes & AUTH_LOCAL) return RECORD(kErrNotSupported), 0;
  const auto name = KeyValue(kSettings, kRemoteHomes);
  if (name && share) CopyText(share, static_cast<size_t>(size), *name);
  return name.has_value();
}

int TEBOServiceRemoteHomeCheckAll(char *share, int size) {
  return TEBOServiceRemoteHomeCheck(AUTH_DOMAIN | AUTH_LDAP, share, size);
}
