/* High availability: two appliances that work as one.
 *
 * The pair is run by a package of its own, /usr/tebo/teboha/lib/libteboha.so, whose entries the hooks below call by name:
 * TEBOHASpaceCreateDL calls TEBOHASpaceCreate. Without it high availability doesn't run. */
#ifndef TEBOSDK_HA_H
#define TEBOSDK_HA_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* ---- Access to the package. Negative: there is none, or it lacks the entry; else TEBOHADlClose() gives it back ---- */

int TEBOHADlInit(void);
int TEBOHADlGetFP(const char *entry, void (**function)(void));
void TEBOHADlClose(void);
void *TEBOHADlKeepHandle(void *handle); /* its argument */
void TEBOHADlKeepHandleRelease(void *handle);

/* ---- State of the pair: 1 or 0. The queries of the last group take the package's own arguments; -1 without it ---- */

int TEBOHAIsRunning(void);
int TEBOHAIsActive(void); /* this machine serves the users */
int TEBOHAIsUpgradingDL(void);
int TEBOHANodeRoleGetDL(const void *, ...);

int TEBOHAGetHAHostnameDL(const void *, ...);
int TEBOHAGetHANetinfoDL(const void *, ...);
int TEBOHAGetHeartbeatIFDL(const void *, ...);
int TEBOHAGetMacDL(const void *, ...);
int TEBOHAGetOriginalHostnameDL(const void *, ...);
int TEBOHAGetRelatedIFInfoDL(const void *, ...);
int TEBOHAGetRelatedIPDL(const void *, ...);
int TEBOHAGetRelatedNetmaskDL(const void *, ...);
int TEBOHAGetSNDL(const void *, ...);
int TEBOHALogMessageSendDL(const void *, ...);
int TEBOHALogMessageWriteDL(const void *, ...);

/* ---- Hooks: they let the package repeat a change of the storage on the other machine, or ask it about that machine.
 *      Each gives the package's result; without the package -1, or 0 where the result is a size. Spaces and requests
 *      are records of the caller's module, an intptr_t is a number or a pointer that the package understands ---- */

int TEBOHASpaceCreateDL(const void *space, const char *device);
int TEBOHASpaceDeleteDL(const void *space);
int TEBOHASpaceExpandAdddiskDL(const void *request);
int TEBOHASpaceExpandResizeDL(const void *space, const char *device);
int TEBOHASpaceExpandUnallocDL(const void *request);
int TEBOHASpaceMetaSetDL(intptr_t space);
int TEBOHASpaceRepairDL(const void *space);
int TEBOHASpaceRepairResDL(int result);
int TEBOHASpaceUnusedUndeployDL(const void *unusedSpace);
int TEBOHADataScrubbingReqDL(intptr_t space, const char *text, int flag); /* the flag is 0 or 1 */

/* The replicated device of a space: its name goes into the buffer. */
int TEBODrbdNameGetDL(const void *space, char *name, size_t size);
int TEBOHADrbdLoadDL(const void *space, const char *device, char *name, size_t size);
int TEBOHADrbdUnloadDL(const void *space);

int TEBOHADumpDiskConfDL(const void *space); /* NULL: of all disks */
int TEBOHADumpDiskConfExDL(const void *space, const void *disks);
uint64_t TEBOHAGetPartitionSizeDL(const char *disk, int partition);
uint64_t TEBOHAGetRemoteSSDCachePartOffsetDL(const char *disk);

int TEBOHAFlashcacheCreateDL(intptr_t, intptr_t);
int TEBOHAFlashcacheRemoveDL(intptr_t);
int TEBOHAFlashcacheRepairDL(intptr_t);
int TEBOHAFlashcacheDoSysctlSetDL(intptr_t, intptr_t, intptr_t, intptr_t);
int TEBOHAChkPassiveSSDCacheDL(intptr_t, intptr_t, intptr_t);

int TEBOHACheckRemoteHddDL(intptr_t, intptr_t, intptr_t);
int TEBOHACheckRemoteMemorySizeDL(intptr_t);
int TEBOHACheckRemoteSpaceDL(intptr_t, intptr_t);
int TEBOHAIsHybridDL(intptr_t, intptr_t);
void TEBOHAGetOverviewStatusDL(intptr_t, intptr_t);
int TEBOHAUpgradeHandleDL(intptr_t);

/* ---- Priority: while high availability runs, the hooks of the storage web programs run at a raised one ---- */

/* 1 when the calling process is such a program, else 0. */
int TEBOHAChkIfChangePriority(void);

/* The calling process's nice value, I/O priority as the kernel encodes it, and what shifts its choice when memory runs
 * out: on the kernel's present scale or, when that can't be read, on the old one; the other stays as it was. 1; 0 on
 * failure. */
int TEBOHAGetPriority(int *nice, int *ioPriority, int *oomScoreAdjustment, int *oomAdjustment);

/* Sets the same; the old scale is used only when the present one is refused. INT_MIN leaves a scale alone. 0 or -1. */
int TEBOHASetPriority(int nice, int ioPriority, int oomScoreAdjustment, int oomAdjustment);

/* ---- The pair itself ---- */

/* Removes the partitions of foreign disks: those whose serial number is not the one that the package has recorded for
 * their place. 0, also when high availability doesn't run; -1 on failure, with the list filtered so far. */
int TEBOHAFilterPartition(PTLIBSZLIST partitions);

/* 1 while the pair is in safe mode, else 0. */
int TEBOHAIsSafemode(void);

/* Stops high availability. The exit status of the package's script; -1 when it doesn't run. */
int TEBOHAStop(void);

TEBO_API_END
#endif
