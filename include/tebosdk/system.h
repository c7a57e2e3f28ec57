/* The running system: boot steps, power-off and what speaks against it, component states, memory, kernel and image. */
#ifndef TEBOSDK_SYSTEM_H
#define TEBOSDK_SYSTEM_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* ---- Boot and power ---- */

enum { TLIB_SYS_POWEROFF = 0, TLIB_SYS_REBOOT = 1, TLIB_SYS_FAST_REBOOT = 2 };

void TLIBSysInit(int mode); /* powers off or reboots, unless an upgrade runs; returns at once */

int TEBOSystemGetBootStep(void); /* 1 to 4 while the system starts, 4 when it is up, 5 when it goes down */
int TEBOSystemSetBootStep(int step);

int TLIBSystemSafeShutdownSet(int on); /* the UPS wants the system down */
int TLIBSystemIsSafeShutdown(void);    /* 1 while it goes down for the UPS */

/* The lock of a system upgrade. Lock gives a descriptor or -1 and never waits; Unlock gives 1 on success. */
int TLIBSysUpgradeLock(void);
int TLIBSysUpgradeUnlock(int lock);
int TLIBSysIsUpgrade(void);

/* Whether a power-off is safe now. The reason against it is recorded. */
int TLIBSysCheckSpaceBusy(void);              /* 1 when a storage task runs, else 0 */
int TEBOSystemCheckPoweroffFeasibility(void); /* 0 when nothing speaks against it, else -1 */
/* Appends the labels of all tasks that a power-off would interrupt; the number of items in the list, or -1. */
int TEBOSystemCheckSoftPoweroffFeasibility(PTLIBSZLIST *running);

/* ---- Component states: six words that the BIOS keeps, each with a component's signature and a bit for each unit that
 *      has failed ---- */

enum { TEBO_STATUS_WORDS = 6, TEBO_STATUS_UNITS = 32 };

int TEBOSysStatusGet(uint32_t words[TEBO_STATUS_WORDS]);
int TEBOSysStatusCommit(uint32_t *word);
/* The word of a component, from the given words or (NULL) from the BIOS. 0 or -1. */
int TEBOSysStatusCompLookUp(const uint32_t *words, int signature, uint32_t *word);
int TEBOIsComponentFail(const uint32_t *words, int signature, uint32_t *word); /* 1 failed, 0 sound, -1 */
int TEBOSysStatusAdd(uint32_t *word, int signature, int failed, int unit);     /* in memory only */
int TEBOSysStatusBitOnGet(uint8_t *units, int size, uint32_t word);            /* 1 for each failed unit; size is 32 */

/* ---- Memory, kernel, devices ---- */

typedef struct TEBO_MEM_INFO {
  unsigned long total, free, buffers, cached; /* in kB */
} TEBO_MEM_INFO;

typedef struct TEBO_KERNEL_INFO {
  int major, minor, patch, build;
  char machine[16];
} TEBO_KERNEL_INFO;

int TEBOSysMemInfoGet(TEBO_MEM_INFO *info);
uint64_t TLIBSystemPhysMemSizeGet(void); /* in KiB, as built in; 0 when it can't be found */
int TLIBGetMaxVolumeSize(void);
int TEBOCheckModule(const char *name); /* 1 when the kernel module is loaded, 0 when not, -1 */
int TEBOKernelInfoGet(TEBO_KERNEL_INFO *info);
int TEBOKernelVersionCheck(int major, int minor, int patch); /* 1 when the kernel is at least that version */
int TEBOSysBlkDevReadAheadSet(const char *device, unsigned int sectors);

/* ---- A system image: its root folder, or NULL for the running system, and its platform or NULL ---- */

int TEBOSysBitGet(const char *root, const char *platform);      /* word size: 32 or 64 */
int TEBOSysEndianGet(const char *root, const char *platform);   /* 1 big, 2 little */
int TEBOSysMaxAlignGet(const char *root, const char *platform); /* the database's alignment */
int TEBOSysPlatformGet(const char *settings, char *platform, int size);

/* ---- Odds and ends ---- */

int TLIBSystemFirstVenderMacAddrGet(uint8_t mac[6]);
int TLIBIsJuniorInstallModel(void);
char TLIBSystemTimeToSeed(int number); /* a character for a password's salt */
int TEBOSystemNanoSleep(int retries, double seconds);

TEBO_API_END
#endif
