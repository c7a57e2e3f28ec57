#include "common/common.h"

#include "user/user_internal.h"

#include <time.h>

#include <tebosdk/group.h>

namespace {

constexpr char kNtOfNothing[] = "31D6CFE0D16AE931B73C59D7E0C089C0";

std::string Days(long days) { return days < 0 ? "" : std::to_string(days); }

std::string SmbPasswdLine(const TEBOUSER &user, const char *hash, const char *lm, const char *nt,
                          const char *lastChange) {
  const bool shut = IsShutOutOfSamba(hash, nt, user.expire);
  return Format("%s:%u:%s:%s:[%-11s]:%s:", user.szName, user.uid, lm, nt, shut ? "DU" : "U", lastChange);
}

std::optional<UserLines> Lines(const TEBOUSER &user, spwd entry, Place caller) {
  // A colon or a line break would make another account of what follows.
  if (!IsFieldText(user.szRealName, "") || !IsFieldText(user.szHomeDir) || !IsFieldText(user.szShell) ||
      !IsFieldText(user.szMisc))
    return FAIL_AT(caller, kErrBadParameter, "A text of %s can't be stored", user.szName);
  std::string realName(strlen(user.szRealName) * 2 + 1, '\0');
  TLIBCStrEncodeColon(user.szRealName, realName.data(), static_cast<int>(realName.size()));
  UserLines lines;
  lines.passwd =
      Format("%s:x:%u:%u:%s:%s:%s", user.szName, user.uid, user.gid, realName.c_str(), user.szHomeDir, user.szShell);
  lines.conf = Format("%s:0:%s", user.szName, user.szMisc);
  lines.shadow = ShadowLine(user.szName, entry);
  char none[] = "";
  entry.sp_pwdp = none;
  lines.cachedShadow = ShadowLine(user.szName, entry);
  return lines;
}

bool IsAdministrator(const char *name) {
  const KeepRecord keep;
  StringList names;
  return TEBOGroupListMember("administrators", &names.get) == 0 && TLIBCSzListCaseFind(names.get, name) >= 0;
}

}  // namespace

WholeUser::WholeUser(const TEBOUSER &given, const passwd *old) : record(given), home_(HomeOf(given.szName)) {
  static char none[] = "";
  for (char **text : {&record.szPasswd, &record.szRealName, &record.szHomeDir, &record.szShell, &record.szMisc})
    if (!*text) *text = none;
  if (!*record.szShell && old) record.szShell = old->pw_shell;
  if (old && old->pw_uid < kFirstUid) return;  // services may log in by it
  if (!*record.szShell)
    record.szShell = const_cast<char *>(old && IsAdministrator(old->pw_name) ? kAdminShell : kNoLogin);
  if (!*record.szHomeDir) record.szHomeDir = home_.data();
}

bool IsShutOutOfSamba(std::string_view hash, const char *nt, int32_t expire) {
  return IsLockedHash(hash) || strcasecmp(nt, kNtOfNothing) == 0 || TEBOUserIsExpired(expire);
}

std::string ShadowLine(const char *name, const spwd &entry) {
  return Format("%s:%s:%s:%s:%s:%s:%s:%s:", name, entry.sp_pwdp, Days(entry.sp_lstchg).c_str(),
                Days(entry.sp_min).c_str(), Days(entry.sp_max).c_str(), Days(entry.sp_warn).c_str(),
                Days(entry.sp_inact).c_str(), Days(entry.sp_expire).c_str());
}

std::optional<UserLines> LinesWithNewPassword(const TEBOUSER &user, spwd entry, const StoredPassword &password,
                                              Place caller) {
  constexpr time_t kDay = 86400;
  // Day 0, as an empty battery has it, would say that the password has ended.
  const time_t now = std::max(time(nullptr), kDay);
  std::string hash = password.hash;
  entry.sp_pwdp = hash.data();
  entry.sp_lstchg = static_cast<long>(now / kDay);
  auto lines = Lines(user, entry, caller);
  if (lines)
    lines->smb = SmbPasswdLine(user, hash.c_str(), password.lm.c_str(), password.nt.c_str(),
                               Format("LCT-%08X", static_cast<unsigned>(now)).c_str());
  return lines;
}

std::optional<UserLines> LinesWithOldPassword(const TEBOUSER &user, const spwd &entry, const std::string &oldSmb,
                                              Place caller) {
  const Heap<SMBPASSWD_ENTRY> smb(TEBOUserUnpackSmbPasswd(oldSmb.c_str()));
  if (!smb) return std::nullopt;
  auto lines = Lines(user, entry, caller);
  if (lines) lines->smb = SmbPasswdLine(user, entry.sp_pwdp, smb->lm, smb->nt, smb->lastChange);
  return lines;
}
