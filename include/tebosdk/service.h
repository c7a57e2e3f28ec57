/* System services: what they do and what they need. */
#ifndef TEBOSDK_SERVICE_H
#define TEBOSDK_SERVICE_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/servicecfg.h>

TEBO_API_BEGIN

/* ---- What services do. 1 or 0; where a configuration can't be read, what most services do ---- */

enum {
  SERVICE_STATUS_RUNNING = 1,
  SERVICE_STATUS_DISABLED = 2,
  SERVICE_STATUS_STOPPED = 4, /* it is to run, but doesn't, or lacks a volume or share */
  SERVICE_STATUS_PAUSED = 8
};
int TLIBServiceStatusGet(const char *service, int *status); /* 0 or -1 */
int TLIBServiceCheckStatus(const char *service);            /* whether it runs; or -1 */
int TLIBServiceIsEnabled(const char *service);              /* also for one that is paused */
int TLIBServiceIsRunning(const char *service);
int TLIBServiceIsIPSensitive(const char *service); /* it has to hear of a new address; and so on */
int TLIBServiceIsMTUSensitive(const char *service);
int TLIBServiceIsHostnameSensitive(const char *service);
int TLIBServiceIsFileProtocol(const char *service);
int TLIBServiceIsSetStopOnBootup(const char *service);
int TLIBServiceSkipBootupCheck(const char *service);
int TLIBServiceIsUserControllable(const char *service);
int TLIBServiceSupportOneClickEnable(const char *service);
int TLIBServiceIsApp(const char *service);
int TLIBServiceIsSupport(const char *service);

/* Kinds of services, as bits. */
enum {
  SERVICE_TYPE_IP_SENSITIVE = 1,
  SERVICE_TYPE_MTU_SENSITIVE = 2,
  SERVICE_TYPE_HOSTNAME_SENSITIVE = 4,
  SERVICE_TYPE_FILE_PROTOCOL = 8,
  SERVICE_TYPE_APPLICATION = 0x10
};
int TLIBServiceListByType(int types, PTLIBSZLIST *services); /* the length of the list then, or -1 */
/* Add what the list lacks: how many services are like that, or -1. */
int TLIBServiceIPSensitiveList(PTLIBSZLIST *services);
int TLIBServiceMTUSensitiveList(PTLIBSZLIST *services);
int TLIBServiceHostnameSensitiveList(PTLIBSZLIST *services);

/* ---- Starting and stopping. 0, and it runs or has stopped; -1; -2 when what it needs, or what needs it, is in the way.
 * They are done to the end also when the caller ends with the service, as a web server's program does ---- */

/* Starts a service after those it requires, and remembers that for the next start of the system. Where one of those is off
 * or a volume, a share or a reason to pause is in the way, it stays paused (-2). With force it switches on what it requires
 * and off what may not run beside it. */
int TLIBServiceStart(const char *service, int force);
/* Stops one; with force all that require it, too. */
int TLIBServiceStop(const char *service, int force);
int TLIBServiceRestart(const char *service); /* nothing for a service that is off or paused; the next one, too */
int TLIBServiceReload(const char *service);
int TLIBServiceTypeRestart(int types); /* all of these SERVICE_TYPE_ bits; a job that two of them share once */
int TLIBServiceTypeReload(int types);
int TLIBServiceEventEmit(const char *service, int action); /* 0 start, 1 stop, 2 restart, 3 reload, 4 pause */

/* ---- Pauses. 0 or -1 ---- */

/* Pauses a service with all that need it, or starts them again, also those that an earlier try has left down. A service with
 * several reasons to pause goes on when the last one is taken back; all are gone with the next start of the system. */
int TLIBServicePause(const char *service);
int TLIBServiceResume(const char *service);
int TLIBServicePauseByReason(const char *service, const char *reason);
int TLIBServiceResumeByReason(const char *service, const char *reason);
int TLIBServiceTypePauseByReason(int types, const char *reason);
int TLIBServiceTypeResumeByReason(int types, const char *reason);
/* All services but those that a scenario (or NULL) leaves alone; without stopJobs they are only marked. */
int TLIBServicePauseAllByReason(const char *reason, const char *scenario, int stopJobs);
int TLIBServiceResumeAllByReason(const char *reason);

