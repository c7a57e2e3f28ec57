#include "common/common.h"

#include "common/accounts/name_service.h"
#include "common/directory/name_switch.h"
#include "group/group_internal.h"

namespace {

// getgrouplist() leaves out what a server doesn't say, and the group that is missing may be one that is denied something.
// So the service of a directory or domain user is asked itself. False when it can't tell.
bool AddGroupsOfServer(const TEBOUSER &user, std::vector<gid_t> &gids) {
  using InitGroups = nss_status (*)(const char *, gid_t, long *, long *, gid_t **, long, int *);
  const char *const service = user.authType == AUTH_DOMAIN ? "winbind" : "ldap";
  const std::string services = ReadFile("/etc/nsswitch.conf").value_or("");
  if (user.authType == AUTH_LOCAL || WithService(services, "group", service, false) == services) return true;
  const auto ask = reinterpret_cast<InitGroups>(NameServiceFunction(service, "initgroups_dyn"));
  long count = 0, size = 64;
  int error = 0;
  gid_t *found = static_cast<gid_t *>(malloc(static_cast<size_t>(size) * sizeof(gid_t)));
  if (!found) return false;
  const nss_status status = ask ? ask(user.szName, user.gid, &count, &size, &found, -1, &error) : NSS_STATUS_UNAVAIL;
  const Heap<gid_t> owner(found);
  for (long i = 0; i < count; i++)
    if (std::find(gids.begin(), gids.end(), found[i]) == gids.end()) gids.push_back(found[i]);
  return status == NSS_STATUS_SUCCESS || (status == NSS_STATUS_NOTFOUND && user.authType == AUTH_LDAP);
}

}  // namespace

std::optional<std::vector<gid_t>> GidsOfUser(const char *name, Place caller) {
  Owned<TEBOUSER, TEBOUserFree> user;
  if (TEBOUserGet(name, Out(user)) < 0) {
    if (TLIBCErrGet() != kErrNoSuchUser)
      LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TEBOUserGet(%s) failed", name);
    return std::nullopt;
  }
  if (user->gid == UINT32_MAX) return TLIBCErrSetEx(kErrNoSuchUser, caller.file, caller.line), std::nullopt;
  std::vector<gid_t> gids;
  for (int count = 50, tries = 0; tries < 5; tries++) {
    gids.resize(static_cast<size_t>(count));
    // Groups list a user by the stored name, which the given one may spell otherwise.
    if (getgrouplist(user->szName, user->gid, gids.data(), &count) < 0) continue;
    gids.resize(static_cast<size_t>(count));
    if (!AddGroupsOfServer(*user, gids))
      return FAIL_AT(caller, kErrCommand, "The groups of %s are unknown: his server doesn't answer", user->szName);
    return gids;
  }
  return FAIL_AT(caller, kErrCommand, "getgrouplist(%s,%u) failed", name, user->gid);
}

PTLIBSZHASH TLIBGroupInfoHashGet(const char *userName, int keyMode, int upper) {
  const AsRoot root;
  if (INVALID(!userName)) return nullptr;
  const auto gids = GidsOfUser(userName);
  StringHash groups;
  if (!gids || !groups) return nullptr;
  for (const gid_t gid : *gids) {
    struct group entry;
    Heap<char> texts;
    if (FindEntry(getgrgid_r, "getgrgid_r", gid, kErrNoSuchGroup, entry, texts) < 0) {
      // A group that is left out may be one that is denied something.
      if (TLIBCErrGet() != kErrNoSuchGroup) return FAILED_BY("Failed to ask for group %u", gid);
      LOG(LOG_DEBUG, "Failed to resolve group name from %u", gid);
      continue;
    }
    const auto name = upper ? AccountKey(entry.gr_name) : std::optional<std::string>(entry.gr_name);
    if (!name) continue;
    const std::string number = std::to_string(gid);
    if (keyMode == 1 ? !groups.Set(*name, number) : !groups.Set(number, *name))
      return FAILED_BY("TLIBCSzHashSetValue failed");
  }
  return std::exchange(groups.get, nullptr);
}

PTLIBSZLIST TLIBGroupInfoListGet(const char *userName, int names) {
  const AsRoot root;
  if (INVALID(!userName)) return nullptr;
  StringList list;
  if (!list) return nullptr;
  if (names) {
    const Owned<TLIBSZHASH, TLIBCSzHashFree> groups(TLIBGroupInfoHashGet(userName, names, 0));
    if (!groups) return nullptr;
    if (TLIBCSzHashEnumKey(groups.get(), &list.get) < 0) return FAILED_BY("TLIBCSzHashEnumKey failed");
  } else {
    const auto gids = GidsOfUser(userName);
    if (!gids) return nullptr;
    for (const gid_t gid : *gids)
      if (!list.Push(std::to_string(gid))) return FAILED_BY("TLIBCSzListPush failed");
  }
  return std::exchange(list.get, nullptr);
}
