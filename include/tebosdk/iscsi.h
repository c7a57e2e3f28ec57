/* iSCSI targets, the LUNs that they show under numbers, and the initiators that may see them.
 *
 * Their settings are records in lists. A list is a ring of links: its head stands in the record that owns the list, and
 * each record of it has a link, from which ISCSI_RECORD gives the record:
 *
 *   for (ISCSI_LINK *link = all.targets.next; link != &all.targets; link = link->next)
 *     puts(ISCSI_RECORD(link, ISCSI_TARGET_STRUCT)->name); */
#ifndef TEBOSDK_ISCSI_H
#define TEBOSDK_ISCSI_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/space.h>

typedef struct ISCSI_LINK {
  struct ISCSI_LINK *next, *prev;
} ISCSI_LINK;

#define ISCSI_RECORD(link_, type) ((type *)(void *)((char *)(link_)-offsetof(type, link)))

/* Targets and LUNs count from 1, the numbers under which a target shows its LUNs from 0. */
enum { ISCSI_MAX_TID = 256, ISCSI_MAX_LID = 1024, ISCSI_MAX_LUN = 255 };

enum { ISCSI_AUTHEN_NONE = 0, ISCSI_AUTHEN_CHAP = 1, ISCSI_AUTHEN_MUTUAL = 2 };

typedef struct ISCSI_TARGET_STRUCT {
  int32_t tid;
  int32_t enabled;     /* it serves initiators */
  int32_t was_enabled; /* before the last change in the kernel */
  int32_t hdr_chksum, data_chksum;
  int32_t bkp_obj; /* it belongs to a backup */
  char name[256], iqn[256];
  int32_t recv_seg_bytes, send_seg_bytes; /* 512 to 16777215 */
  int32_t max_sessions;
  int32_t authen;
  char username[64], password[64];
  char mutual_username[64], mutual_password[64];
  ISCSI_LINK link;
} ISCSI_TARGET_STRUCT;

enum { ISCSI_LUN_FILE = 1, ISCSI_LUN_BLOCK = 2 };

typedef struct ISCSI_LUN_STRUCT {
  int32_t lid;
  int32_t pre_alloc; /* all of its space is taken in advance */
  int32_t bkp_obj;
  int32_t vaai; /* storage offload: it lies in the extent pool of its volume */
  uint64_t bytes;
  char name[256];
  char rootpath[4095]; /* the volume of a file LUN, the device of a block LUN */
  int32_t type;
  int32_t blocksize; /* 512 or 4096 */
  ISCSI_LINK link;
  int32_t extent_size; /* of the extent pool; 0 unknown, -1 without one */
} ISCSI_LUN_STRUCT;

/* A target shows a LUN under a number. */
typedef struct ISCSI_MAPPING_OBJECT {
  int32_t lun, lid, tid;
  ISCSI_LUN_STRUCT *lun_record; /* borrowed, as the target is; NULL unless they were loaded with it */
  ISCSI_TARGET_STRUCT *target_record;
  ISCSI_LINK link;
} ISCSI_MAPPING_OBJECT;

enum { ISCSI_TARGET_AUTH_NONE = 0, ISCSI_TARGET_AUTH_READ = 1, ISCSI_TARGET_AUTH_RW = 3 };

/* What an initiator may do with a target's LUNs. */
typedef struct ISCSI_ACL_STRUCT {
  int32_t tid;
  char initiator[256]; /* its iSCSI name */
  int32_t authority;
  ISCSI_LINK link;
} ISCSI_ACL_STRUCT;

typedef struct ISCSI_TARGET_MASKING {
  int32_t count;
  ISCSI_LINK acls; /* ISCSI_ACL_STRUCT */
} ISCSI_TARGET_MASKING;

/* What to load. Without a condition for a file all of it is loaded. */
enum {
  ISCSI_LOAD_TARGETS = 0x1000,
  ISCSI_LOAD_LUNS = 0x2000,
  ISCSI_LOAD_MAPPINGS = 0x4000,
  ISCSI_LOAD_ALL = 0x7000,    /* everything but what belongs to a backup */
  ISCSI_WITH_BACKUPS = 0x400, /* beside ISCSI_LOAD_ALL: that, too */
  ISCSI_ONLY_MAPPED = 0x200,  /* targets and LUNs with a mapping among the loaded ones, and whole mappings */
  ISCSI_BY_TID = 0x1,         /* targets and mappings */
  ISCSI_BY_TIDS = 0x100,
  ISCSI_BY_TARGET_NAME = 0x4,
  ISCSI_BY_IQN = 0x8,
  ISCSI_BY_ROOTPATH = 0x2,
  ISCSI_BY_LUN_NAME = 0x10,
  ISCSI_BY_LID = 0x20, /* LUNs and mappings */
  ISCSI_BY_LIDS = 0x80,
  ISCSI_BY_LUN = 0x40 /* mappings: the number */
};

