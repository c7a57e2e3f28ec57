/* Notifications of what happens to the system: on the administrators' desktops, by mail, short message and push service, as
 * they have chosen for each event. */
#ifndef TEBOSDK_SYSNOTIFY_H
#define TEBOSDK_SYSNOTIFY_H

#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* ---- Sending ---- */

/* Tells of an event, such as "DeviceEjectedImproperly". Its text has places such as "%DEVICE_NAME%", whose values the hash
 * gives; it may be NULL, and its "FILTER_SETTING" says who is told, such as "mail,sms", instead of the settings. 0, whatever
 * becomes of the single ways; -1 when there is no text for the event.
 * Unless it blocks, the caller goes on at once, and the ways don't wait for one another. */
int TEBOSysNotifySendNotifiction(const char *tag, PTLIBSZHASH *values);
int TEBOSysNotifySendNotifictionEx(const char *tag, PTLIBSZHASH *values, int blocking);
/* The push service gets more data with it. */
int TEBOSysNotifySendNotifictionWithExtraData(const char *tag, PTLIBSZHASH *values, PTLIBSZHASH *extraData);
/* With texts from a folder, which ends with a slash, or the system's own when it is NULL, and with a file that says who is
 * told of what, such as DiskFailed="mail,sms,mobile". The phone mode is one of sms.h. */
int TEBOSysNotifySendNotificationCustomized(const char *tag, const char *textFolder, const char *filterFile,
                                            PTLIBSZHASH *values, int blocking);
int TEBOSysNotifySendNotificationCustomizedEx(const char *tag, const char *textFolder, const char *filterFile,
                                              PTLIBSZHASH *values, int blocking);
int TEBOSysNotifySendNotificationCustomizedExWithExtraData(const char *tag, const char *textFolder,
                                                           const char *filterFile, PTLIBSZHASH *values, int blocking,
                                                           int phoneMode, PTLIBSZHASH *extraData);

/* Whether a target, "mail", "sms", "mobile" or "krl", is told of an event: 1 or 0. */
int TEBOSysNotifyCheckNotificatonTarget(const char *tag, const char *target);
int TEBOSysNotifyCheckNotificationTargetCustomized(const char *tag, const char *target, const char *filterFile);

/* ---- The administrators' own texts ---- */

/* The subject, and the body behind what its buffer holds, both cut. 0; -1 when the file has none for the event. */
int TEBOSysNotifyGetNotificationContent(const char *mailsFile, const char *tag, char *subject, int subjectSize,
                                        char *body, int bodySize);
int TEBOSysNotifySetNotificationContent(const char *tag, const char *subject, const char *body); /* 0 or -1 */
int TEBOSysNotifyDeleteNotificationContent(const char *tag); /* 0, also when there is none; -1 */

/* ---- Titles on the desktop: keys of strings, by the group of an event ---- */

typedef struct TEBO_NOTIFY_TITLE {
  const char *group, *key;
} TEBO_NOTIFY_TITLE;
extern const TEBO_NOTIFY_TITLE gNoTitleTable[9]; /* the last one is empty */

const char *TEBOSysNotifyGetTitleKeyByTag(const char *tag);
const char *TEBOSysNotifyGetTitleKeyByGroup(const char *group); /* NULL for a group without one */

TEBO_API_END
#endif
