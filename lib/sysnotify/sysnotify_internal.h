// What the operations on notifications share.
#pragma once

#include <tebosdk/sysnotify.h>

#include "common/run.h"

inline constexpr char kFilterFile[] = "/usr/tebo/etc/notification/notification_filter.settings";
inline constexpr char kNotificationTool[] = "/usr/tebo/bin/notification_utils";

inline constexpr char kEverybody[] = "mail,sms,mobile,krl";  // is told of an event when nobody can say who is to be

// Runs one of the appliance's tools for a minute at most: one that hangs keeps nobody from being told. Whether it succeeds.
bool RunForNotification(const Arguments &command);

// Who is told of an event, in words such as "mail,sms"; nothing when the file can't tell.
std::optional<std::string> NotificationTargets(const char *tag, const char *filterFile);
