/* Storage offload: the LUNs of a volume that have it share an extent pool, in the volume's folder "@EP". Such a LUN has no
 * data of its own, only a map of its extents. The kernel keeps the pool; this makes its files and hands them over. */
#ifndef TEBOSDK_ISCSIPOOL_H
#define TEBOSDK_ISCSIPOOL_H

#include <stdio.h>
#include <tebosdk/iscsi.h>

/* What a file of a pool is. */
enum {
  ISCSI_POOL_TABLE = 1, /* of extents: "EP_TBL" */
  ISCSI_POOL_FREE = 2,  /* the free ones: "EP_FRI" */
  ISCSI_POOL_DATA = 3,  /* "EP_DAT_00000" and on */
  ISCSI_POOL_MAP = 4,   /* of a LUN; also "EP_BUF", what is to be freed, and "EP_ROD", for copies by token */
  ISCSI_POOL_JOURNAL = 5
};

TEBO_API_BEGIN

/* ---- Pools. 0 or -1 unless told otherwise ---- */

/* Makes the pool of a volume; external disks have none. One that is there stays, with its extent size; one that was never
 * finished is made anew unless it holds anything. No size, or 0, stands for 8 KiB. */
int TEBOiSCSIVAAICreateExtentPoolFilesEx(const char *volume, const uint32_t *extentSize);
int TEBOiSCSIVAAICreateExtentPoolFiles(const char *volume);
/* Its two files that it can do without: they want 1 GiB of free space. 0 also when they are there. */
int TEBOiSCSIVAAICreateExtentPoolUnmapBuffer(const char *volume);
int TEBOiSCSIVAAICreateExtentPoolRod(const char *volume);

/* All that the kernel needs before it can load a LUN of the pool. */
int TEBOiSCSIVolumeVAAIEnable(const char *volume);
/* The steps of it; 0 also where the kernel has the file. */
int TEBOiSCSIVAAIIsModuleAlive(void); /* 1: the kernel knows pools; else 0 */
int TEBOiSCSIExtentPoolFilesEnable(const char *unused, int volume);
int TEBOiSCSIExtentPoolUnmapBufferEnable(const char *path, int volume);
int TEBOiSCSIExtentPoolRodEnable(const char *path, int volume);
int TEBOiSCSIVolumeHasUnmappedBuffer(const char *volume); /* 1: it has extents that are still to be freed; else 0 */

/* ---- The journal of all pools. 0 or -1 unless told otherwise ---- */

int TEBOiSCSIConfJournalRootPathGet(char *folder, int size, int standard); /* 1: where it is by default */
int TEBOiSCSIJournalEnabled(void);                                         /* 1: the kernel uses it; else 0 */
/* Makes sure that there is one, whole and in use. -1 while the volume that has it isn't mounted. */
int TEBOiSCSIVAAIJournalFileCreate(const char *unused);
int TEBOiSCSIVAAIJournalRootPathChange(const char *folder); /* NULL: to the default. Not while it is in use. */

/* ---- The map of a LUN. 0 or -1 ---- */

/* Makes a map for so many bytes, or a longer one of it. It tells the length that the file has then. */
int TEBOiSCSIVAAIMAPFileTrunc(const char *map, const char *volume, uint64_t bytes, uint64_t *reached, int preAlloc);
int TEBOiSCSIVAAIFileTrunc(const char *map, uint64_t unused, uint64_t *reached, const ISCSI_LUN_STRUCT *lun);
/* Only its metadata: all of it, or with refill the number of extents. */
int TEBOiSCSIVAAIMAPMetaSet(const char *map, const void *unused, uint64_t bytes, int refill);
int TEBOiSCSIVAAIMAPMetaDataFillUp(const char *map, const ISCSI_LUN_STRUCT *lun);
int TEBOiSCSIVAAIMAPMetaDataRefillUp(const char *map, const ISCSI_LUN_STRUCT *lun);

/* ---- What the files are made of: blocks of 64 bytes, each behind its checksum. 0 or -1 ---- */

/* CRC-32C. Without flag 1 it goes on with *checksum. */
int TEBOiSCSIVAAIChecksumCalculate(const void *bytes, uint32_t length, int flags, uint32_t *checksum);
int TEBOiSCSIVAAIMetaFileRW(void *bytes, FILE *file, uint64_t offset, uint32_t size, int write);
/* Writes the header of a file. The files of a pool have one id; without one the file gets its own. */
int TEBOiSCSIVAAIEPHeadFillup(const void *unused, FILE *file, const uint8_t id[16], int kind);
int TEBOiSCSIVAAIUUIDGen(char *text, int size); /* a new one, cut to fit */

TEBO_API_END
#endif
