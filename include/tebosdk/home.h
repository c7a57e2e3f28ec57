/* The homes of users: a folder for each, in the share "homes" of one volume, where /var/services/homes leads. Those of domain
 * and directory users can lie on a remote share, "dirhomes". */
#ifndef TEBOSDK_HOME_H
#define TEBOSDK_HOME_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/plugin.h>
#include <tebosdk/share.h>

/* Whose home a path lies in; one block of memory. */
typedef struct TEBO_HOME_CHECK_RESULT {
  uint32_t size;
  int32_t checkShare, checkUser; /* as asked */
  uint32_t authType;             /* AUTH_LOCAL, AUTH_DOMAIN or AUTH_LDAP */
  char *userName, *homePath;
  int32_t homeEnabled, expired;
} TEBO_HOME_CHECK_RESULT;

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1. An authType is one of AUTH_LOCAL, AUTH_DOMAIN and AUTH_LDAP. */

/* ---- Switching them on and off. File services hear of it by TLIBServiceHomeReload only ---- */

/* Gives users of a kind homes on the volume of a path. Homes on another volume move there; the last two arguments are for
 * the share library's move. */
int TLIBServiceHomeEnablePure(const char *path, int authType, uint32_t first, uint32_t second);
int TLIBServiceHomeDisablePure(int authType); /* 1 when they were on, 0 when not, -1. All folders stay */
int TLIBServiceHomeReload(int enabling);      /* 0 also takes the users' web pages and photos off the network */
int TEBOUserHomeEnable(const char *path, const uint32_t *moveOptions); /* of local users, as the next one */
int TEBOUserHomeDisable(void);
int TEBOHomeDisable(void);                /* of all, with the reload */
int TEBOUpdateDomainUserHome(int enable); /* 1 or 0 for a failure, as the next one */
int TEBOUpdateLdapUserHome(int enable);
int TEBODomainUserHomeInclude(int include);
int TEBOServiceSmbHomeSectionCreate(void); /* the share "home" of each user, unless Samba has it */
/* Tells plug-ins (SDK_PLUGIN_PRE, _POST) of a change. */
int TEBOServiceIHomePlugin(int stage, PTLIBPLUGIN plugin, int enable, int authType, int result);

/* ---- Where they are ---- */

int TEBOHomesGet(TEBOSHARE **share); /* the share "homes": the number of its volume; 0: there is none; -1 */
/* 1 when users of a kind have homes, and, unless uid is NULL, that local user has one; else 0. */
int TEBOServiceUserHomeIsEnabled(int authType, const uint32_t *uid);
/* 1 when the homes of these AUTH_ kinds of users lie on a remote share, whose name is written unless share is NULL; else 0.
 * Those of local users never do. */
int TEBOServiceRemoteHomeCheck(int authTypes, char *share, int size);
int TEBOServiceRemoteHomeCheckAll(char *share, int size); /* the same for domain and directory users */

/* A user's home, which is made when it is missing. "guest" has none: 0, and the buffer stays as it is. */
int TEBOServiceHomePathGet(const char *user, char *path, int size);
int TEBODomainUserHomePathGet(const char *user, char *path, int size); /* the same */
int TLIBServiceHomePathCreate(const char *user);
/* Where the home of a directory's or a domain's user belongs; the second is a template, with %D and %U. */
int TLIBServiceHomePathGetForNslcd(const char *suffix, const char *user, uint32_t uid, char *path, int size);
int TLIBServiceHomePathGetForWinbind(uint32_t uid, char *path, int size);

int TEBOServiceHomePathEnum(PTLIBSZLIST *paths, int authTypes); /* adds all homes: how many, or -1 */
int TEBOServiceHomeEnumRecyclePath(PTLIBSZLIST *paths);         /* adds their recycle bins, which may be missing */

/* 1 when a path lies in a user's home; 0; -1. With checkShare only where homes are in use, with checkUser only in the home
 * that the user has. *result, NULL or an earlier one, may be filled whatever the answer is. */
int TEBOServiceHomePathCheck(const char *path, int checkShare, int checkUser, TEBO_HOME_CHECK_RESULT **result);
int TEBOHomeCheckResultAlloc(TEBO_HOME_CHECK_RESULT **result, PTLIBSZHASH values); /* "user name" and "home path" */
void TEBOHomeCheckResultFree(TEBO_HOME_CHECK_RESULT *result);

TEBO_API_END
#endif
