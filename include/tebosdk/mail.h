/* Mails that tell the administrators what happens to the system. */
#ifndef TEBOSDK_MAIL_H
#define TEBOSDK_MAIL_H

#include <tebocore.h>
#include <tebosdk/api.h>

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

TEBO_API_END
#endif
