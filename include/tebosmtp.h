/* libtebosmtp: sends mails. Programs open it when they have one to send. */
#ifndef TEBOSMTP_H
#define TEBOSMTP_H

#include <stdint.h>
#include <tebosdk/api.h>

typedef struct TEBOSMTPADDRESS {
  char *name; /* may be NULL */
  char *address;
  struct TEBOSMTPADDRESS *next;
} TEBOSMTPADDRESS;

/* A mail and its way. All texts and addresses are on the heap. */
typedef struct TEBOSMTP {
  char *server;
  intptr_t port;
  intptr_t auth; /* 0 no login, 1 user and password, 2 user and access token (OAuth) */
  char *user;
  char *password;
  intptr_t ssl; /* 1: over TLS, from the start at port 465, else by STARTTLS */
  TEBOSMTPADDRESS *recipients;
  TEBOSMTPADDRESS *sender;
  void *unused1[2];
  char *subject; /* as the header has it */
  char *body;
  char *headers; /* more of them, a line each */
  void *unused2[5];
} TEBOSMTP;

TEBO_API_BEGIN

/* Sends the mail; a failure is told to the function. One recipient that the server refuses doesn't keep it from others. 0 or
 * -1. */
int TEBOSMTPSendEmail(const TEBOSMTP *mail, void (*tellFailure)(const char *message));

/* Frees what the record holds, not the record. */
void TEBOSMTPFreeTEBOSMTP(TEBOSMTP *mail);

char *SzBase64Encode(const char *text, int length); /* a new heap text, or NULL */

TEBO_API_END
#endif
