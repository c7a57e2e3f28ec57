/* How the machine becomes a member of a Windows domain, and leaves it. */
#ifndef TEBOSDK_DOMAINJOIN_H
#define TEBOSDK_DOMAINJOIN_H

#include <tebosdk/wins.h>

/* What is to be joined, by whom. Names of controllers stand between commas, ports after a colon are allowed, and "*" lets
 * the tools find more. Empty fields are found out. */
typedef struct WIN_JOIN_INFO {
  int32_t join;         /* 1; or 0 to leave the domain for the workgroup named by `domain` */
  int32_t keepServices; /* 1: the Samba services are neither paused nor resumed */
  const char *domain;   /* by its name in the directory or its short one */
  const char *user, *password;
  char controllers[128];
  char kdcs[8196]; /* found by a join */
  char realm[256]; /* the name in the directory */
  char workgroup[128];
} WIN_JOIN_INFO;

TEBO_API_BEGIN

/* Makes the machine a member of a domain, or of none. 0; or -1, and the state of the operation says why: then everything
 * is as before, also a moment after an operation was killed. */
int TEBOWinJoin1(const WIN_JOIN_INFO *info);

/* Its steps. Names are in upper case, `user` without a domain. 0 or -1 unless a comment says otherwise */
int WinsAdsInfoGet(const char *controllers);    /* whether one of them is an Active Directory's */
int TEBOWinISearchLDAP(const char *realm);      /* finds the controllers for TEBOWinIGetKDCIP: 1 or 0 */
int WinsNetbiosNameGet(char *name);             /* the machine's own, into 64 bytes */
int WinsHostNameDCCheck(const char *workgroup); /* 1 when the machine has the domain's name; else 0 */
int TEBOWinICreateKrb5Conf(const WIN_JOIN_INFO *info, int useControllers, int useDNS); /* 1 or -1 */
int WINIDoKrb5Login(const WIN_JOIN_INFO *info, int useControllers);
/* Asks for membership in an Active Directory, with signed questions, or in an older domain. */
int WINICheckAndJoinDomain(const WIN_JOIN_INFO *info, int ads, int sign);
/* Writes Samba's configuration, also to leave. */
int ErrWINISmbConfModify1(const WIN_JOIN_INFO *info, int ads, int sign);
int WINIAdsJoinSetConf(const WIN_JOIN_INFO *info, int sign); /* writes it and joins an Active Directory */
/* Removes the machine's account from the directory that a Samba configuration names. A machine that has left the domain
 * still has its account there: then the configuration is /usr/tebo/etc/smb.conf.bak. 1; 0 outside a domain; -1 */
int TEBOWinDelMachineAcc(const WIN_JOIN_INFO *info, const char *conf);

/* Sets the clocks by the time server, else by a controller: the given one, or NULL for those of the domain. 0 or -1 */
int WinIAdjustTime(const char *controller);

TEBO_API_END
#endif
