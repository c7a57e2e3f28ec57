/* The clock, the time zone and the time servers. */
#ifndef TEBOSDK_TIME_H
#define TEBOSDK_TIME_H

#include <stdint.h>
#include <tebosdk/api.h>
#include <time.h>

typedef struct TEBODATE {
  int year, month, day; /* as people write them */
  int hour, minute, second;
} TEBODATE;

typedef struct TEBONTP {
  int clientEnabled;
  char period[10];
  char server[64];
  char backupServer[64];
  int serverEnabled; /* the appliance serves time to others */
} TEBONTP;

typedef struct TEBONTPDSTATUS {
  uint16_t leap, source, count, code;
} TEBONTPDSTATUS;

TEBO_API_BEGIN

/* ---- Date and clock: local time. 0 or -1 ---- */

int TEBODateGet(TEBODATE *date);
/* The system's and the hardware clock. As after a change of the zone, the BIOS gets the power-on schedule again, which it
 * has in its own time. */
int TEBODateSet(const TEBODATE *date);
int TEBORTCSet(time_t time);     /* the hardware clock; 0 is now */
int TEBORTCGet(time_t *seconds); /* now, in local standard time; not from the hardware clock */

/* Days since 1970-01-01. */
int TEBOIDateFromDateToDays(int *days, const TEBODATE *date);
int TEBOIDateFromDaysToDate(int days, TEBODATE *date);
int TEBOSchedGetNowIndex(void); /* the hour of the week, from Sunday, 0 to 167 */

/* ---- Time zones. A buffer of size 0 asks for the needed size or length ---- */

/* Fills the buffer with a NULL-terminated array of the zones' names and the names themselves. Their number; 0 for a
 * question; -1. */
int TEBOZoneEnum(char **zones, int size, int *needed);
int TEBOZoneDesc(const char *zone, char *description, int size, int *length); /* 1; 0 for a question; -1 */
int TEBOZoneGet(char *zone, int size, int *length);                           /* 0 or -1 */
int TEBOZoneSet(const char *zone);                                            /* 1 or -1 */
int TEBOZoneIsDayLightSaving(int *flag);

/* ---- Time servers ---- */

int TEBONtpGet(TEBONTP *ntp);             /* 1 or -1 */
int TEBONtpSet(const TEBONTP *ntp);       /* 1 or -1: writes the configuration, starts and stops the services */
int TEBONtpSetConfig(const TEBONTP *ntp); /* 0, -1, or -4 when the settings are locked; NULL turns everything off */
int TEBOUpdateNTPConf(const char *text, const char *line); /* one line of ntp.conf; NULL removes it */
int TEBONTPConfCreate(void);                               /* tells the firewall of the NTP service's port */

int TEBONtpdStatusGet(TEBONTPDSTATUS *status);
int TEBOIsNtpdStatusSync(int leap); /* 1 synchronised, 0 not, -1 no such indicator */
/* Whether the first time is later than the second. */
int IsTimeUp(long seconds, long fraction, long thanSeconds, long thanFraction);
/* Waits until ntpd has synchronised the clock: 0, 1 when the time is over (negative: without limit), -1. */
int TEBONtpdTriggerSync(int seconds);

TEBO_API_END
#endif
