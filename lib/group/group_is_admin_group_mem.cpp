#include "common/common.h"

#include <time.h>

#include "common/tmp_files.h"
#include "group/group_internal.h"

namespace {

// What domains and directories have said is kept for an hour. Everybody may leave a file in /tmp: only root's counts.
constexpr int kHour = 3600;

bool IsRootsOnly(const char *path) {
  struct stat file;
  return lstat(path, &file) == 0 && S_ISREG(file.st_mode) && file.st_uid == 0 && !(file.st_mode & 022);
}

std::optional<int> KnownAnswer(const char *user) {
  const auto value = IsRootsOnly(kCurrentAdmins) ? KeyValue(kCurrentAdmins, user) : std::nullopt;
  if (!value || value->find(',') != 1) return std::nullopt;
  const auto answered = ParseNumber<int64_t>(std::string_view(*value).substr(2));
  const time_t now = time(nullptr);
  if (!answered || *answered > now || now - *answered > kHour) return std::nullopt;
  return value->starts_with('1');
}

void KeepAnswer(const char *user, int answer) {
  if (!IsFieldText(user, "=\"#")) return;  // it would be read as another key
  const KeepRecord keep;
  const AsRoot root;
  if (!root) return;
  if (!IsRootsOnly(kCurrentAdmins)) unlink(kCurrentAdmins);
  SetOwnKeyValue(kCurrentAdmins, user, Format("%d,%lld", answer, static_cast<long long>(time(nullptr))).c_str());
}

int IsLocalAdmin(const char *user) {
  if (TLIBCUnicodeUTF8StrCaseCmp(user, "admin") == 0) return 1;
  Group administrators;
  if (TEBOGroupGetLocal(kAdministrators, Out(administrators)) < 0) {
    if (TLIBCErrGet() == kErrNoSuchGroup) return 0;
    return FAILED_BY("TEBOGroupGetLocal(%s) failed", kAdministrators);
  }
  if (administrators->gid != kAdministratorsGid) return 0;
  for (char **member = administrators->rgszMember; *member; member++)
    if (TLIBCUnicodeUTF8StrCaseCmp(*member, user) == 0) return 1;
  return IsExtraAdmin(user, true);
}

int IsDomainAdmin(const char *user) {
  StringList groups, users;
  if (TEBOGroupDomainAdminListGet(&groups.get, &users.get) < 0) return -1;
  if (TLIBCSzListCaseFind(users.get, user) >= 0) return 1;
  const auto own = GidsOfUser(user);
  if (!own) return -1;
  // A group that can't be found takes no rights from the members of the others.
  int unknown = 0;
  for (const char *group : groups) {
    uint32_t gid;
    if (TEBOGroupGetGID(group, &gid) < 0)
      unknown = TLIBCErrGet();
    else if (std::find(own->begin(), own->end(), gid) != own->end())
      return 1;
  }
  return unknown ? RECORD(unknown) : IsExtraAdmin(user, false);
}

int IsDirectoryAdmin(const char *user) {
  const auto group = DirectoryAdminGroup();
  const auto own = group ? GidsOfUser(user) : std::nullopt;
  if (!own) return -1;
  uint32_t gid;
  if (TEBOGroupGetGID(group->c_str(), &gid) < 0) return TLIBCErrGet() == kErrNoSuchGroup ? 0 : -1;
  return std::find(own->begin(), own->end(), gid) != own->end() ? 1 : IsExtraAdmin(user, false);
}

}  // namespace

int TLIBGroupIsAdminGroupMem(const char *user, int refresh) {
  const AsRoot root;
  if (INVALID(!user)) return -1;
  const int type = TEBOGetAuthType(user);
  if (type == AUTH_LOCAL) return IsLocalAdmin(user);
  if (!refresh)
    if (const auto known = KnownAnswer(user)) return *known;
  const int answer = type == AUTH_DOMAIN ? IsDomainAdmin(user) : IsDirectoryAdmin(user);
  if (answer >= 0) KeepAnswer(user, answer);
  return answer;
}

int TLIBGroupIsAdminGroupMemByUid(uint32_t uid, int refresh) {
  Owned<TEBOUSER, TEBOUserFree> user;
  if (TEBOUserGetByUID(uid, Out(user)) < 0) return FAILED_BY("TEBOUserGetByUID(%u) failed", uid);
  return TLIBGroupIsAdminGroupMem(user->szName, refresh);
}
