/* User accounts. */
#ifndef TEBOSDK_USER_H
#define TEBOSDK_USER_H

#include <stdint.h>
#include <tebosdk/api.h>

enum { AUTH_LOCAL = 1, AUTH_DOMAIN = 2, AUTH_LDAP = 8 };

/* A user account in one block of memory. No text is NULL. */
typedef struct TEBOUSER {
  char *szName;
  char *szPasswd;
  uint32_t uid, gid; /* UINT32_MAX when unknown */
  char *szRealName;  /* a description */
  char *szHomeDir;
  char *szShell;
  int32_t expire;          /* the last day of the account, in days since 1970; negative: it has none */
  int32_t fNoChangePasswd; /* 1 when the user may not change the password */
  char *szMisc;
  uint32_t authType; /* where the account lives, which its name tells: user, DOMAIN\user or user@suffix */
  uint32_t cbAlloc;  /* size of the block */
} TEBOUSER;

TEBO_API_BEGIN

/* Builds a record. *user is NULL or an earlier record, which is filled anew and may move; none of the texts may point
 * into it. Texts but the name may be NULL. 0; -1 and *user is still valid. */
int TEBOUserAlloc(TEBOUSER **user, const char *name, const char *password, uint32_t uid, uint32_t gid,
                  const char *realName, const char *homeDir, const char *shell, int32_t expire,
                  int32_t noChangePassword, const char *misc);

/* The same as free(). */
void TEBOUserFree(TEBOUSER *user);

/* Which AUTH_ type an account name has; 0 for NULL. */
int TEBOGetAuthType(const char *name);

/* Reads the account of a user id into a record, as TEBOUserAlloc does. Its password is empty, and it has no last day.
 * 0 or -1. */
int TEBOUserGetByUID(uint32_t uid, TEBOUSER **user);

TEBO_API_END
#endif
