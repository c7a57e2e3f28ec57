/* Mails that tell the administrators what happens to the system. */
#ifndef TEBOSDK_MAIL_H
#define TEBOSDK_MAIL_H

#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosmtp.h>

TEBO_API_BEGIN

/* How the system sends its mails. */
typedef struct TEBOMAIL {
  char *server;
  int port;
  int auth; /* 0 no login, 1 user and password, 2 user and access token (OAuth) */
  char *user;
  char *password; /* in clear; the access token when auth is 2 */
  int ssl;        /* 1: over TLS */
  char *mail1;    /* the recipients */
  char *mail2;
  char *subjectPrefix;
  char *textFolder; /* where the texts are; NULL: the system's own */
  char *senderName;
  char *senderAddress;
} TEBOMAIL;

/* Reads the settings into a record whose old content is not looked at; with OAuth, the access token is renewed first. 0, or
 * -1 with an empty record. The caller frees its texts with TEBOMailFree. */
int TEBOMailGet(TEBOMAIL *mail);

/* Writes the settings, all or none. Texts that are NULL stay as they are stored. 0 or -1. */
int TEBOMailSet(const TEBOMAIL *mail);

/* Frees the record's texts, not the record. */
void TEBOMailFree(TEBOMAIL *mail);

/* Chooses the folder of the texts, which ends with a slash. 0 or -1. */
int TEBOMailSetTextDir(TEBOMAIL *mail, const char *folder);

/* ---- Texts. Each event has its section in a file "mails": in the folder of the language, or the one given ---- */

/* The subject, cut to its buffer, and the body of an event's mail, with the values of the hash, such as "%HOSTNAME%", in
 * their places. What the system knows itself is added to the hash; a value such as "pxm:section:key" becomes the string that
 * it names. The hash may be NULL. *body is NULL or a heap text, which is replaced; the caller frees it. 0 or -1. */
int TEBOMailReadByTagAndConvertRealEx(const char *language, const char *tag, char *subject, int subjectSize,
                                      char **body, PTLIBSZHASH *values, const char *textFolder);
/* The same, with the body cut to a buffer, too. */
int TEBOMailReadByTagAndConvertReal(const char *language, const char *tag, char *subject, int subjectSize, char *body,
                                    int bodySize, PTLIBSZHASH *values, const char *textFolder);
int TEBOMailReadByTagAndConvert(const char *language, const char *tag, char *subject, int subjectSize, char *body,
                                int bodySize, PTLIBSZHASH *values);

/* The value of a line "key: value" of an event's section, up to the next colon. The folder may be the file itself, and NULL
 * as the language. 0 or -1. */
int TEBOMailReadValueByTagAndKey(const char *tag, const char *key, char *value, int valueSize, const char *textFolder,
                                 const char *language);

/* Replaces the values that name a string of the system or of a package by that string. 0 or -1. */
int TEBOMailConvertToL10NString(PTLIBSZHASH *values, const char *language);

void TEBOMailTrimTail(char *text); /* cuts off blanks and line ends */

/* ---- Sending ---- */

/* Sends an event's mail, if mails are switched on: to the recipient, or to those of the settings when it is NULL. Without a
 * record the stored settings hold, and the administrators' own text of the event if there is one. The values are those of
 * its text. Failures are in the logs. */
void TEBOMailSendMessage(const char *tag, PTLIBSZHASH *values, const char *recipient, const TEBOMAIL *mail);
/* The same in a process of its own, which nobody waits for. */
void TEBOMailSendMessageWithoutBlock(const char *tag, PTLIBSZHASH *values, const char *recipient, const TEBOMAIL *mail);

/* Fills a zeroed record with what the settings say of a mail; TEBOSMTPFreeTEBOSMTP frees it, also after a failure. 0 or -1. */
int TEBOMailFillSMTPStruct(TEBOSMTP *smtp, const TEBOMAIL *mail, const char *senderName, const char *recipient);

/* Tells the system's log why a mail has not gone out, and the file /tmp/tebosmtp_errmsg.<pid>, its key smtp_err_msg, if the
 * caller has made one. Records kErrMail. */
void TEBOMailSMTPErrorCallBack(const char *message);

TEBO_API_END
#endif
