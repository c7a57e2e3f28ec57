#include "common/common.h"

#include "common/directory/sids.h"
#include "user/user_internal.h"

static constexpr SidKind kUsers = {.isLocal = [](unsigned uid) { return uid >= kFirstUid && uid <= kLastUid; },
                                   .idToSid = "-U",
                                   .sidToId = "-S",
                                   .noSid = kErrNoUidAnswer,
                                   .noId = kErrNoUidAnswer,
                                   .notLocal = kErrReservedUser,
                                   .noSuchAccount = kErrNoSuchUser};

int TEBOUserSidGetByUid(uint32_t uid, char *sid, size_t size) {
  const AsRoot root;
  if (INVALID(!sid || size == 0)) return -1;
  return SidOfId(kUsers, uid, sid, size);
}

int TEBOUserUidGetBySid(const char *sid, uint32_t *uid) {
  const AsRoot root;
  if (INVALID(!sid || !uid)) return -1;
  return IdOfSid(kUsers, sid, uid);
}
