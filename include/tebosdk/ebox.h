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
int TEBOEBoxIsActive(int host); /* the same by the number of the unit's main host; -1: of the first unit */

/* Presses a unit's power button when it is on or off and shouldn't be, which takes seven seconds to switch it off. 1, or 0
 * also when it was as wanted. */
int TEBOEBoxPowerControl(uint32_t host, int on);

/* A unit's disks: all to rest, with what they cached; deep sleep for all. 0 or -1. */
int TEBOEBoxDiskSetStandby(const EBOX_INFO *unit);
int TEBOEBoxDeepSleep(const EBOX_INFO *unit);

/* The write caches of the disks of all units: 0 when all are on, or were set; -1. */
int TEBOEBoxDiskWriteCacheGet(void);
int TEBOEBoxDiskWriteCacheSet(int on);

/* Writes the label of the unit that holds a disk: its name, '-' and its number. The disk's place in the unit from 0, or
 * below 0 when no unit holds it. */
int TEBOEBoxUnitUniqueGetByDevPath(const char *path, char *label, int size);
int TEBOEBoxUnitUniqueGetByDiskIndex(int index, char *label, int size); /* 27 is /dev/sdaa */

/* The number of the unit that holds a disk, 0 when none does, -1. The list may be NULL. The disk's slot from 1 and the
 * unit's name are written unless their place is NULL. */
int TEBOEBoxIndexGetByDiskIndex(EBOX_INFO *list, int index, int *slot, char *name, int size);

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
int TEBOEBoxDevIs(uint32_t host);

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
int TEBOEBoxGPIOInfoGet(int chipRegister, EBOX_UNIT_HANDLE *chip, uint32_t *value, int lock);
int TEBOEBoxGPIOInfoSet(int unused, EBOX_UNIT_HANDLE *chip, uint32_t value, int lock);
int TEBOEBoxWriteGpioCore(const char *gpioPath, uint32_t value);

/* How many disks and fans a chip's unit has, by its model; of the disks only the chip's own. -1 when it is unknown. */
int TEBOEBoxMaxDiskGet(EBOX_UNIT_HANDLE *chip);
int TEBOEBoxFanNumberGet(EBOX_UNIT_HANDLE *chip);

/* ---- Operations of a unit handle: those of EBOX_OPERATIONS, done by the unit's chips ---- */

