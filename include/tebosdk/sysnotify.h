/* Notifications of what happens to the system. */
#ifndef TEBOSDK_SYSNOTIFY_H
#define TEBOSDK_SYSNOTIFY_H

#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Tells the administrators of an event, such as "DeviceEjectedImproperly": so far on their desktops. Its text has places
 * such as "%DEVICE_NAME%", whose values the hash gives. 0; -1 when there is no text for the event. */
int TEBOSysNotifySendNotifiction(const char *event, PTLIBSZHASH *values);

TEBO_API_END
#endif
