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
  const std::string text = ReadFile(filterFile).value_or("");
  if (text.ends_with('\n')) return targets.value_or("");
  // The rest of a file that is empty, or ends within a line, is lost. A line may end with its value's quotes.
  const std::string_view last = std::string_view(text).substr(text.rfind('\n') + 1);
  const bool isCut = Trim(last.substr(0, last.find('='))) == tag && std::count(last.begin(), last.end(), '"') != 2;
  return isCut ? kEverybody : targets;
}

int TEBOSysNotifyCheckNotificationTargetCustomized(const char *tag, const char *target, const char *filterFile) {
  const AsRoot root;
  if (!tag || !target || !filterFile) return 0;
  return NotificationTargets(tag, filterFile).value_or("").find(target) != std::string::npos;
}

int TEBOSysNotifyCheckNotificatonTarget(const char *tag, const char *target) {
  return TEBOSysNotifyCheckNotificationTargetCustomized(tag, target, kFilterFile);
}