uint32_t TEBOEBoxUnitEncodeCmd(EBOX_UNIT_HANDLE *unit, uint32_t chipRegister);
int TEBOEBoxUnitReadGpio(EBOX_UNIT_HANDLE *unit, uint32_t chipRegister, uint32_t *value);
int TEBOEBoxUnitWriteGpio(EBOX_UNIT_HANDLE *unit, uint32_t value);
int TEBOEBoxUnitIsPowerOn(EBOX_UNIT_HANDLE *unit, const uint32_t *input);
int TEBOEBoxUnitIsFanErr(EBOX_UNIT_HANDLE *unit, const uint32_t *input);
int TEBOEBoxUnitFanSpeedGet(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitFanNumberGet(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitFanCTL(EBOX_UNIT_HANDLE *unit, int speed);
const char *TEBOEBoxUnitUniqueGet(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitPowerCTL(EBOX_UNIT_HANDLE *unit, int on);
int TEBOEBoxUnitLedRaidReadyCTL(EBOX_UNIT_HANDLE *unit, int state);
int TEBOEBoxUnitLedDiskStatCTL(EBOX_UNIT_HANDLE *unit, int state, int disk); /* the disk's place in the unit, from 0 */
int TEBOEBoxUnitLedDiskStatAllCTL(EBOX_UNIT_HANDLE *unit, int state);
int TEBOEBoxUnitLedDiskLightCTL(EBOX_UNIT_HANDLE *unit, int on);
int TEBOEBoxUnitDeepSleepLedCTL(EBOX_UNIT_HANDLE *unit, int on);
int TEBOEBoxUnitRedundantPowerStatGet(EBOX_UNIT_HANDLE *unit, uint32_t *supplies);
int TEBOEBoxUnitPSUBuzzerMute(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitPowerBtnDisableSet(EBOX_UNIT_HANDLE *unit, int disable);
int TEBOEBoxUnitIsPowerBtnDisabled(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitIsSupportPowerBtnDisable(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitSwitchModeGet(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitMaxDiskGet(EBOX_UNIT_HANDLE *unit);
int TEBOEBoxUnitDiskPathGet(EBOX_UNIT_HANDLE *unit, char *paths, int size);
int TEBOEBoxUnitInfoEHProcessGet(EBOX_UNIT_HANDLE *unit, uint32_t *busy);
int TEBOEBoxUnitWait(EBOX_UNIT_HANDLE *unit); /* a unit is not locked as a whole: nothing but a line in the log */
int TEBOEBoxUnitSignal(EBOX_UNIT_HANDLE *unit);

/* ---- Operations of the two chip families, as EBOX_OPERATIONS has them; the first one's semaphore serves both ---- */

int TEBOEUnit3xxxChip(const char *deviceID); /* 1 when the chip is of this family, else 0 */
uint32_t TEBOEBox3xxxEncodeCmd(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister);
int TEBOEBox3xxxReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value);
int TEBOEBox3xxxWriteGpio(EBOX_UNIT_HANDLE *chip, uint32_t value);
int TEBOEBox3xxxAllInputInfoGet(EBOX_UNIT_HANDLE *chip, uint32_t *outputs); /* the outputs, from their echoes. 1 or 0 */
int TEBOEBox3xxxIsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *input);
int TEBOEBox3xxxIsFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *input);
int TEBOEBox3xxxWhichFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *unused); /* a bit for each fan that fails */
int TEBOEBox3xxxFanSpeedGet(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3xxxFanCTL(EBOX_UNIT_HANDLE *chip, int speed);
int TEBOEBox3xxxPowerCTL(EBOX_UNIT_HANDLE *chip, int on);
int TEBOEBox3xxxLedRaidReadyCTL(EBOX_UNIT_HANDLE *chip, int state);
int TEBOEBox3xxxLedDiskStatCTL(EBOX_UNIT_HANDLE *chip, int state, int disk);
int TEBOEBox3xxxLedDiskStatAllCTL(EBOX_UNIT_HANDLE *chip, int state);
int TEBOEBox3xxxRedundantPowerStatGet(EBOX_UNIT_HANDLE *chip, uint32_t *supplies);
int TEBOEBox3xxxPSUBuzzerMute(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3826PowerBtnDisableSet(EBOX_UNIT_HANDLE *chip, int disable);
int TEBOEBox3826IsPowerBtnDisabled(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3826SwitchModeGet(EBOX_UNIT_HANDLE *chip);
const char *TEBOEBox3xxxUniqueGet(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3xxxSemGet(EBOX_UNIT_HANDLE *chip, int *semaphore);
int TEBOEBox3xxxWait(EBOX_UNIT_HANDLE *chip);
int TEBOEBox3xxxSignal(EBOX_UNIT_HANDLE *chip);

int TEBOEUnit9705Chip(const char *deviceID);
uint32_t TEBOEBox9705EncodeCmd(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister);
int TEBOEBox9705ReadGpio(EBOX_UNIT_HANDLE *chip, uint32_t chipRegister, uint32_t *value);
int TEBOEBox9705WriteGpio(EBOX_UNIT_HANDLE *chip, uint32_t value);
int TEBOEBox9705IsPowerOn(EBOX_UNIT_HANDLE *chip, const uint32_t *unused);
int TEBOEBox9705WhichFanErr(EBOX_UNIT_HANDLE *chip, const uint32_t *unused);
int TEBOEBox9705FanSpeedGet(EBOX_UNIT_HANDLE *chip);
int TEBOEBox9705FanCTL(EBOX_UNIT_HANDLE *chip, int speed);
int TEBOEBox9705PowerCTL(EBOX_UNIT_HANDLE *chip, int on);
int TEBOEBox9705LedRaidReadyCTL(EBOX_UNIT_HANDLE *chip, int state);
int TEBOEBox9705LedDiskStatCTL(EBOX_UNIT_HANDLE *chip, int state, int disk);
int TEBOEBox9705LedDiskStatAllCTL(EBOX_UNIT_HANDLE *chip, int state);
int TEBOEBox9705LedDiskLightCTL(EBOX_UNIT_HANDLE *chip, int on);
int TEBOEBox9705DeepSleepLedCTL(EBOX_UNIT_HANDLE *chip, int on);
int TEBOEBox9705RedundantPowerStatGet(EBOX_UNIT_HANDLE *chip, uint32_t *supplies);
int TEBOEBox9705PSUBuzzerMute(EBOX_UNIT_HANDLE *chip);
int TEBOEBox9705PowerBtnDisableSet(EBOX_UNIT_HANDLE *chip, int disable);
int TEBOEBox9705IsPowerBtnDisabled(EBOX_UNIT_HANDLE *chip);
int TEBOEBox9705SwitchModeGet(EBOX_UNIT_HANDLE *chip);
const char *TEBOEBox9705UniqueGet(EBOX_UNIT_HANDLE *chip);

TEBO_API_END
#endif
