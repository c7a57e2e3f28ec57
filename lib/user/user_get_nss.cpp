#include "common/common.h"

#include <time.h>

#include "common/accounts/name_service.h"
#include "user/user_internal.h"

int UserOfEntry(const passwd &entry, TEBOUSER **user) {
  Heap<char> texts;
  const Heap<spwd> shadow(TEBOUserSpwdGet(entry.pw_name, nullptr, Out(texts)));
  const auto fill = [&](const char *password, int32_t expire, bool fixed) {
    return TEBOUserAlloc(user, entry.pw_name, password, entry.pw_uid, entry.pw_gid, entry.pw_gecos, entry.pw_dir,
                         entry.pw_shell, expire, fixed, nullptr);
  };
  if (!shadow) return fill(nullptr, -1, false);
  const long today = static_cast<long>(time(nullptr) / 86400);
  return fill(shadow->sp_pwdp, static_cast<int32_t>(shadow->sp_expire), today - shadow->sp_lstchg < shadow->sp_min);
}

int TEBOUserGetNss(const char *name, TEBOUSER **user) {
  if (INVALID(!name || !user)) return -1;
  passwd entry;
  Heap<char> texts;
  if (FindEntry(getpwnam_r, "getpwnam_r", name, kErrNoSuchUser, entry, texts) < 0) return -1;
  return UserOfEntry(entry, user);
}
