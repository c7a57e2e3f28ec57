#include "common/common.h"

#include <crypt.h>
#include <tebosdk/backup.h>
#include <tebosdk/service.h>

static constexpr char kService[] = "rsyncd";

int TEBONetBkpIsEnabled() { return TLIBServiceIsEnabled(kService); }

int TEBONetBkpEnable(int enable) {
  if (enable < 0 || enable > 1) return RECORD(kErrBadParameter);
  if (TEBONetBkpIsEnabled() == enable) return 0;
  return (enable ? TLIBServiceStart(kService, 0) : TLIBServiceStop(kService, 0)) < 0 ? -1 : 0;
}

int TEBONetBkpIsAuthUser(const char *name) {
  for (const char *user : {"root", "admin", "rsync"})
    if (name && strcasecmp(name, user) == 0) return 1;
  return 0;
}

int TEBONetBkpCryptPass(const char *password, char *buffer, int size) {
  if (!password || !buffer || size < 0) return RECORD(kErrBadParameter);
  crypt_data data{};
  const char *hash = crypt_r(password, "tebo", &data);  // the same wherever a backup comes from
  if (!hash || *hash == '*') return FAIL(kErrFailure, "crypt() failed!!");
  CopyText(buffer, static_cast<size_t>(size), hash);
  return 0;
}
