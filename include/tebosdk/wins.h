/* The Windows domain that the machine takes accounts from. */
#ifndef TEBOSDK_WINS_H
#define TEBOSDK_WINS_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

struct sqlite3;

/* Advanced options of the Windows file service: 1 is on and 0 off. */
typedef struct SMB_ADV_CONF {
  int32_t blFollowSymlinks;
  int32_t blWideLinks;
  int32_t blMsdfsRoot;
  int32_t logLevel;
  int32_t blEnableVetoFiles;
  char szVetoFiles[1024];
  int32_t blServerSigning;
  int32_t blVfsDirsort;
  int32_t blEnableNt4Enum;
  int32_t blResetOnZeroVc;
  int32_t blAdvancedDomainOption;
  int32_t winbindExpandGroups; /* how deep groups within groups are looked into: 1 to 99 */
  char szRegisterNic[1024];    /* interfaces, separated by "," */
  int32_t blDefaultMasks;      /* new folders are made 0755 and new files 0744 */
  int32_t blDisableDomainAdmins;
  int32_t blDisableShadowCopy;
} SMB_ADV_CONF;

/* Which options to write, joined. */
enum { SMB_ADV_FILE = 1, SMB_ADV_DOMAIN = 2 };

/* What a cluster of file servers needs. */
typedef struct SMB_CTDB_CONF {
  int32_t blClustering;
  char szIdmapBackend[32];
  char szNetbiosName[128];
  char szClusterAddresses[16384];
} SMB_CTDB_CONF;

TEBO_API_BEGIN

int TEBOWinsIsJoined(void); /* 1 while the machine is a member of a domain, else 0 */
/* The workgroup, or the realm of an Active Directory; whether the machine is a member; and, unless winbind is NULL,
 * whether the service that maps its accounts is enabled. 0 or -1. */
int WINIQuery1(char *domain, int size, int *joined, int *winbind);
/* Whether accounts of other domains that the domain trusts are used: 1 or 0; 1 and 0xD900 where the model can't. */
int TEBOWinIsEnableTrustDomain(void);

/* The identifier of the domain: 1; 0 when the machine is no member, or without the service that maps its accounts; -1. */
int TEBOWinsDomSIDGet(char *sid, int size);
/* The name of the account that has an identifier, as DOMAIN\name. 0 or -1. */
int TEBODomainNameGetBySid(const char *sid, char *name, int size);

/* Appends a page of the users (type 0) or groups (type 1) that the lists of the domain hold, those whose names begin with
 * a pattern (prefix 1) or have it in them; NULL: all. A limit of -1 has no end, an order of 1 ascends and 2 descends. The
 * first one takes the accounts of one domain, or of all for NULL; the second one those whose distinguished name ends
 * with a text, or all for NULL and for the machine's own domain. The number of all matches, or -1: 0xE500 while the lists
 * are being built, 0x0700 when there are none. */
int TEBOWinsDomainUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern,
                               const char *domain, int prefix, int order);
int TEBOWinsDNUGPagingEnum(PTLIBSZLIST *names, int type, int start, int limit, const char *pattern, const char *dn,
                           int prefix, int order);

/* Looks DOMAIN\name up in one of the lists, and copies it as it is spelled there: 1; 0 when it is unknown; or -1. */
int WinsDBCheckDomainUserExist(struct sqlite3 *database, const char *name, char *realName, int size);

/* ---- Advanced options ---- */

int TEBOSMBAdvConfGet(SMB_ADV_CONF *conf); /* 0 and all zero where none are kept; -1 */
/* Writes the options of the kinds SMB_ADV_..., of the interfaces only those that exist. 0; or -1, 0x0700 where none are
 * kept. */
int TEBOSMBAdvConfSet(SMB_ADV_CONF conf, int what);
/* Keeps the names of interfaces that are up, bonds instead of their members. How many are left, or -1. */
int TEBOWinCheckValidNIC(PTLIBSZLIST names);

/* The cluster's keys of the Samba configuration: 0 or -1. */
int TEBOSMBCtdbConfGet(SMB_CTDB_CONF *conf);
int TEBOSMBCtdbConfSet(const SMB_CTDB_CONF *conf);
int TEBOSMBCtdbConfDel(void);

TEBO_API_END
#endif
