#include "common/common.h"

#include <tebosdk/user.h>

int TEBOUserAlloc(TEBOUSER **user, const char *name, const char *password, uint32_t uid, uint32_t gid,
                  const char *realName, const char *homeDir, const char *shell, int32_t expire,
                  int32_t noChangePassword, const char *misc) {
  if (INVALID(!user || !name || !*name)) return -1;
  void *block = *user;
  int allocated = block ? static_cast<int>((*user)->cbAlloc) : 0;
  const uintptr_t start = reinterpret_cast<uintptr_t>(block);
  const char *const texts[] = {name, password, realName, homeDir, shell, misc};
  size_t needed = sizeof(TEBOUSER);
  for (const char *text : texts) {
    if (!text) continue;
    if (INVALID(reinterpret_cast<uintptr_t>(text) - start < static_cast<size_t>(allocated))) return -1;
    needed += strlen(text) + 1;
  }
  if (TLIBCCheckAndRealloc(&block, &allocated, static_cast<int>(needed)) < 0)
    return FAILED("TLIBCCheckAndRealloc failed. teboerr=0x%04X", TLIBCErrGet());
  *user = static_cast<TEBOUSER *>(block);

  char *next = static_cast<char *>(block) + sizeof(TEBOUSER);
  char *const empty = static_cast<char *>(block) + allocated - 1;
  *empty = '\0';
  const auto place = [&](const char *text) {
    if (!text) return empty;
    char *const placed = next;
    next = stpcpy(placed, text) + 1;
    return placed;
  };
  **user = {.szName = place(name),
            .szPasswd = place(password),
            .uid = uid,
            .gid = gid,
            .szRealName = place(realName),
            .szHomeDir = place(homeDir),
            .szShell = place(shell),
            .expire = expire,
            .fNoChangePasswd = noChangePassword,
            .szMisc = place(misc),
            .authType = static_cast<uint32_t>(TEBOGetAuthType(name)),
            .cbAlloc = static_cast<uint32_t>(allocated)};
  return 0;
}

void TEBOUserFree(TEBOUSER *user) { free(user); }

int TEBOGetAuthType(const char *name) {
  if (!name) return 0;
  return strchr(name, '\\') ? AUTH_DOMAIN : strchr(name, '@') ? AUTH_LDAP : AUTH_LOCAL;
}
