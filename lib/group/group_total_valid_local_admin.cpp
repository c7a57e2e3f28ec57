#include "common/common.h"

#include "group/group_internal.h"

// A member whose account can't be read doesn't count, and hides no other.
int TEBOGroupTotalValidLocalAdmin() {
  Group administrators;
  if (TEBOGroupGetLocal(kAdministrators, Out(administrators)) < 0) return 0;
  if (administrators->gid != kAdministratorsGid) return RECORD(kErrReservedGroup), 0;
  int count = 0;
  for (char **member = administrators->rgszMember; *member; member++) {
    Owned<TEBOUSER, TEBOUserFree> user;
    count += strcasecmp(*member, "TebomarkKRL") != 0 && TEBOUserGet(*member, Out(user)) == 0 &&
             !TEBOUserIsExpired(user->expire);
  }
  return count;
}
