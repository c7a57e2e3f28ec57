/* The Windows domain that the machine takes accounts from. */
#ifndef TEBOSDK_WINS_H
#define TEBOSDK_WINS_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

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

/* What [global] of the Samba configuration says about the domain. */
typedef struct WIN_ADS_VALUES {
  char security[32];
  char realm[528];
  char workgroup[128];
} WIN_ADS_VALUES;

TEBO_API_BEGIN

int TEBOWinsIsJoined(void); /* 1 while the machine is a member of a domain, else 0 */
/* The workgroup, or the realm of an Active Directory; whether the machine is a member; and, unless winbind is NULL,
 * whether the service that maps its accounts is enabled. 0 or -1. */
int WINIQuery1(char *domain, int size, int *joined, int *winbind);

int TEBOWinADSJoined(void); /* 1 while that domain is an Active Directory, else 0 */
/* Whose an account of that name is: AUTH_LOCAL, AUTH_DOMAIN or AUTH_LDAP; or -1. */
int IsDomainUG(const char *name);
/* 1 when both are the same account of a domain, which has a short name and one in the directory; else 0. */
int WinsDomUserNameComp(const char *first, const char *second);

/* ---- Workgroup and WINS server: 0 or -1 unless a comment says otherwise ---- */

int BlTLIBIsWorkGroupName(const char *name);     /* 1 when a workgroup may have the name, else 0 */
int TEBOWorkgroupGet(char *workgroup, int size); /* "" where none is set */
int TEBOWorkgroupSet(const char *workgroup);
int TEBOWinsGet(char *server, int size); /* "" where none is set */
/* An address sets the server by hand; "" takes the one that DHCP offers, or none. */
int TEBOWinsSet(const char *server);
int TEBOWinCheckWINS(void);                      /* follows DHCP, where the server is DHCP's; as TEBOWinsSet */
int TEBONetGetDhcpWins(char *servers, int size); /* 1 when DHCP offers some; 0; -1 also without a network */
int WINIResetADSRelatedValues(int wanted, const WIN_ADS_VALUES *values); /* 1 when set; 0 when not wanted; -1 */
int TrimMarkElements(PTLIBSZHASH section); /* Removes the comments among a section's keys. Their number, or -1 */
int TEBOWinsSetSectionKey(const char *section, const char *key, const char *value); /* "global", "home" or "printers" */
/* Replaces accounts in a list with commas by their new names; those of groups begin with "@". To be freed; or NULL. */
char *TEBOWinIReplaceOldName(const char *names, PTLIBSZHASH users, PTLIBSZHASH groups);
int WebfmDomValidShareReloadClean(void); /* The file manager asks anew which shares are valid */

/* ---- Being a member ---- */

/* Whether the controllers know the machine, in an Active Directory (1) or an older domain (0); its account is renewed
 * where that helps. 0 or -1. */
int TEBOWinTestJoin(int ads);
int BlTLIBUserPassDCAuth(const char *user,
                         const char *password); /* 1 when the controller takes them for right; else 0 */
/* The account that asks the domain questions, which the domain's tool keeps: 0 or -1. */
int TEBOWinGetWbinfoAuthUser(char *domain, int domainSize, char *user, int userSize, char *password, int passwordSize);
void TEBOWinSetWbinfoAuthUser(const char *domain, const char *user, const char *password);
int TEBOWinWinbindd(int on);         /* whether the system looks accounts up in the domain, too: 0 or -1 */
int TEBOSetDomainConfig(int joined); /* notes membership, and starts or stops the service that maps accounts: 0 or -1 */

/* ---- What a join finds out and leaves behind ---- */

/* Asks controllers (a list with commas, ports allowed) for the domain's short name, and keeps it. 0 or -1. */
int WINIWorkgroup(char *workgroup, int size, const char *controllers);
int WINIReadADSWorkgroup(char *workgroup, int size); /* the name that was kept: 0 or -1 */
int TLIBWinIGetPDCIP(char *address);                 /* of 16 bytes. 1 or -1 */
int TEBOWinIGetKDCIP(char *addresses, int size);     /* with ports, between commas. 1 or -1 */
int TEBOWinConfKDCGet(char *address, int size);      /* the administrator's choice, or "". 0 or -1 */
int TEBOWinConfKDCSet(const char *address);          /* 0 or -1 */
int TEBOWinDomainInfoSet(const char *key, const char *format, ...) __attribute__((format(printf, 2, 3))); /* 0 or -1 */
/* A controller's name: 1; 0 when there is none or it was found more than 30 seconds ago; or -1. */
int TEBOWinDomainInfoDCGet(const char *nameKey, const char *timeKey, char *name, int size);
/* How the running operation goes: "start", "success" or its first error, and who reported that. 0 or -1. */
int ErrWINIState1Set(const char *function, const char *message);
int ErrWINIState1Get(char *function, int functionSize, char *message, int messageSize);

/* ---- Advanced options ---- */

int TEBOSMBAdvConfGet(SMB_ADV_CONF *conf); /* 0 and all zero where none are kept; -1 */
/* Writes the options of the kinds SMB_ADV_..., of the interfaces only those that exist. 0; or -1, kErrVanished where none are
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
