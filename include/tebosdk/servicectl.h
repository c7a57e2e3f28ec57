/* The jobs of the init daemon that run the system's services, and older scripts that do. */
#ifndef TEBOSDK_SERVICECTL_H
#define TEBOSDK_SERVICECTL_H

#include <tebosdk/api.h>

enum { SERVICE_JOB_UPSTART = 0, SERVICE_JOB_SYSV = 1 };

/* What a job is to do, and how far it is. */
enum { SERVICE_GOAL_START = 0, SERVICE_GOAL_STOP = 1 };
enum {
  SERVICE_STATE_WAITING = 0,
  SERVICE_STATE_STARTING,
  SERVICE_STATE_PRE_START,
  SERVICE_STATE_SPAWNED,
  SERVICE_STATE_POST_START,
  SERVICE_STATE_RUNNING,
  SERVICE_STATE_PRE_STOP,
  SERVICE_STATE_STOPPING,
  SERVICE_STATE_KILLED,
  SERVICE_STATE_POST_STOP
};

TEBO_API_BEGIN

/* 0 or -1; the questions 1 or 0. Starting and stopping wait until it is done, and also decide whether the job starts with
 * the system. A daemon whose configuration has a fault is not asked to read it: it would end. */
int TLIBServicectlStart(const char *job, int type);
int TLIBServicectlStop(const char *job, int type);
int TLIBServicectlRestart(const char *job, int type);
int TLIBServicectlReload(const char *job, int type);
int TLIBServicectlIsJobRunning(const char *job, int type);

/* The same steps alone, for jobs of the init daemon. */
int TLIBServicectlStatus(const char *job, int *goal, int *state);
int TLIBServicectlJobStart(const char *job);
int TLIBServicectlJobStop(const char *job);
int TLIBServicectlJobReload(const char *job);
int TLIBServicectlJobEnable(const char *job);
int TLIBServicectlJobDisable(const char *job);
int TLIBServicectlIsJobEnabled(const char *job);
int TLIBServicectlReloadConfig(void); /* the tool's exit status */

/* Runs a script in the init daemon's care; the action may be NULL. */
int TLIBServicectlExecWrapper(const char *path, const char *action);

TEBO_API_END
#endif
