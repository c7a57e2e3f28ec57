#include "common/common.h"

#include "common/accounts/homes.h"

#include <sys/stat.h>

mode_t HomeMode() {
  return KeyValue(kSettings, "supportweblocaluser") == "yes" ||
                 KeyValue("/var/packages/PictoPort/etc/settings.conf", "runpersonalpictoport") == "yes"
             ? 0711
             : 0700;
}

int MakeHome(const char *path, uid_t uid, gid_t gid, Place caller) {
  const bool made = mkdir(path, 0700) == 0;
  if (!made && errno != EEXIST)
    return FAIL_AT(caller, kErrMakeFolder, "mkdir user home folder failed. errno:%d, message:%m", errno);
  const Fd home = Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (!home || (made && fchmod(home.Get(), HomeMode()) != 0) || fchown(home.Get(), uid, gid) != 0)
    LogLine(LOG_ERR, caller.file, caller.line, "chown user home folder failed. errno:%d, message:%m", errno);
  return 0;
}