/* ---- Volumes and shares that services need (TLIB_SERVICECFG_VOLUME or _SHARE). 0 or -1 ---- */

int TLIBServiceResourceRemove(const char *resource, int category); /* it goes for good: they are switched off */
int TLIBServiceResourceForbid(const char *resource, int category); /* for now: they pause */
int TLIBServiceResourcePermit(const char *resource, int category); /* it is back */
int TLIBServiceResourceRename(const char *oldName, const char *newName, int category); /* a share */
int TLIBServiceShareRegister(const char *service, const char *share);                  /* it needs this share, too */
int TLIBServiceShareUnregister(const char *service, const char *share);
int TLIBServiceResourceCheck(int category, const char *resource); /* whether it is there: 1 or 0 */

/* ---- Which services need which. 0 or -1; a loop (kErrServiceLoop) leaves the way round in the list ---- */

int TLIBServiceTraversal(const char *service, PTLIBSZLIST *required);          /* each before what needs it */
int TLIBServiceReverseTraversal(const char *service, PTLIBSZLIST *dependants); /* each before what it needs */
/* Whether all resources of a service, and of what it requires, are there: 1, 0 or -1. The list may be NULL. */
int TLIBServiceResourceTraversal(const char *service, int categories, PTLIBSZLIST *notReady);
int TLIBServiceResourceReverseTraversal(const char *resource, int category, PTLIBSZLIST *services);
int TLIBServiceStateSelect(PTLIBSZLIST services, int mask, PTLIBSZLIST *chosen); /* NULL: the others leave the first */
int TLIBServicecfgConflictServGet(const char *service, PTLIBSZLIST *conflicts);
int ServicecfgConflictServGet(PTLIBSZLIST services, PTLIBSZLIST *conflicts);
/* Whether all resources of these services are there, as TLIBServiceResourceTraversal. */
int ServicecfgDependResourceIsReady(PTLIBSZLIST services, int categories, PTLIBSZLIST *notReady);
/* What a service requires and what may not run beside it; -1, with kErrNotReady, also when a resource is missing. */
int ServicecfgPreStartCheck(const char *service, PTLIBSZLIST *required, PTLIBSZLIST *conflicts);
int TLIBServiceValidate(const char *service);
int TLIBServiceSortStartList(PTLIBSZLIST *services); /* each after those that it requests */
/* One step of that: adds a service that is chosen behind those that it requests. The way to it is empty at first. */
int PushDependServ(const char *service, PTLIBSZLIST *sorted, PTLIBSZLIST *way, PTLIBSZLIST chosen);

/* ---- Their jobs ---- */

int TLIBServiceInitJobRefCount(const char *job, int category); /* how many services use it that are on; or -1 */
int TLIBServiceBrandNewStartStopJobQuery(PTLIBSZLIST jobs, PTLIBSZLIST *brandNew); /* their number, or -1 */
int ServiceRunHookByAction(const char *hook, int action);                          /* 0 or -1, as the next two */
int ServiceSetOverride(const char *service, int off); /* whether its jobs start with the system */
int ServicecfgTypeAction(int types, int action);
int ServiceInitJobAction(const char *service, int action); /* one action, by a hook or by jobs; no other service's */
int ServicecfgLogServAction(const char *service, int isStart, int ok); /* an entry in the system log */
/* Act on jobs; with stopOnError no further than to the first that fails. One that a service needs which is on isn't
 * stopped. A reload leaves in the list what had to be restarted. 0 or -1. */
int ServicecfgInitJobStart(PTLIBSZLIST jobs, int stopOnError);
int ServicecfgInitJobStop(PTLIBSZLIST jobs, int stopOnError);
int ServicecfgInitJobRestart(PTLIBSZLIST jobs, int stopOnError);
int ServicecfgInitJobReload(PTLIBSZLIST jobs, int stopOnError);

TEBO_API_END
#endif
