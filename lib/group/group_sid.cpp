#include "common/common.h"

#include "common/directory/sids.h"
#include "group/group_internal.h"

static constexpr SidKind kGroups = {
    .isLocal = [](unsigned gid) { return gid == 100 || (gid >= kFirstGid && gid <= kLastGid); },
    .idToSid = "-G",
    .sidToId = "-Y",
    .noSid = kErrNoSid,
    .noId = kErrNoGidAnswer,
    .notLocal = kErrReservedGroup,
    .noSuchAccount = kErrNoSuchGroup};

int TEBOGroupSidGetByGid(uint32_t gid, char *sid, size_t size) {
  const AsRoot root;
  if (INVALID(!sid || size == 0)) return -1;
  return SidOfId(kGroups, gid, sid, size);
}

int TEBOGroupGidGetBySid(const char *sid, uint32_t *gid) {
  const AsRoot root;
  if (INVALID(!sid || !gid)) return -1;
  return IdOfSid(kGroups, sid, gid);
}