typedef struct ISCSI_CONF_QUERY {
  uint32_t flags;
  int32_t tid, lid, lun;
  const char *rootpath, *target_name, *lun_name, *iqn;
  const int32_t *tids, *lids;
  int32_t tid_count, lid_count;
} ISCSI_CONF_QUERY;

/* What was loaded. It owns the records of its lists. */
typedef struct ISCSI_TARGET {
  int32_t lun_count, target_count, mapping_count;
  ISCSI_LINK luns, targets, mappings;
} ISCSI_TARGET;

enum { ISCSI_CONNECTION_NONE = 0, ISCSI_CONNECTION_OPEN = 1, ISCSI_CONNECTION_OFFLINE = 2 };

typedef struct ISCSI_CONNECTION_STATUS {
  int32_t status;
} ISCSI_CONNECTION_STATUS;

/* What a changed LUN record asks for. */
enum { ISCSI_LUN_MOVED = 2, ISCSI_LUN_GROWN = 4, ISCSI_LUN_RENAMED = 8 };

/* A scheduled backup of a LUN. */
typedef struct LUNBKP_TASK {
  char lunname[256];
  char full_path[4095]; /* where the backup goes */
  char backup_user[1024];
  char last_bkp_time[24];
  char bkp_server[256], bkp_ip[20];
  char server_passwd[1024];
  int32_t last_bkp_result, stage;
  int32_t dest_type; /* 1 network, 2 internal, 3 external */
  uint64_t lunsize;
  int32_t schedule_id;
  int32_t blocksize;
} LUNBKP_TASK;

/* A running operation on a LUN. */
typedef struct ISCSI_PROGRESS {
  int32_t lid;
  int32_t pid;
  int32_t step;
  uint64_t done, total; /* in bytes */
  char org_path[128];   /* where the LUN is */
  char new_path[128];   /* where it will be */
  char name[256];
  int32_t use_mapped; /* for whoever tells of it: the total is what the kernel has mapped of the LUN */
} ISCSI_PROGRESS;

TEBO_API_BEGIN

/* ---- The settings: a section for each record. Each call takes the lock of its file, which its caller must not hold.
 *      0 or -1 unless told otherwise ---- */

/* Write a record's keys; other keys of its section stay. With tid or lid 0 the lowest free one is taken, under the same
 * lock, and stands in the record. An update of a target fails when there is no such target. */
