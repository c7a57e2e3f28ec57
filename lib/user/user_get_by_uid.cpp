#include "common/common.h"

#include <pwd.h>
#include <tebosdk/user.h>

int TEBOUserGetByUID(uint32_t uid, TEBOUSER **user) {
  if (INVALID(!user)) return -1;
  passwd entry, *found = nullptr;
  Heap<char> buffer;
  int error = ERANGE;
  for (size_t size = 4096; error == ERANGE; size *= 2) {
    if (size > 4096 << 16) return FAIL(kErrNoMemory, "getpwuid_r failed. [%u]. Too many buffer needed.", uid);
    buffer.reset(static_cast<char *>(malloc(size)));
    if (!buffer) return RECORD(kErrNoMemory);
    error = getpwuid_r(uid, &entry, buffer.get(), size, &found);
  }
  if (!found) return RECORD(error ? kErrCommand : kErrNoSuchUser);
  return TEBOUserAlloc(user, entry.pw_name, nullptr, entry.pw_uid, entry.pw_gid, entry.pw_gecos, entry.pw_dir,
                       entry.pw_shell, -1, 0, nullptr);
}
