#include "common/common.h"

#include "user/user_internal.h"

bool IsReservedUid(unsigned uid) { return uid <= (TLIBUserCheckGuestSupport() ? 1025U : 1024U) && uid != 1022; }

int StoreUser(USER_DB *db, USER_SECRET_DB *secrets, const passwd *old, const TEBOUSER *user, const UserLines &lines,
              Place caller) {
  std::vector<CacheChange> changes;
  if (old) {
    const auto key = AccountKey(old->pw_name, caller);
    if (!key) return -1;
    changes.push_back({db->uid, IdKey(old->pw_uid), {}});
    for (PTLIBCBDB cache : {db->name, db->misc, db->shadow, secrets->smb, secrets->shadow})
      changes.push_back({cache, *key, {}});
  }
  if (user) {
    const auto key = AccountKey(user->szName, caller);
    if (!key) return -1;
    changes.push_back({db->name, *key, lines.passwd});
    changes.push_back({db->misc, *key, lines.conf});
    changes.push_back({db->shadow, *key, lines.cachedShadow});
    changes.push_back({secrets->smb, *key, lines.smb});
    changes.push_back({secrets->shadow, *key, lines.shadow});
    changes.push_back({db->uid, IdKey(user->uid), *key});
  }
  if (kUserCaches.MarkChanged(db) < 0 || kUserSecretCaches.MarkChanged(secrets) < 0 ||
      ChangeCaches(changes, caller) < 0)
    return -1;
  if (!old || !user || strcmp(old->pw_name, user->szName) != 0 || old->pw_uid != user->uid)
    ChangeNameList(changes, db->name, db->uid);

  const std::string_view name = old ? old->pw_name : "";
  const auto becomes = [&](const std::string &line) { return user ? std::optional(line) : std::nullopt; };
  db->changes->lines[kPasswdLines].Set(name, becomes(lines.passwd));
  db->changes->lines[kUserConfLines].Set(name, becomes(lines.conf));
  db->changes->lines[kShadowLines].Set(name, becomes(lines.shadow));
  secrets->changes->lines[0].Set(name, becomes(lines.keepsSmbPassword ? lines.smb + kKeepsPassword : lines.smb));
  return 0;
}