int TEBOiSCSIConfTargetAdd(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSIConfTargetUpdate(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSIConfLunAdd(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSIConfLunUpdate(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSIConfMappingAdd(int tid, int lid, int lun);
int TEBOiSCSIConfACLAdd(int tid, const char *initiator, int authority);
int TEBOiSCSIConfACLUpdate(int tid, const char *initiator, int authority);

/* What isn't there is removed already. A target's initiators go with it. */
int TEBOiSCSIConfTargetRemove(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSIConfTargetACLsRemove(int tid);
int TEBOiSCSIConfLunRemove(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSIConfMappingRemove(int tid, int lid);
int TEBOiSCSIConfACLRemove(int tid, const char *initiator);

int TEBOiSCSIConfACLIsExist(int tid, const char *initiator);      /* 1, 0 or -1 */
int TEBOiSCSIConfACLLoad(int tid, ISCSI_TARGET_MASKING *masking); /* appends; on failure the list is empty */
int TEBOiSCSIACLIsIncluded(ISCSI_TARGET_MASKING *masking, const ISCSI_ACL_STRUCT *acl); /* by name: 1, 0 or -1 */

/* Adds to the changes what the wanted LUN differs in. -1 with the error kErrBufferTooSmall when it is smaller. */
int TEBOiSCSIConfLunStatusCheck(const ISCSI_LUN_STRUCT *wanted, const ISCSI_LUN_STRUCT *stored, uint32_t *changes);

/* Give a new list; without a file 0 and the list as it was. How many sections there are, or -1. */
int TEBOiSCSIConfSectionEnum(const char *path, PTLIBSZLIST *names);

/* Records from the keys of a section, released with free(). */
int TEBOiSCSITargetStructCreate(PTLIBSZHASH section, ISCSI_TARGET_STRUCT **target);
int TEBOiSCSILunStructCreate(PTLIBSZHASH section, ISCSI_LUN_STRUCT **lun);
int TEBOiSCSIMappingObjectCreate(PTLIBSZHASH section, ISCSI_MAPPING_OBJECT **mapping);
int TEBOiSCSIACLStructCreate(PTLIBSZHASH section, ISCSI_ACL_STRUCT **acl);

/* ---- Loading what a query selects ---- */

/* The record's counts must be 0. 0, or -1 and nothing is loaded. */
int TEBOiSCSIConfGet(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf);
void TEBOiSCSIConfFree(ISCSI_TARGET *conf); /* the records, not the argument */

/* The steps of it. Loading gives how many records the list has then, or -1 and the list is empty. */
int TEBOiSCSIConfTargetLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf);
int TEBOiSCSIConfLunLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf);
int TEBOiSCSIConfMappingLoad(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf);
int TEBOiSCSIConfMappingMake(ISCSI_TARGET *conf); /* points mappings to their records */
int TEBOiSCSIConfFilter(const ISCSI_CONF_QUERY *query, ISCSI_TARGET *conf);

/* Whether a section fits a query, 1 or 0. Whoever loads targets, LUNs or mappings gives all their conditions. */
int TEBOiSCSISectionAccept(const ISCSI_CONF_QUERY *query, PTLIBSZHASH section);
int TEBOiSCSIIsTidExist(const ISCSI_CONF_QUERY *query, int tid); /* 1: the query lists it */

/* How many have the name, or -1. */
int TEBOiSCSIIsTargetNameExist(const char *name);
int TEBOiSCSIIsLunNameExist(const char *name);

int TEBOiSCSIIsTargetLunMapped(int tid, int lun); /* 1: the target shows a LUN under the number; 0 or -1 */

/* The lowest free number, or -1. It is free only until somebody else takes it. */
int TEBOiSCSIUnMappedLun(int tid);
int TEBOiSCSIUnusedTIDFind(void);
int TEBOiSCSIUnusedLIDFind(void);

/* A free name: the given one with a number from 1 upward behind it. 0 or -1. */
int TEBOiSCSIUnusedNameFind(const char *base, char *name, int size);
int TEBOiSCSIUnusedLunNameFind(const char *base, char *name, int size);

/* ---- Scheduled backups of LUNs. A task has a name that its maker chose ---- */

/* Above 0 with the task; what its section doesn't tell stays as it is in the record. 0 when there is none, or -1. */
int lunbkp_taskconfig_get(const char *name, LUNBKP_TASK *task);
int lunbkp_taskconfig_set(const char *name, const LUNBKP_TASK *task);
int lunbkp_taskconfig_remove(const char *name); /* 0 also when there is none */
/* The tasks of a LUN follow its new name and size, or go with it when the first argument is NULL. */
int lunbkp_taskconfig_update(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old);
int TEBOiSCSIGetTaskByLunName(const char *lun, LUNBKP_TASK *task); /* the first; -1 when there is none */
int TEBOiSCSILunTaskGetSchIDByName(const char *lun);               /* its schedule, or -1 */

/* ---- Targets, in the settings and in the kernel. 0 or -1 unless told otherwise. To remove, enable, disable, load or
 *      unload one its id is enough, and the settings tell the rest; a record with another name than the target of that id
 *      has now is refused ---- */

/* Gives the record its id. An enabled target serves at once; when it can't, -1, and it stays configured. */
int TEBOiSCSITargetCreate(ISCSI_TARGET_STRUCT *target);
/* New settings for the target of this id. When they can't be had in force, it goes on with the old ones: -1. */
int TEBOiSCSITargetUpdate(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSITargetRemove(ISCSI_TARGET_STRUCT *target); /* with its mappings and initiators */
/* From now on, and after each start of the machine. */
int TEBOiSCSITargetEnable(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSITargetDisable(ISCSI_TARGET_STRUCT *target);
int TEBOiSCSITargetLoad(ISCSI_TARGET_STRUCT *target);   /* enables it, and connects to the name server */
int TEBOiSCSITargetUnload(ISCSI_TARGET_STRUCT *target); /* for now: the settings stay */

/* 1: the kernel has it; 2: it is open to initiators. The record may be NULL. */
int TEBOiSCSITargetStatusGet(int tid, const ISCSI_TARGET_STRUCT *target);
int TEBOiSCSITargetConnectionStatusGet(int tid, ISCSI_CONNECTION_STATUS *status);
int TEBOiSCSIEnabledTargetCount(void);                                     /* or -1 */
int TEBOiSCSIAliveTargetCount(void);                                       /* that the kernel has; or -1 */
int TEBOiSCSITotalSizeGet(const ISCSI_CONF_QUERY *query, uint64_t *bytes); /* of the selected LUNs */

int TEBOiSCSITargetMaskingGet(int tid, ISCSI_TARGET_MASKING *masking); /* a new list of its initiators */
void TEBOiSCSITargetMaskingFree(ISCSI_TARGET_MASKING *masking);

/* ---- Which target shows which LUN, under which number. Initiators stay connected. 0 or -1 ---- */

/* Above ISCSI_MAX_LUN the lowest free number is taken. A target shows a LUN once. */
int TEBOiSCSIMappingAdd(int tid, int lid, int lun);
int TEBOiSCSITargetMappingsAdd(int tid, const int32_t *lids, int count);
int TEBOiSCSILunMappingsAdd(const int32_t *tids, int lid, int count);
int TEBOiSCSIMappingRemove(int tid, int lid);
int TEBOiSCSITargetMappingsRemove(int tid, const int32_t *lids, int count);
int TEBOiSCSILunMappingsRemove(const int32_t *tids, int lid, int count);
/* Out of the kernel only. The record, with what it joins, may be NULL. */
int TEBOiSCSIMappingUnload(int tid, int lid, ISCSI_MAPPING_OBJECT *mapping);
int TEBOiSCSIMappingStatusGet(int tid, int lid, const ISCSI_MAPPING_OBJECT *mapping); /* 0x30 in the kernel, else 0 */
/* The lowest free number of each target, by its id; -1 when it has none. */
int TEBOiSCSIIUnMappedLunsGet(const int32_t *tids, int count, int32_t luns[ISCSI_MAX_TID + 1]);

/* ---- Which initiators see a target's LUNs, and may write. All of a batch are of one target. 0 or -1; also 0, with
 *      nothing done, where the kernel's target knows no such rights ---- */

int TEBOiSCSIMaskingCreate(ISCSI_ACL_STRUCT *acl);
int TEBOiSCSIMaskingRemove(ISCSI_ACL_STRUCT *acl);
int TEBOiSCSIMaskingUpdate(ISCSI_ACL_STRUCT *acl);
int TEBOiSCSIMaskingsCreate(ISCSI_ACL_STRUCT *acls, int count);
int TEBOiSCSIMaskingsRemove(ISCSI_ACL_STRUCT *acls, int count);
int TEBOiSCSIMaskingsUpdate(ISCSI_ACL_STRUCT *acls, int count);

/* ---- LUNs ---- */

/* How large a file LUN is, by its files. 0 or -1. */
int TEBOiSCSILunSizeGet(const ISCSI_LUN_STRUCT *lun, uint64_t *bytes);
/* The extent size of a volume's pool for storage offload, and its logarithm. 0; -1 with both -1. */
int TEBOiSCSIVAAIExtentSizeAndShiftGet(const char *volume, uint32_t *size, uint32_t *shift);

/* The settings of LUNs that came with their disks. How many a volume had that were not known; -1 when it can't be read. */
int TEBOiSCSIConfRestoreFile(const char *volume);
/* 1, 0 when the LUN of the space is known, or -1. When another LUN has the name, a number makes it a new one. */
int TEBOiSCSIConfRestoreBlock(SPACE_INFO *space);

/* The operation on a LUN; on any one for -1. 1 with the record, 0 when none runs, -1. */
int TEBOiSCSIProgressRead(int lid, ISCSI_PROGRESS *progress);

/* Takes the LUNs of a crashed space off the network. They stay configured, without a target. 0; -1 when one of them stays. */
int TEBOiSCSICrashHandler(SPACE_INFO *space);

TEBO_API_END
#endif
