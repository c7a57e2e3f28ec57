#include "common/common.h"

#include "common/accounts/name_service.h"
#include "group/group_internal.h"

namespace {

// Winbind's part of the name service tells the gid of a group without its members, who can be tens of thousands.
std::optional<uint32_t> AskWinbindModule(const char *name) {
  using NameToSid = nss_status (*)(const char *, char **, char *, size_t, int *);
  using SidToGid = nss_status (*)(const char *, gid_t *, int *);
  const auto nameToSid = reinterpret_cast<NameToSid>(NameServiceFunction("winbind", "nametosid"));
  const auto sidToGid = reinterpret_cast<SidToGid>(NameServiceFunction("winbind", "sidtogid"));
  if (!nameToSid || !sidToGid) return std::nullopt;

  char texts[1024], *sid = nullptr;
  int error = 0;
  gid_t gid = 0;
  if (nameToSid(name, &sid, texts, sizeof texts, &error) != NSS_STATUS_SUCCESS)
    return LOG(LOG_DEBUG, "name[%s] to sid fail", name), std::nullopt;
  if (sidToGid(sid, &gid, &error) != NSS_STATUS_SUCCESS) return LOG(LOG_ERR, "sid to gid fail"), std::nullopt;
  return gid;
}

}  // namespace

int TEBOGroupGetGID(const char *name, uint32_t *gid) {
  if (INVALID(!name || !gid)) return -1;
  if (const auto known = TEBOGetAuthType(name) == AUTH_DOMAIN ? AskWinbindModule(name) : std::nullopt) {
    *gid = *known;
    return 0;
  }
  Group group;
  if (TEBOGroupGet(name, Out(group)) < 0) return -1;
  if (group->gid == UINT32_MAX) return RECORD(kErrNoSuchGroup);
  *gid = group->gid;
  return 0;
}
