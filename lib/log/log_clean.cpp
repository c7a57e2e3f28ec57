#include "common/common.h"

#include <tebosdk/log.h>

#include "log/log_internal.h"

void TEBOLogClean(int logClass) {
  const AsRoot root;
  const char *log = FindLogClass(logClass).file;
  if (!log) {
    FAIL(kErrBadParameter, "can't get file path: logClass %d", logClass);
    return;
  }
  for (const std::string &file : Glob(std::string(log) + '*').value_or(std::vector<std::string>())) {
    if (unlink(file.c_str()) == 0)
      LOG(LOG_WARNING, "clean tebolog file: %s", file.c_str());
    else
      FAIL(kErrUnlink, "Fail to remove %s: %s", file.c_str(), strerror(errno));
  }
  Run({"/sbin/initctl", "reload", "syslog-ng"});  // the daemon still writes into the removed file
}
