/* Expansion units: enclosures of disks on an eSATA port.
 *
 * The chips of a unit that connect its disks are SCSI hosts for the kernel. The appliance's drivers tell in files of the
 * host's folder which disks a chip holds, and reach through it what else the unit has: power, fans, lights, buttons. */
#ifndef TEBOSDK_EBOX_H
#define TEBOSDK_EBOX_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

struct EBOX_UNIT_HANDLE;

/* What a chip, or a unit through its chips, can do. An operation that it doesn't offer is NULL. Unless a comment says
 * otherwise the result is 1, or 0 on failure. */
typedef struct EBOX_OPERATIONS {
  uint32_t (*EncodeCmd)(struct EBOX_UNIT_HANDLE *, uint32_t chipRegister); /* the command word that selects it */
  uint32_t (*EncodeValue)(struct EBOX_UNIT_HANDLE *, uint32_t value);      /* no chip needs it */
  int (*ReadGpio)(struct EBOX_UNIT_HANDLE *, uint32_t chipRegister, uint32_t *value);
  int (*WriteGpio)(struct EBOX_UNIT_HANDLE *, uint32_t value);
  int (*IsPowerOn)(struct EBOX_UNIT_HANDLE *, const uint32_t *input); /* 1, 0 or -1; the input, when read already */
  int (*FanErr)(struct EBOX_UNIT_HANDLE *, const uint32_t *input);    /* 0; above, a fan fails; -1 */
  int (*FanSpeedGet)(struct EBOX_UNIT_HANDLE *);                      /* 1 not running, 4, 5, 6: the slowest */
  const char *(*UniqueGet)(struct EBOX_UNIT_HANDLE *);                /* the unit's name, "Unknown" */
  int (*PowerCTL)(struct EBOX_UNIT_HANDLE *, int on);
  int (*LedRaidReadyCTL)(struct EBOX_UNIT_HANDLE *, int state); /* 0 to 2 */
  int (*LedDiskStatCTL)(struct EBOX_UNIT_HANDLE *, int state, int disk);
  int (*LedDiskStatAllCTL)(struct EBOX_UNIT_HANDLE *, int state); /* 3 or 4 */
  int (*FanCTL)(struct EBOX_UNIT_HANDLE *, int speed);            /* 1 to 9 */
  int (*VendorNameGet)(struct EBOX_UNIT_HANDLE *, char *name, int size);
  int (*DeviceIDGet)(struct EBOX_UNIT_HANDLE *, char *id, int size);
  int (*RedundantPowerStatGet)(struct EBOX_UNIT_HANDLE *, uint32_t *supplies); /* their number, 255 busy, -1 */
  int (*DiskPathGet)(struct EBOX_UNIT_HANDLE *, char *paths, int size);        /* between commas */
  int (*EHProcessGet)(struct EBOX_UNIT_HANDLE *, uint32_t *busy); /* while the kernel handles an error of the disks */
  int (*IsPMPresent)(struct EBOX_UNIT_HANDLE *);
  int (*MaxDiskGet)(struct EBOX_UNIT_HANDLE *);   /* their number or -1 */
  int (*FanNumberGet)(struct EBOX_UNIT_HANDLE *); /* their number or -1 */
  int (*Wait)(struct EBOX_UNIT_HANDLE *);         /* keeps other processes from the chip */
  int (*Signal)(struct EBOX_UNIT_HANDLE *);       /* lets them again */
  int (*PSUBuzzerMute)(struct EBOX_UNIT_HANDLE *);
  int (*PowerBtnDisableSet)(struct EBOX_UNIT_HANDLE *, int disable);
  int (*IsPowerBtnDisabled)(struct EBOX_UNIT_HANDLE *); /* 1, 0 or -1 */
  int (*IsSupportPowerBtnDisable)(struct EBOX_UNIT_HANDLE *);
  int (*SwitchModeGet)(struct EBOX_UNIT_HANDLE *); /* 1, 0, -1, or -2 busy */
  int (*DeepSleepLedCTL)(struct EBOX_UNIT_HANDLE *, int on);
  int (*LedDiskLightCTL)(struct EBOX_UNIT_HANDLE *, int on);
} EBOX_OPERATIONS;

typedef struct EBOX_UNIT_HANDLE {
  char gpioPath[4096];
  char infoPath[4096];
  uint32_t host;
  int semaphore;                 /* -1 until it is needed */
  struct EBOX_UNIT_HANDLE *next; /* of a unit: its main chip; of a chip: the unit's next one */
  EBOX_OPERATIONS operations;
} EBOX_UNIT_HANDLE;

typedef struct EBOX_INFO {
  char vendor[32];
  char deviceID[32];
  char hostPath[4096]; /* the main chip's, with a slash at its end */
  uint32_t host;
  uint32_t sequence; /* the number that people know the unit by; 0 when it has none */
  uint32_t deepSleep;
  PTLIBSZLIST disks; /* their device paths, in the order of the bays */
  EBOX_UNIT_HANDLE *handle;
  struct EBOX_INFO *next;
} EBOX_INFO;

