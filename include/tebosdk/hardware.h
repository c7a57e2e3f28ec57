/* The appliance's hardware beside its disks: the BIOS device, the front panel, the power supplies and the buzzer. A machine
 * without these devices gives each function's failure value. */
#ifndef TEBOSDK_HARDWARE_H
#define TEBOSDK_HARDWARE_H

#include <stdint.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

int OpenBiosDev(void); /* the descriptor of the BIOS device, or -1 */

/* ---- Front panel, events and identity ---- */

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
