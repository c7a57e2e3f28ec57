/* The log that the appliance shows to its users, and the messages to the log daemon that writes it.
 *
 * An event has an id, whose text stands in a text file for each language; a level: 1 information, 2 warning, 3 error; and
 * a class, which selects the log: 1 and 2 system, 3 connections, 5 backup, 6 USB copy, 7 network backup, 10 network,
 * 11 traffic, 12 wireless. Events of the classes 4 and 8 are sent, but no log keeps them; class 9 has a log of its own to
 * read, but its events go to the system log.
 *
 * Texts of type const char * that a function returns are overwritten by its next call. */
#ifndef TEBOSDK_LOG_H
#define TEBOSDK_LOG_H

#include <stddef.h>
#include <tebosdk/api.h>
#include <time.h>

/* A message to the log daemon. */
typedef struct SYSLOG_MSG {
  int format;   /* 2: as RFC 5424 has it; else the BSD form */
  int facility; /* 1 */
  int severity;
  const char *timestamp; /* local time: 2024-12-31T23:59:59 */
  const char *hostName;
  const char *application;
  const char *message;
  const char *structuredData; /* or NULL; only in the RFC 5424 form */
} SYSLOG_MSG;

TEBO_API_BEGIN

/* ---- Writing ---- */

/* Writes an event in the name of the acting user. The texts take the places of "@1" to "@4" in the event's text: NULL
 * leaves a place as it stands, "" makes it a blank. 0; -1 when the event has no text or the daemon can't be reached. */
int TEBOLogSet1(int logClass, int level, unsigned int event, const char *text1, const char *text2, const char *text3,
                const char *text4);

/* The text of an event with its places filled; here "" leaves a place as it stands. The caller frees it. NULL when the
 * event has no text. */
char *TEBOLogConvertEventKey(unsigned int event, const char *language, const char *text1, const char *text2,
                             const char *text3, const char *text4);

/* The acting user: $USERNAME, else the account that the process acts as. "SYSTEM" for root, "" when there is none. */
const char *TEBOLogObtainUser(void);

/* Writes a text of any kind, in one line: control characters become blanks. 0 or -1. */
int TEBOSyslogSend(int logClass, int level, const char *text);

/* Sends a message through a socket that is connected to the log daemon. 0 or -1. */
int TEBOSyslogSocketWrite(int socket, const SYSLOG_MSG *message);

/* Write a message in its wire form, cut to the buffer. A cut RFC 5424 message has no structured data. 0. */
int BSDLogBufCompose(const SYSLOG_MSG *message, char *buffer, size_t size);
int IETFLogBufCompose(const SYSLOG_MSG *message, char *buffer, size_t size);

/* ---- Reading ---- */

/* The path of a class's log, cut to the buffer. 0; -1 when the class has none. */
int TEBOLogFilePathGet(int logClass, char *path, int size);

/* Appends a class's log to a file, oldest entry first, one line for each: the level's number and name, the time,
 * "TEBOLOG", the user and the text, with tabs between them. 0, also when the log is empty; -1. */
int TEBOLogGet1(int logClass, const char *output);

/* Empties a class's log. */
void TEBOLogClean(int logClass);

/* The name of a level in at most 11 bytes; "Unknown" when the language has none. */
const char *TEBOLogConvertType(int level, const char *language);

/* The local time as 2024/12/31 23:59:59. */
const char *TEBOLogConvertTime1(time_t seconds);

TEBO_API_END
#endif
