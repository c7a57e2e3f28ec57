/* The push service, which brings notifications to the users' phones and mailboxes. */
#ifndef TEBOSDK_PUSHSERVICE_H
#define TEBOSDK_PUSHSERVICE_H

#include <stddef.h>
#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* ---- Events ---- */

/* Sends an event to the targets, such as "mobile,mail": the words are "mobile", "mail", "msn" and "skype". The category
 * tells what kind of source it has, the tag names its text, and the values fill the text's places. The hashes of further
 * data and of files to upload may be NULL. Nobody waits for it, unless it blocks. Failures are in the logs.
 * The first form reads the text from a file "mails", or the system's own when that is NULL; the others take what
 * administrators have written themselves. */
void TEBOPushserviceSendNotificationCustomized(const char *category, const char *tag, const char *mailsFile,
                                               const char *targets, PTLIBSZHASH *values, PTLIBSZHASH *extraData,
                                               PTLIBSZHASH *files, int blocking);
void TEBOPushserviceSendNotificationEx(const char *category, const char *targets, const char *tag, PTLIBSZHASH *values,
                                       PTLIBSZHASH *extraData, PTLIBSZHASH *files, int blocking);
void TEBOPushserviceSendNotificationWithFile(const char *category, const char *targets, const char *tag,
                                             PTLIBSZHASH *values, PTLIBSZHASH *extraData, PTLIBSZHASH *files);
void TEBOPushserviceSendNotification(const char *category, const char *targets, const char *tag, PTLIBSZHASH *values,
                                     PTLIBSZHASH *extraData);

void CheckSendingInterval(void); /* waits until the service takes the next event */

/* ---- What the service knows of the appliance. 0 or -1, and the reply's first line, cut to the buffer ---- */

int TEBOPushserviceUpdateSbInfo(char *reply, size_t size);
/* An account that is NULL is cancelled. */
int TEBOPushserviceUpdateMailAccount(const char *account, const char *category, int resend, char *reply, size_t size);
int TEBOPushserviceUpdateMsnAccount(const char *account, const char *category, char *reply, size_t size);
int TEBOPushserviceUpdateSkypeAccount(const char *account, const char *category, char *reply, size_t size);
int TEBOPushserviceGetAuthToken(char *reply, size_t size);
int TEBOPushserviceGetMobileList(const char *category, char *reply, size_t size);
int TEBOPushserviceUnpairMobile(const char *category, const char *targetId);

/* ---- Requests ---- */

/* Posts parameters, at most 24 with the files, to a page of the service. 0 when it answered with HTTP status 200, else -1. */
int TEBOSendQpdRequest(const char *page, PTLIBSZHASH parameters, PTLIBSZHASH *files, char *reply, size_t size);
/* A value of a reply as text, cut to the buffer. 1; 0 when there is none; -1. */
int TEBOPushserviceGetResponseValue(const char *reply, const char *key, char *value, size_t size);

/* The serial number that the service knows this appliance by: the custom one if it has one, else that of its flash. Cut
 * to the buffer. 0 or -1. */
int TEBOPushserviceGetSbSerial(char *serial, size_t size);
/* That number, and the token by which the service knows the appliance; a new one when there is none. 0 or -1. */
int TEBOPushserviceGetSbToken(char *serial, size_t serialSize, char *token, size_t tokenSize);
int TEBOPushserviceUpdateSbToken(char *reply, size_t size); /* asks for a new one, which the reply has. 0 or -1 */

TEBO_API_END
#endif
