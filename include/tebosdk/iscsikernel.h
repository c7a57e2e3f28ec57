/* The kernel's iSCSI target: how targets and LUNs get there, who is connected, and the name server that knows of them. */
#ifndef TEBOSDK_ISCSIKERNEL_H
#define TEBOSDK_ISCSIKERNEL_H

#include <tebosdk/iscsi.h>

enum { ISCSI_NONE = 0, ISCSI_IET = 1, ISCSI_LIO = 2 }; /* which target the kernel has */

/* An initiator's session. */
typedef struct ISCSI_SESSION {
  int32_t state; /* 1 */
  char ip[46];
  char sid[128];
  char initiator[256];
  int32_t cid;
  ISCSI_LINK link;
} ISCSI_SESSION;

typedef struct ISCSI_SESSION_LIST {
  int32_t count;
  ISCSI_LINK sessions;
} ISCSI_SESSION_LIST;

/* The iSNS server that learns of the targets. */
typedef struct ISCSI_ISNS_CONF {
  int32_t enabled;
  char address[512];
} ISCSI_ISNS_CONF;

typedef struct ISCSI_UUID { /* numbers as the machine has them */
  uint32_t time_low;
  uint16_t time_mid, time_hi_and_version;
  uint8_t clock_seq_hi_and_reserved, clock_seq_low;
  uint8_t node[6];
} ISCSI_UUID;

typedef struct ISCSI_MD5_CTX {
  uint32_t state[4];
  uint32_t count[2]; /* of bytes, the low word first */
  uint8_t buffer[64];
} ISCSI_MD5_CTX;

TEBO_API_BEGIN

int TEBOiSCSIIETLIOSupport(void);    /* which target this model has */
int TEBOiSCSIIsTargetAlive(int tid); /* 1 when the kernel has the target, else 0 */

/* All that are to serve; one that fails keeps no other off the network. 0 or -1. */
int TEBOiSCSIStartAll(void);
/* Takes all out of the kernel, up to the first that stays. The settings stay. 0 or -1. */
int TEBOiSCSIStopAll(void);

/* Who is connected: how many, or -1 with an empty list. The list is a new one. */
int TEBOiSCSISessionStateListGet(int tid, ISCSI_SESSION_LIST *list);
int TEBOiSCSISessionStateListFree(ISCSI_SESSION_LIST *list); /* the records; 0 or -1 */
void TEBOiSCSIStateListFree(ISCSI_SESSION_LIST *list);

/* ---- The iSNS server, where initiators find the targets. 0 or -1 unless told otherwise ---- */

int TEBOiSCSIiSNSConfGet(ISCSI_ISNS_CONF *conf);       /* 1; 0 when nothing was ever set; -1 */
int TEBOiSCSIiSNSConfSet(const ISCSI_ISNS_CONF *conf); /* and connects, which takes 5 seconds, or disconnects */
int TEBOiSCSIiSNSConnect(void);
int TEBOiSCSIiSNSDisconnect(void);  /* 0 also when it isn't connected */
int TEBOiSCSIiSNSIsConnected(void); /* 1 or 0 */
int TEBOiSCSIiSNSTargetRegister(const ISCSI_TARGET_STRUCT *target);
int TEBOiSCSIiSNSTargetDeregister(const ISCSI_TARGET_STRUCT *target);

/* ---- The kernel's older target (ISCSI_IET). 0 or -1 unless told otherwise ---- */