TEBO_API_BEGIN

int SupportEBox(void); /* 1 when the machine has room for expansion units, else 0 */

/* Lists the units, released with TEBOEBoxInfoEnumFree. Their number, or -1. */
int TEBOEBoxInfoEnum(EBOX_INFO **list);
void TEBOEBoxInfoEnumFree(EBOX_INFO *list);

int TEBOEBoxIsPoweron(const EBOX_INFO *unit); /* 1 or 0 */

/* Writes the label of the unit that holds a disk: its name, '-' and its number. The disk's place in the unit from 0, or
 * below 0 when no unit holds it. */
int TEBOEBoxUnitUniqueGetByDevPath(const char *path, char *label, int size);

/* ---- What the above is made of ---- */

/* Fills a record from one SCSI host, "host3", or only what the host's files tell. 1; 0 when it is no expansion unit's. */
int TEBOEBoxInfoGet(const char *hostName, EBOX_INFO *host);
int TEBOEBoxAllHostInfoGet(EBOX_INFO *host);
void TEBOEBoxInfoFree(EBOX_INFO *unit); /* releases only the record's list of disks */

/* Makes the list of units from a list of hosts, which stays the caller's. NULL when there is none. */
EBOX_INFO *TEBOEBoxHostInfoMerge(EBOX_INFO *hosts);

/* Fills the handle of a chip, or of a unit with a new empty handle for its main chip. The path is the host's folder with a
 * slash at its end. 1 or 0. */
int TEBOEBoxHandleGet(const char *hostPath, EBOX_UNIT_HANDLE *chip, uint32_t host);
int TEBOEBoxUnitHandleGet(const char *hostPath, EBOX_UNIT_HANDLE *unit, uint32_t host);
void TEBOEBoxHandleListFree(EBOX_UNIT_HANDLE *chip); /* and those after it */

int TEBOEBoxSysfsDevIs(const char *hostPath); /* 1 when a host is an expansion unit's, else 0 */

/* Read what a host's files tell. 1; 0 when it is absent or the buffer is smaller than 32 bytes, for the disks 128. */
int TEBOEBoxHostInfoGet(const char *key, const char *infoPath, char *value, int size);
int TEBOEBoxHostInfoVendorNameGet(EBOX_UNIT_HANDLE *handle, char *name, int size);
int TEBOEBoxHostInfoDeviceIDGet(EBOX_UNIT_HANDLE *handle, char *id, int size);
int TEBOEBoxHostInfoDeviceEMIDGet(EBOX_UNIT_HANDLE *handle, char *id, int size);
int TEBOEBoxHostInfoDeviceUniqueGet(EBOX_UNIT_HANDLE *handle, char *model, int size);
int TEBOEBoxHostInfoDevicePortNOGet(EBOX_UNIT_HANDLE *handle, char *port, int size);
int TEBOEBoxHostInfoDeviceSataHostGet(EBOX_UNIT_HANDLE *handle, char *host, int size);
int TEBOEBoxHostInfoDiskPathGet(EBOX_UNIT_HANDLE *handle, char *paths, int size);
int TEBOEBoxHostInfoEHProcessGet(EBOX_UNIT_HANDLE *handle, uint32_t *busy);
int TEBOEBoxIsPMPresent(EBOX_UNIT_HANDLE *handle);

/* Read a chip's register, or write a command word; with the lock, other processes wait meanwhile. 1 or 0. */
int TEBOEBoxGPIOInfoGet(int chipRegister, EBOX_UNIT_HANDLE *handle, uint32_t *value, int lock);
int TEBOEBoxWriteGpioCore(const char *gpioPath, uint32_t value);

/* ---- Operations of a unit handle ---- */

int TEBOEBoxUnitIsPowerOn(EBOX_UNIT_HANDLE *unit, const uint32_t *input);
const char *TEBOEBoxUnitUniqueGet(EBOX_UNIT_HANDLE *unit);

/* ---- Operations of the two chip families; the first one's semaphore serves both ---- */

int TEBOEUnit3xxxChip(const char *deviceID); /* 1 when the chip is of this family, else 0 */
uint32_t TEBOEBox3xxxEncodeCmd(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister);
int TEBOEBox3xxxReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value);
int TEBOEBox3xxxIsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *input);
const char *TEBOEBox3xxxUniqueGet(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3xxxSemGet(EBOX_UNIT_HANDLE *chip, int *semaphore);
int TEBOEBox3xxxWait(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3xxxSignal(EBOX_UNIT_HANDLE *chip);

int TEBOEUnit9705Chip(const char *deviceID);
uint32_t TEBOEBox9705EncodeCmd(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister);
int TEBOEBox9705ReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value);
int TEBOEBox9705IsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *input);
const char *TEBOEBox9705UniqueGet(EBOX_UNIT_HANDLE *chip);

TEBO_API_END
#endif
