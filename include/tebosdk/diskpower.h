/* Disks at rest: standby, sleep and their timers; what the disks and the kernel still hold in their caches.
 *
 * Functions for all disks visit those in internal bays and on eSATA ports. Unless a comment says otherwise, functions
 * return 0, or -1 on failure. */
#ifndef TEBOSDK_DISKPOWER_H
#define TEBOSDK_DISKPOWER_H

#include <stdint.h>
#include <tebosdk/api.h>

/* Which timer puts what to rest. */
enum { DISK_TIMER_INTERNAL = 1, DISK_TIMER_SATA_DEEP_SLEEP = 2, DISK_TIMER_EUNIT_DEEP_SLEEP = 3 };

TEBO_API_BEGIN

/* ---- All disks ---- */

int TEBODiskSetStandby(void);                    /* writes out what is cached, then stops the disks that spin */
int TEBODiskSetSleepMode(int sleep);             /* 0: resets them */
int TEBODiskSetStandbySeconds(unsigned seconds); /* each disk stops by itself after 1 to 1200 seconds without work */
int TEBODiskFlushBufferAll(void);
int TEBODiskSetDeepSleep(void);              /* internal disks that can may sleep deeply */
int TEBODiskAllIdleTimerGet(uint32_t *time); /* the shortest time; 0xFFFFFFFF when no disk tells */
int TEBODiskAllIdleTimerSet(uint32_t time);
int TEBODCacheIsWriteEnabled(void); /* 1 when every disk caches what it is given to write, else 0 */
int TEBODCacheEnableWrite(int on);
int TEBOCheckDeepSleep(void);     /* 1 when no USB device keeps the machine from deep sleep, 0 when one does, -1 */
int TEBODiskSpinupQueueSet(void); /* nothing to do on these machines */

/* ---- One disk, by its device path ---- */

int TEBOIDiskCheckPower(const char *path, uint8_t *state); /* 0 is standby */
int TEBOIDiskSetDiskStandby(const char *path);             /* 0 also when it rests already */
int TEBOIDiskEnterSleep(const char *path);
int TEBOIDiskReset(const char *path);
int TEBOIDiskSetDiskStandbyTimer(const char *path, int value); /* 1 to 240, each 5 seconds */
int TEBOIDiskFlushBuffer(const char *path);
int TEBODiskWriteCacheGet(const char *path); /* 1 when it is on; 0 also when the disk doesn't tell */
int TEBODiskWriteCacheSet(const char *path, int on);

/* By name or path: 0 while it spins, else above; 1 when it can sleep deeply, else 0. -1 when the kernel doesn't tell. */
int TEBODiskIsSpindown(const char *disk);
int TEBODiskIsSupportDeepsleep(const char *disk);

/* ---- Settings ---- */

int TEBODiskGetStandbyTimer(int *value, int type); /* DISK_TIMER_...; 0 when it was never set */
int TEBODiskSetSleepTimer(int value, int type);    /* 0 to 999 */
int TEBODiskSetStandbyTimer(int value);            /* that of the internal disks */
int TEBODiskGetUSBStandbyTimer(int *value);
int TEBODiskSetUSBStandbyTimer(int value); /* 0 to 1440 */
int TEBODiskGetAutoPoweroffTimer(int *value);
int TEBODiskSetAutoPoweroffTimer(int value);
int TEBOSetRCPowerConfig(int on);
int TEBODiskGetFileWCSetting(void); /* 1 when disks are to cache writes, else 0 */
int TEBODiskSetFileWCSetting(int on);

TEBO_API_END
#endif
