/* Volume groups over md arrays, and their logical volumes. A group is "/dev/vg1", a volume "/dev/vg1/volume_1". By name only
 * groups of storage spaces are found: those that clients have on LUNs, and those on disks that no space has, are somebody
 * else's, and may be called the same. A group over new arrays is found once their disks say that they belong to a space
 * (TEBOSpaceDiskBlockSet in space.h). Without RAID support the queries find nothing and run no tool. Functions return 0 or -1
 * unless told otherwise. */
#ifndef TEBOSDK_LVM_H
#define TEBOSDK_LVM_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* A physical volume. */
typedef struct LVM_PV_SB {
  char path[128];
  char vgPath[128]; /* empty when it is in no group of ours */
  char vgUuid[256];
  int pvCount; /* of its group */
} LVM_PV_SB;

typedef struct LVM_PV_SB_LIST {
  LVM_PV_SB *pv;
  struct LVM_PV_SB_LIST *next;
} LVM_PV_SB_LIST;

/* A logical volume. */
typedef struct LVM_LV {
  char name[128];
  char path[257];
  char uuid[256];
  char mapperPath[269];
  char reference[1024]; /* what it carries, kept by the space registry */
  int referenceType;
  uint64_t size; /* in bytes */
  struct LVM_LV *next;
} LVM_LV;

/* A volume group as the tools report it. Sizes are in bytes. */
typedef struct LVM_VG_SB {
  char name[64];
  char path[128];
  char uuid[256];
  uint64_t size, freeSize, extentSize;
  PTLIBSZLIST pvs;
  LVM_LV *lvs;
} LVM_VG_SB;

typedef struct LVM_VG_SB_LIST {
  LVM_VG_SB *vg;
  struct LVM_VG_SB_LIST *next;
} LVM_VG_SB_LIST;

/* A volume group as the space registry keeps it. */
typedef struct LVM_VG_INFO {
  int references;
  char name[64];
  char path[128];
  char uuid[256];
  int pvCount; /* that it is meant to have */
  uint64_t totalSize, freeSize, extentSize;
  int status; /* 1 normal */
  PTLIBSZLIST pvs;
  LVM_LV *lvs;
} LVM_VG_INFO;

typedef struct LVM_PATH {
  int number;
  char vgPath[128];
  char vgName[64];
  char lvName[257]; /* empty for a group's path */
} LVM_PATH;

typedef struct LVM_VG_SEARCH_COND {
  const char *vgUuid; /* either may be NULL */
  const char *pvPath;
} LVM_VG_SEARCH_COND;

TEBO_API_BEGIN

/* ---- Records ---- */

LVM_VG_SB *LVMVgSBAlloc(void);
void LVMVgSBFree(LVM_VG_SB *vg);
LVM_VG_INFO *LVMVgInfoAlloc(void);
void LVMVgInfoFree(LVM_VG_INFO *vg); /* unless somebody else still holds it */
LVM_LV *LVMLvAlloc(void);
void LVMLvFree(LVM_LV *list);
void LVMLvListPush(LVM_LV **list, LVM_LV *lv); /* appends */
LVM_LV *LVMLvDup(const LVM_LV *list);
int LVMPvSBListPush(LVM_PV_SB_LIST **list, LVM_PV_SB *pv); /* in front */
void LVMPvSBListFree(LVM_PV_SB_LIST *list);
void LVMVgSBListFree(LVM_VG_SB_LIST *list);
int LVMVgSBListSearch(const LVM_VG_SB_LIST *list, const LVM_VG_SEARCH_COND *condition,
                      LVM_VG_SB **found); /* 1, 0, -1 */
int LVMVgSB2Info(const LVM_VG_SB *vg, LVM_VG_INFO **info);
int LVMPathParse(const char *path, LVM_PATH *parsed);

/* ---- Queries. Those that find something give 1 with a new record, 0, or -1 ---- */

int LVMIsSupport(void);
int LVMPvScan(void);
int LVMPvSBGet(const char *device, LVM_PV_SB **pv);
int LVMIsDevPV(const char *device);     /* 1 or 0 */
int LVMPvSBEnum(LVM_PV_SB_LIST **list); /* their number */
int LVMVgSBGet(const char *vg, LVM_VG_SB **sb);
int LVMVgSBEnum(LVM_VG_SB_LIST **list); /* their number */
int LVMLvExist(const char *vgPath, const char *name);
int LVMLvUUIDGet(const char *lvPath, char *uuid, size_t size);
int LVMGetLVPath(const char *pvPath, char *lvPath, size_t size); /* of a volume on this physical volume */

/* Whether a device has grown by more than an extent since it became a physical volume. 1, 0 or -1, with its size in KiB. */
int LVMPvExpansible(const char *pvPath, uint64_t *kibibytes);
int LVMVgExpansible(const LVM_VG_INFO *vg, PTLIBSZHASH *sizes); /* how many can grow; their sizes, or NULL */

/* ---- Changes ---- */

int LVMPvCreate(const char *device);
int LVMPvRemove(const char *pvPath);
int LVMPvExpand(const LVM_VG_INFO *vg);
int LVMVgCreate(const char *vgPath, PTLIBSZLIST pvs);
int LVMVgExpand(const char *vgPath, const char *pvPath);
int LVMVgReduce(const char *vgPath, const char *pvPath);
int LVMVgRemove(const char *vgPath);
int LVMVgRename(const char *vgPath, const char *vgName, const char *newName);
int LVMVgActivate(const char *vg); /* a name or, where two have it, a UUID; NULL: all */
int LVMVgDeActivate(const char *vg);
int LVMLvCreate(const char *vgPath, const char *name, uint64_t mebibytes); /* 0, or too much: all that is free */
int LVMLvExpand(const char *vgPath, const char *name, uint64_t mebibytes);
int LVMLvRemove(const char *vgPath, const char *name);
int LVMLvRename(const char *vgPath, const char *oldName, const char *newName);

/* Physical volumes, a group over them and, unless the name is NULL, one volume that fills it. */
int LVMCreate(PTLIBSZLIST pvs, const char *vgPath, const char *lvName, char *uuid, size_t size);
int LVMRemove(const char *vgPath, PTLIBSZLIST pvs); /* everything that can be removed */
int LVMRemoveDev(const char *vgPath);               /* what is left of the group under /dev */
int LVMRemoveLV(const char *pvPath);                /* the pool that lies on this physical volume */

int LVMCleanIllegal(void);      /* groups on plain disks of the appliance: its own lie on arrays */
int LVMDeviceMapperClean(void); /* nodes of groups that no storage space accounts for */
int LVMPoweroff(void);

TEBO_API_END
#endif
