#include "common/common.h"

#include "user/user_internal.h"

spwd *TEBOUserSpwdGet(const char *name, spwd *reuse, char **buffer) {
  if (INVALID(!name || !buffer)) return nullptr;
  const AsRoot root;
  if (!root) return nullptr;
  Heap<spwd> entry(reuse ? reuse : static_cast<spwd *>(malloc(sizeof(spwd))));
  if (!entry) return RECORD(kErrNoMemory);
  spwd *found = nullptr;
  int error = ERANGE;
  for (size_t size = 4096; error == ERANGE; size *= 2) {
    if (size > 4096 << 16) return FAIL(kErrNoMemory, "getspnam_r(%s) failed. Too many buffer needed.", name);
    char *grown = static_cast<char *>(realloc(*buffer, size));
    if (!grown) return RECORD(kErrNoMemory);
    *buffer = grown;
    error = getspnam_r(name, entry.get(), *buffer, size, &found);
  }
  if (!found) return LOG(LOG_DEBUG, "getspnam_r(%s) failed (%m)", name), nullptr;
  return entry.release();
}
