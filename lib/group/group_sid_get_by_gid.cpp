#include "common/account_sids.h"
#include "group/group_internal.h"

namespace {

bool HasLocalSid(unsigned gid) { return gid == 100 || (gid >= kFirstGid && gid <= kLastGid); }

}  // namespace

int TEBOGroupSidGetByGid(uint32_t gid, char *sid, size_t size) {
  if (INVALID(!sid || size == 0)) return -1;
  const auto found = HasLocalSid(gid) ? std::string(kLocalSid) + std::to_string(gid)
                                      : AskWinbind({"-G", std::to_string(gid)}, kErrNoSid);
  if (!found) return -1;
  return CopyText(sid, size, *found) ? 0 : FAIL(kErrFailure, "No room for the identifier of group %u", gid);
}

int TEBOGroupGidGetBySid(const char *sid, uint32_t *gid) {
  if (INVALID(!sid || !gid)) return -1;
  LOG(LOG_DEBUG, "sid=%s", sid);
  std::string_view number = sid;
  const bool local = number.starts_with(kLocalSid);
  std::optional<std::string> answer;
  if (local)
    number.remove_prefix(kLocalSid.size());
  else if (!(answer = AskWinbind({"-Y", sid}, kErrNoGidAnswer)))
    return -1;
  else
    number = *answer;
  const auto found = ParseNumber<uint32_t>(number);
  if (!found) return RECORD(kErrMalformed);
  if (local && !HasLocalSid(*found)) return RECORD(kErrReservedGroup);
  if (*found == 0) return RECORD(kErrNoSuchGroup);
  *gid = *found;
  return 0;
}
