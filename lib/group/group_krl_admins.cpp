#include "common/common.h"

#include <tebosdk/wins.h>

#include "group/group_internal.h"

namespace {

constexpr char kKrl[] = "KRL";

bool HasId(const Heap<uint32_t> &ids, uint32_t id) {
  const uint32_t *each = ids.get();
  while (each && *each && *each != id) each++;
  return each && *each;
}

// The administrators whom central management adds: 1, 0 when there are none, or -1. Either place may be NULL.
int GetKrlAdmins(bool local, uint32_t **uids, uint32_t **gids, Place caller = Here()) {
  if (KeyValue(kSettings, "join_pxm_krl") != "yes") return 0;
  const int known = local ? TLIBGroupExtraAdminGet(kKrl, uids, gids, nullptr, nullptr)
                          : TLIBGroupExtraAdminGet(kKrl, nullptr, nullptr, uids, gids);
  if (known < 0)
    LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TLIBGroupExtraAdminGet(category=%s) failed", kKrl);
  return known;
}

}  // namespace

int IsExtraAdmin(const char *user, bool local) {
  Heap<uint32_t> uids, gids;
  const int known = GetKrlAdmins(local, Out(uids), Out(gids));
  if (known <= 0) return known;
  uint32_t uid;
  if (TEBOUserGetUGID(user, &uid, nullptr) < 0) return FAILED_BY("TEBOUserGetUGID(%s) failed", user);
  if (HasId(uids, uid)) return 1;
  const auto own = GidsOfUser(user);
  if (!own) return -1;
  return std::any_of(own->begin(), own->end(), [&](gid_t gid) { return HasId(gids, gid); });
}

int IsExtraAdminGid(uint32_t gid, bool local) {
  Heap<uint32_t> gids;
  const int known = GetKrlAdmins(local, nullptr, Out(gids));
  return known <= 0 ? known : HasId(gids, gid);
}

int TLIBGroupKrlAdminGetNames(int local, PTLIBSZLIST *users, PTLIBSZLIST *groups, int realNames) {
  const AsRoot root;
  if (INVALID((users && !*users) || (groups && !*groups))) return -1;
  Heap<uint32_t> uids, gids;
  const int known = GetKrlAdmins(local, Out(uids), Out(gids));
  if (known <= 0) return known;

  const bool asStored = realNames && !local && TEBOWinsIsJoined();
  for (const uint32_t *uid = uids.get(); users && *uid; uid++) {
    Owned<TEBOUSER, TEBOUserFree> user;
    if (TEBOUserGetByUID(*uid, Out(user)) < 0) continue;
    char name[493];
    if (asStored && TLIBUserRealNameGet(user->szName, name, sizeof name) < 0)
      LOG(LOG_ERR, "Failed to get real name of '%s'", user->szName);
    else if (TLIBCSzListPush(users, asStored ? name : user->szName) < 0)
      return -1;
  }
  for (const uint32_t *gid = gids.get(); groups && *gid; gid++) {
    Group group;
    if (TEBOGroupGetByGID(*gid, Out(group)) == 0 && TLIBCSzListPush(groups, group->szName) < 0) return -1;
  }
  return 1;
}
