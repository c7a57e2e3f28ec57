#include "common/common.h"

#include "user/user_internal.h"

int TEBOUserIsReservedLocalUid(uint32_t uid) {
  return uid < 1025 || (uid == 1025 && TLIBUserCheckGuestSupport() == 1) || uid == 50000;
}
