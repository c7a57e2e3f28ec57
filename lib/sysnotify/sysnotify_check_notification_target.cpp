#include "common/common.h"

#include "common/time_limit.h"
#include "sysnotify/sysnotify_internal.h"

bool RunForNotification(const Arguments &command) {
  const KeepRecord keep;
  return Run(WithinSeconds(60, command)) == 0;
}

std::optional<std::string> NotificationTargets(const char *tag, const char *filterFile) {
  if (strcmp(filterFile, kFilterFile) == 0 && access(filterFile, F_OK) != 0)
    RunForNotification({kNotificationTool, "--sync_setting"});
  const auto targets = KeyValue(filterFile, tag);
  // The rest of a file that is empty, or ends within a line, is lost.
  if (!targets && !ReadFile(filterFile).value_or("").ends_with('\n')) return std::nullopt;
  return targets.value_or("");
}

int TEBOSysNotifyCheckNotificationTargetCustomized(const char *tag, const char *target, const char *filterFile) {
  const AsRoot root;
  if (!tag || !target || !filterFile) return 0;
  return NotificationTargets(tag, filterFile).value_or("").find(target) != std::string::npos;
}

int TEBOSysNotifyCheckNotificatonTarget(const char *tag, const char *target) {
  return TEBOSysNotifyCheckNotificationTargetCustomized(tag, target, kFilterFile);
}