int TEBOiSCSIIETIsTargetAlive(int tid);                 /* 1 or 0 */
int TEBOiSCSIIETIsLunAlive(int tid, int number);        /* 1 or 0 */
int TEBOiSCSIIETTargetAdd(ISCSI_TARGET_STRUCT *target); /* without LUNs */
int TEBOiSCSIIETTargetUpdate(const ISCSI_TARGET_STRUCT *target, const ISCSI_TARGET_STRUCT *old);
int TEBOiSCSIIETTargetEnable(ISCSI_TARGET_STRUCT *target);
/* Logs initiators out, which takes up to 20 seconds. For good, when the record says that it is enabled. */
int TEBOiSCSIIETTargetDisable(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSIIETLunMappingAdd(ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number);
int TEBOiSCSIIETLunMappingRemove(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number);

/* ---- The kernel's newer target (ISCSI_LIO). 0 or -1 unless told otherwise. A target has one group of addresses: 0 ---- */

int TEBOiSCSILIOIsModuleAlive(void);                     /* 1 or 0 */
int TEBOiSCSIIsDirectory(const char *path, int *exists); /* 1 or 0; *exists (may be NULL): there is something */
char *TEBOiSCSIStrCaseLower(const char *text, char *lower, size_t size); /* ASCII letters; the second argument */

/* LUNs. One whose file is missing isn't loaded, nor one with storage offload where the kernel has none. */
int TEBOiSCSILIOLunLoad(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSILIOLunUnload(const ISCSI_LUN_STRUCT *lun); /* fails while a target shows it */
int TEBOiSCSILIOLunIsLoad(const ISCSI_LUN_STRUCT *lun); /* 1 or 0: from the place that the record tells */
int TEBOiSCSILIOLunStatusGet(int lid);                  /* 12: loaded; else 0 */
int TEBOiSCSILIOLunHbaPath(const ISCSI_LUN_STRUCT *lun, char *path, int size); /* its folder in the kernel */
int TEBOiSCSILIOLunFileioCreateVirtdev(const ISCSI_LUN_STRUCT *lun);           /* the steps of loading */
int TEBOiSCSILIOLuniBlockCreateVirtdev(const ISCSI_LUN_STRUCT *lun);

/* Deleted LUNs with storage offload. Each waits in the trash of its volume until the kernel has freed its extents. Its
 * record there has the volume, the LUN's id, and a name of its own. 0 or -1 unless told otherwise. */

/* Moves a LUN there, which no target may show any more. Another process frees it at once, or TEBOiSCSIVAAITrashClean()
 * later; then one on a volume that can't be written stays where it is: 0. */
int TEBOiSCSIVAAIFileRemove(const ISCSI_LUN_STRUCT *lun, int later);
int TEBOiSCSIVAAITrashCount(void); /* how many there are on all volumes; also names what has no name yet */
int TEBOiSCSIVAAITrashClean(void); /* frees all that are named; -1 when one of them stays */
int TEBOiSCSIVAAITrashFileRename(const char *volume, int lid, int snapshot, const char *name, char newName[256]);
int TEBOiSCSITrashVAAILUNDelete(const ISCSI_LUN_STRUCT *trashed);
int TEBOiSCSIVAAILunReload(const ISCSI_LUN_STRUCT *trashed); /* into the kernel, where no target shows it */
int TEBOiSCSIVAAILunUnload(const ISCSI_LUN_STRUCT *trashed);

/* What a target shows, to the initiators that may see it. Another LUN under the number: -1, and that stays. */
int TEBOiSCSILIOMappingAdd(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number,
                           ISCSI_TARGET_MASKING *masking);
int TEBOiSCSILIOMappingRemove(const ISCSI_TARGET_STRUCT *target, const ISCSI_LUN_STRUCT *lun, int number);
int TEBOiSCSILIOTargetPortRemove(const char *iqn, int group, int number); /* once no initiator sees it */

/* Targets. Loading builds one, closed, or mends it; enabling also shows its LUNs and opens it, for good. What can't be
 * shown is left out. */
int TEBOiSCSILIOTargetLoad(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSILIOTargetAdd(ISCSI_TARGET_STRUCT *target); /* opens it without LUNs, for now */
int TEBOiSCSILIOTargetUpdate(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSILIOTargetEnable(ISCSI_TARGET_STRUCT *target, ISCSI_TARGET_MASKING *masking);
int TEBOiSCSILIOTargetDisable(ISCSI_TARGET_STRUCT *target); /* for good; it stays in the kernel */
int TEBOiSCSILIOTargetAllow(const ISCSI_TARGET_STRUCT *target);
int TEBOiSCSILIOTargetDisallow(const ISCSI_TARGET_STRUCT *target);      /* for now: the settings stay */
int TEBOiSCSILIOTargetRemove(ISCSI_TARGET_STRUCT *target);              /* out of the kernel, for good */
int TEBOiSCSILIOTargetUnload(ISCSI_TARGET_STRUCT *target);              /* the same */
int TEBOiSCSILIOTargetIQNRemove(const char *iqn);                       /* out of the kernel, for now */
int TEBOiSCSILIOIsTargetAlive(const char *iqn, int group, int *exists); /* 1 or 0 */
int TEBOiSCSILIOTargetPortalGroupAdd(const char *iqn, int group);
int TEBOiSCSILIOTargetPortalGroupRemove(const char *iqn, int group);
int TEBOiSCSILIOTargetNetworkPortalSetAdd(const char *iqn, int group); /* on all addresses of the machine */
int TEBOiSCSILIOTargetNetworkPortalAdd(const char *iqn, int group, const char *address);   /* "[...]" for IPv6 */
int TEBOiSCSILIOTargetNetworkPortalRemove(const char *iqn, int group, const char *portal); /* "ADDRESS:3260" */
int TEBOiSCSILIOTargetAuthEnable(const char *iqn, int group);
int TEBOiSCSILIOTargetAuthDisable(const char *iqn, int group);
int TEBOiSCSIStatusFileReadChar(const char *path, int *value); /* the number in its first line; an empty file: 0 */

/* Initiators. One named "...:default.acl" stands for all that have no rights of their own. */
int TEBOiSCSILIOTargetACLAdd(const ISCSI_TARGET_STRUCT *target); /* all that the settings have */
int TEBOiSCSILIOTargetNodeACLAdd(const char *iqn, int group, const char *initiator);
int TEBOiSCSILIOTargetNodeACLRemove(const char *iqn, int group, const char *initiator);
/* Everybody's name and password: what initiators say (ISCSI_AUTHEN_CHAP), what the target answers (_MUTUAL). */
int TEBOiSCSILIOTargetChapAuthAdd(int type, const char *iqn, int group, const char *user, const char *password);
int TEBOiSCSILIOTargetMaskingsChapAuthAdd(const ISCSI_TARGET_STRUCT *target, int group); /* of all other initiators */

/* What an initiator sees, and whether it may write. On a volume that can only be read nobody may. */
int TEBOiSCSILIOTargetLunACLInitiatorAdd(const char *iqn, int group, const char *initiator, int number);
int TEBOiSCSILIOTargetLunACLInitiatorRemove(const char *iqn, int group, const char *initiator, int number);
int TEBOiSCSILIOTargetLunACLInitiatorsAdd(const char *iqn, int group, int number, ISCSI_TARGET_MASKING *masking);
int TEBOiSCSILIOTargetLunACLInitiatorsRemove(const char *iqn, int group, int number);
int TEBOiSCSILIOTargetLunInitiatorRW(const char *iqn, int group, const ISCSI_ACL_STRUCT *acl, int number);
int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsSoftLink(const char *iqn, int group, const char *initiator);
int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRWSet(const char *iqn, int group, const char *initiator,
                                                       int authority);
int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunsRemove(const char *node); /* the initiator's folder in the kernel */
int TEBOiSCSILIOTargetPortalGroupACLInitiatorLunRemove(const char *node, int number);

/* ---- The serial number of a LUN, as text of 36 letters: initiators know it again by that ---- */

/* From its name and a MAC address, "02:1A:2B:3C:4D:5E", or with NULL the machine's own. */
int TEBOiSCSIUUIDGenMD5FromName(char *serial, int size, const ISCSI_LUN_STRUCT *lun, const char *mac);
int TEBOiSCSINameSpace(ISCSI_UUID *space);
int TEBOiSCSINameSpaceFromMac(ISCSI_UUID *space, const char *mac);
void TEBOiSCSIFormatUUIDV3V5(ISCSI_UUID *uuid, const uint8_t hash[16], int version);
int TEBOiSCSIUUID2String(char *text, int size, ISCSI_UUID uuid); /* as snprintf */

void TEBOiSCSIMD5Init(ISCSI_MD5_CTX *context);
void TEBOiSCSIMD5Update(ISCSI_MD5_CTX *context, const void *data, uint32_t length);
void TEBOiSCSIMD5Final(uint8_t digest[16], ISCSI_MD5_CTX *context);
void TEBOiSCSIMD5Transform(uint32_t state[4], const uint8_t block[64]);

TEBO_API_END
#endif
