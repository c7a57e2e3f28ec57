/* Periodic jobs in the system's crontab: on some days of the week, at one minute past one or several hours. */
#ifndef TEBOSDK_SCHEDULE_H
#define TEBOSDK_SCHEDULE_H

#include <tebosdk/api.h>

typedef struct TEBOSCHEDULE {
  int days;      /* bit 0 is Sunday; 127 every day */
  int startHour; /* the job runs every stepHours from here to endHour; once a day when the step is 0 */
  int stepHours;
  int endHour;
  int minute;
  int runsADay;       /* filled when a schedule is read */
  char command[1024]; /* up to 990 bytes, each "%" counted twice: with more the daemon would run no job at all */
} TEBOSCHEDULE, *PTEBOSCHEDULE;

TEBO_API_BEGIN

/* Writes the schedule's line in place of the old one of the same command, or, with append, after all others, and tells the
 * cron daemon. NoHup leaves the telling to the caller. 0 or -1. */
int TEBOScheduleSet(const TEBOSCHEDULE *schedule, int append);
int TEBOScheduleSetNoHup(const TEBOSCHEDULE *schedule, int append);

/* The functions below find a job by its command. A text that is nobody's whole command finds the jobs whose line holds it, up
 * to a blank or the line's end. */

/* 1 with the first schedule found, 0 when there is none. */
int TEBOScheduleGet(const char *text, TEBOSCHEDULE *schedule);

/* 0, also when there is none; -1. */
int TEBOScheduleRemove(const char *text);
int TEBOScheduleRemoveNoHup(const char *text);

/* Replaces the line found (all lines of a whole command), appends the new one when there is none, or removes all that are
 * found when it is NULL. 0 or -1. */
int TEBOUpdateCrontab(const char *text, const char *line, int tellDaemon);

TEBO_API_END
#endif
