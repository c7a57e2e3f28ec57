/* What surrounds the processor: the ports of disks and the extension slots; the BIOS device, the front panel, the power
 * supplies and the buzzer. A machine without one of these devices gives each function's failure value.
 *
 * The kernel names every disk "sd" and letters. The port bitmaps of the model's settings tell which of them sit in
 * internal bays, on eSATA, USB or cache ports. A process reads them once. */
#ifndef TEBOSDK_EXTERNAL_H
#define TEBOSDK_EXTERNAL_H

#include <stddef.h>
#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

typedef enum DISK_PORT_TYPE {
  UNKNOWN_DEVICE = 0, /* no disk, or a model without port bitmaps */
  INTERNAL_DEVICE = 1,
  EXTERNAL_SATA_DEVICE = 2,
  EUNIT_DEVICE = 3, /* in an expansion unit behind an eSATA port */
  EXTERNAL_USB_DEVICE = 4,
  BOOT_DEVICE = 5,
  ISD_DEVICE = 6,
  CACHE_DEVICE = 7,
  OTHER_SD_DEVICE = 8 /* in none of the bitmaps */
} DISK_PORT_TYPE;

TEBO_API_BEGIN

/* ---- Ports and slots ---- */

/* The port of a disk, given as "sdb", "/dev/sdb" or a partition of it. Never fails: 0 when it is no disk. */
DISK_PORT_TYPE TEBODiskPortCheck(const char *path);

/* Appends the names of the disks that are present on ports of one type, sorted. 0, also when there are none; -1. */
int TEBODiskPortEnum(DISK_PORT_TYPE type, PTLIBSZLIST *list);

/* Appends the names of all disks that the model has room for on internal, eSATA or USB ports, present or not; for
 * EUNIT_DEVICE the disks of all expansion units. Sorted. 0 or -1. */
int TEBODiskPortEnumAll(DISK_PORT_TYPE type, PTLIBSZLIST *list);

/* Writes the names of the disks of all expansion units, each followed by a blank; with openCheck only those that can be
 * opened. 0; -1 when there are none, or on failure. */
int TEBOEnumAllEUnitsDisks(int openCheck, char *names, size_t size);

/* Writes the disk name of an eSATA port, counted from 1. 0; -1 when the model has no such port. */
int TEBOExternalEsataPortGet(int index, char *name, int size);

/* Wakes the disks of all md arrays at once. 0; -1 when there is no array. */
int TEBODiskFastWake(void);

/* 1 when a known extension card sits in one of the machine's slots, else 0. */
int TEBOHWIsPCIExtensionDeviceExist(void);

/* 1 when a PCI device whose name begins like this sits below an extension slot, 0 when not, -1 on failure. */
int TEBOExternalHWIsDeviceOnPCIExtensionPort(const char *name);

/* Writes the PCI device name of a network interface. 0 or -1. */
int TEBOExternalHWFindNICPCIName(const char *interface, char *name, size_t size);

/* ---- Front panel, events and identity ---- */

int OpenBiosDev(void); /* the descriptor of the BIOS device, or -1 */

/* Sends a control code, with length bytes of data (at most 127) where the BIOS takes it. Nothing is sent when length is
 * negative. 0; negative on failure. */
int TEBOHWExternalControl(int code, int length, const char *data);

/* Waits for a hardware event for some seconds; without limit when they are negative. 0 with the event, 1 when none came,
 * -1 without the device. */
int TEBOHWGetEvent(int *event, int seconds);

int TEBOHWCapabilityGet(int id); /* the capability's value, 0 when the device gives none */

/* Tells the hardware event daemon of a change by its number. 0, also when no daemon runs; -1. */
int TLIBHwevdNotify(int number);
int TLIBChangeHwevdLight(int number);

/* Serial numbers, without a line end. 0; -1 on failure, and for the first two while high availability runs. */
int TLIBGetSerialNumber(char *serial, int size);
int TLIBGetCustomSerialNumber(char *serial, int size);
int TLIBGetOriginalSerialNumber(char *serial, int size);
int TLIBGetOriginalCustomSerialNumber(char *serial, int size);

int TeboHWVersionGet(char *version, int size);
int TeboHWRevisionGet(char *revision, int size); /* an empty text is the first revision */

int ExternalIsFindMeSupport(void);             /* 1 when the appliance can make itself be found, else 0 */
extern const int grgSeries06[], grgSeries07[]; /* the model codes of those that can't, ended by 199 */

/* ---- Power schedule: the machine switches itself on and off at times of the week ---- */

typedef struct SCHEDULE_ENTRY {
  uint8_t enabled;
  uint8_t days; /* a bit for each day of the week */
  uint8_t hour, minute;
} SCHEDULE_ENTRY;

enum { AUTO_POWERON_ENTRIES = 100 };

/* What the BIOS keeps. */
typedef struct AUTO_POWERON_RECORD {
  int32_t count;
  int32_t enabled;
  struct {
    uint8_t minute, hour, days;
  } entries[AUTO_POWERON_ENTRIES];
} AUTO_POWERON_RECORD;

/* Reads the power-on schedule (which is 0) or the power-off schedule. The number of entries, 0 without a schedule; -1. */
int TEBOAutoPowerConfGet(int which, int max, SCHEDULE_ENTRY *entries);
/* Replaces one schedule and keeps the other. The number of entries of both; -1 with the file as it was. */
int TEBOAutoPowerConfSet(int which, int count, const SCHEDULE_ENTRY *entries);

int TEBOAutoPoweronSet(void); /* gives the stored power-on schedule to the BIOS */
/* The BIOS's own schedule; the records hold local times. 0 or -1. */
int TEBOAutoPoweronHWSet(const AUTO_POWERON_RECORD *record);
int TEBOAutoPoweronHWGet(AUTO_POWERON_RECORD *record);
int TEBOAutoPoweronSupportGet(void); /* 1 or 0 */

/* ---- Power supplies and the EuP mode, which cuts standby power ---- */

int TEBORedundantPowerSupport(void);                      /* 1 or 0 */
int TEBORedundantPowerStatusGet(int *first, int *second); /* 1 for a supply that works. 0 or -1 */
int TEBOSuperioEUPControl(int on);
int TEBOModifyEUPStatus(void);                 /* on, unless something is to wake the machine */
int TEBOSuperioCheckAllWakeOnLanEnabled(void); /* after a change of a wake-on-LAN setting */

/* ---- Buzzer: bits of the reasons to be silent ---- */

int TEBOBuzzerOffConfigGet(void);
int TEBOBuzzerOffConfigSet(int bits, int on);
int TEBOBuzzerOffEnableBitGet(void); /* what the model offers */
int TEBOBuzzerCurrentBitmapGet(void);

TEBO_API_END
#endif
