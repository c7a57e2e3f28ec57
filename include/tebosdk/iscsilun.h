/* LUNs: the files that they lie in, and how far a long operation on one has come. */
#ifndef TEBOSDK_ISCSILUN_H
#define TEBOSDK_ISCSILUN_H

#include <tebosdk/iscsi.h>

/* How a file grows: without taking space, by writing zeros, by reserving space. */
enum { ISCSI_GROW_SPARSE = 1, ISCSI_GROW_ZEROS = 2, ISCSI_GROW_RESERVED = 3 };

/* The steps of an operation, as ISCSI_PROGRESS has them. */
enum { ISCSI_STEP_UPDATE = 0, ISCSI_STEP_COPY = 1, ISCSI_STEP_CREATE = 2, ISCSI_STEP_GROW = 3, ISCSI_STEP_FAILED = 9 };

TEBO_API_BEGIN

/* ---- LUNs, in the settings, on their volume or space, and in the kernel. 0 or -1 unless told otherwise ---- */

/* Makes an empty one and gives the record its id. On a full volume it is smaller, as the record then tells. One whose
 * making was interrupted is finished. */
int TEBOiSCSILunCreate(ISCSI_LUN_STRUCT *lun);
/* With all its data, its mappings and its backup tasks. Its id is enough; a record with another name than the LUN of that
 * id has now is refused, here and where LUNs are loaded. On failure it is as it was. */
int TEBOiSCSILunDelete(ISCSI_LUN_STRUCT *lun);
/* Gives the LUN of this id a new name, more bytes or another volume. On failure it is as it was. Targets are closed while
 * it moves; initiators wait for them half a minute, then they go on without this LUN until it has arrived. They know a disk
 * by its serial number, which follows from the name: a renamed LUN is another disk to them. */
int TEBOiSCSILunUpdate(ISCSI_LUN_STRUCT *lun);

/* Brings it into the kernel and to its targets there; or takes it away for now: the settings stay. Its id is enough. */
int TEBOiSCSILunLoad(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSILunUnLoad(ISCSI_LUN_STRUCT *lun);
/* 12: loaded; else 0. The record may be NULL. */
int TEBOiSCSILunStatusGet(int tid, int lid, const ISCSI_LUN_STRUCT *lun);

/* Closes the open targets of a LUN, and marks them 1 by their ids; then opens those again, with the LUN. */
int TEBOiSCSILunAssociateTargetDisable(int states[ISCSI_MAX_TID + 1], int lid);
int TEBOiSCSILunAssociateTargetEnable(int states[ISCSI_MAX_TID + 1], int lid);

/* The steps of it: what holds the LUN's data is made or removed; grows, or has the name of the LUN. */
int TEBOiSCSILunObjectCreate(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSILunObjectDelete(ISCSI_LUN_STRUCT *lun);
int TEBOiSCSILunSpaceCheck(ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old, uint32_t changes);

/* ---- After disks, spaces or volumes have come and gone. A LUN on a volume that is merely not mounted stays ---- */

/* Makes the settings agree with what is there. How many LUNs were changed, forgotten or found; -1 when nobody can tell which
 * spaces there are. */
int TEBOiSCSIRepair(void);
int TEBOiSCSIRepairConfig(SPACE_INFO *spaces);  /* the LUNs that are known, by the list of all volumes and LUN spaces */
int TEBOiSCSIRestoreSpaces(SPACE_INFO *spaces); /* those that aren't; it also ends interrupted moves */
/* Deletes all LUNs of a volume. On one that can't be written their files stay. With "later" the extents of LUNs with
 * storage offload are freed by TEBOiSCSIVAAITrashClean(). 0, or -1 at the first that stays. */
int TEBOiSCSIVolumeLunsRemove(const char *volume, int later);

/* ---- The files of a LUN, which no target may show meanwhile. 0 or -1 unless told otherwise. LUNs with storage offload
 *      are refused ---- */

int TEBOiSCSIMkdir(const char *volume); /* the folder for them; 0 also when it is there */
/* Which pieces there are, in order, 1000 at most. Their number; 0 with a recorded error when nobody can tell. */
int TEBOiSCSIEnumIndexNumber(const ISCSI_LUN_STRUCT *lun, int indexes[]);
int TEBOiSCSIFileTruncModeGet(int preAlloc, int fsType, int *mode); /* ISCSI_GROW_..., for an FS_TYPE */
/* Makes a file, or a longer one of it. It tells the size that was reached, also on failure. */
int TEBOiSCSIFileTrunc(const char *path, uint64_t size, uint64_t *reached, int mode);
/* Makes the files, or longer ones of them. When the volume gets full the LUN is as large as they are: the record and the
 * settings say so. */
int TEBOiSCSIFileCreate(ISCSI_LUN_STRUCT *lun);

/* Give a LUN its files on another volume, or under another name on the same one. The old ones stay: write the settings,
 * then remove those. On failure nothing new is left. */
int TEBOiSCSIFileCopy(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old);
int TEBOiSCSIFileRename(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old);
int TEBOiSCSIFileRemove(const ISCSI_LUN_STRUCT *lun); /* -1 while one is left */

/* 1: the volume has room for the changes (ISCSI_LUN_MOVED, ISCSI_LUN_GROWN); else 0. */
int TEBOiSCSIPathCheck(const ISCSI_LUN_STRUCT *lun, const ISCSI_LUN_STRUCT *old, uint32_t changes);

/* ---- Progress, which TEBOiSCSIProgressRead() tells to other processes. 0 or -1 ---- */

int TEBOiSCSIProgressFileBuildSet(const ISCSI_PROGRESS *progress);
int TEBOiSCSIProgressFileBuildUpdate(int lid, int step);
int TEBOiSCSI_FileProgressWrite(uint64_t bytes, uint64_t done); /* so many more were written by this process */
int TEBOiSCSIFileProgressUpdate(uint64_t bytes, int lid);       /* so many more of a LUN were removed */

TEBO_API_END
#endif
