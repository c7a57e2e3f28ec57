/* System services: what the configuration of each says, its init jobs, and where its data lies. */
#ifndef TEBOSDK_SERVICE_H
#define TEBOSDK_SERVICE_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* Where the data of a service lies. Programs reach it by a link in /var/services. */
typedef struct TEBO_SERVICE_SETTING {
  uint32_t id;          /* SERVICE_DATA_... */
  uint32_t onVolume;    /* 1 when the link leads to a folder */
  char share[52];       /* the name of the share or folder */
  char link[52];        /* "/var/services/web" */
  char runkey[52];      /* the setting that switches the service, or empty */
  char target[52];      /* where the link points, or empty */
  char volumePath[52];  /* the volume of that, or empty */
  char sharePath[128];  /* the data below the volume's folder for shares: "web", "@spool", "@database/pgsql" */
  uint32_t supported;   /* 1 when the model has the service */
  uint32_t shareKind;   /* 0 a hidden folder, 1 a share, 2 a folder of databases */
  uint32_t noCluster;   /* 1: volumes of the cluster file system are no place for a new share */
  uint32_t volumeTypes; /* VOLUME_ bits that the data may lie on */
  int32_t skipFs;       /* FS_FILTER_ bits that it may not lie on */
  uint32_t external;    /* 1 when it lies on an external disk */
} TEBO_SERVICE_SETTING;

enum { SERVICE_DATA_WEB = 1, SERVICE_DATA_PRINTER = 8, SERVICE_DATA_HOMES = 10, SERVICE_DATA_PGSQL = 11 };

typedef struct NET_SERVICE_CHANGE_EVENT NET_SERVICE_CHANGE_EVENT;

/* Whose home a path lies in; one block of memory. */
typedef struct TEBO_HOME_CHECK_RESULT {
  uint32_t size;
  int32_t checkShare, checkUser; /* as asked */
  uint32_t authType;             /* AUTH_LOCAL, AUTH_DOMAIN or AUTH_LDAP */
  char *userName, *homePath;
  int32_t homeEnabled, expired;
} TEBO_HOME_CHECK_RESULT;

TEBO_API_BEGIN

int TLIBServiceIsEnabled(const char *service); /* 1 when it is to run or paused, else 0 */

/* Whether a service is to run. One that is paused starts again when the reasons for that are gone. */
enum { SERVICE_ON = 1, SERVICE_OFF = 2, SERVICE_PAUSED = 3 };
int TLIBServicecfgRunKeyGet(const char *service, int *runKey); /* 0 or -1 */
int TLIBServicecfgRunKeySet(const char *service, int runKey);

/* Starts a service after those it requires, or stops it, and remembers that for the next start of the system. 0 or -1; -2
 * when it stays paused, for it or one that it requires has a reason to. */
int TLIBServiceStart(const char *service, int force);
int TLIBServiceStop(const char *service, int force);
int TLIBServiceRestart(const char *service); /* nothing for a service that is not enabled */

/* Pauses a service with all that need it, or starts them again. A service with several reasons to pause goes on when the
 * last one is taken back. 0 or -1. */
int TLIBServicePause(const char *service);
int TLIBServiceResume(const char *service);
int TLIBServicePauseByReason(const char *service, const char *reason);
int TLIBServiceResumeByReason(const char *service, const char *reason);
int TLIBServiceTypePauseByReason(int types, const char *reason); /* all of these SERVICE_TYPE_ bits */
int TLIBServiceTypeResumeByReason(int types, const char *reason);

/* 1 when the home folders of these AUTH_ kinds of users lie on a remote share, whose name is written unless share is NULL;
 * else 0. Those of local users never do. */
int TEBOServiceRemoteHomeCheck(int authTypes, char *share, int size);
int TEBOServiceRemoteHomeCheckAll(char *share, int size); /* the same for domain and directory users */

enum { SERVICE_TYPE_FILE_PROTOCOL = 8, SERVICE_TYPE_APPLICATION = 0x10 };

/* 1 when users of an AUTH_ kind have homes, and, unless uid is NULL, that local user has one; else 0. */
int TEBOServiceUserHomeIsEnabled(int authType, const uint32_t *uid);

/* 1 when a path lies in a user's home; 0; -1. With checkShare only where homes are in use, with checkUser only in the home
 * that the user has. *result, NULL or an earlier one, may be filled whatever the answer is. */
int TEBOServiceHomePathCheck(const char *path, int checkShare, int checkUser, TEBO_HOME_CHECK_RESULT **result);
int TEBOHomeCheckResultAlloc(TEBO_HOME_CHECK_RESULT **result, PTLIBSZHASH values); /* "user name" and "home path" */
void TEBOHomeCheckResultFree(TEBO_HOME_CHECK_RESULT *result);

/* Asks all services of a type that run to read their configuration again; others than these types have none yet. 0 or -1. */
int TLIBServiceTypeReload(int types);

/* Stops (1) the packages and services by which users reach the system, until they are started again (2). 0 or -1. */
int TEBOServiceOnOffALL(int action);

/* Acts on daemons that are no services of the init daemon's, so far those of printing. The event is NULL. The bits of those
 * that did it (0x800: printing), or -1. */
enum { NET_SERVICE_PRINTER = 0x400, NET_SERVICE_ALL = 0x7C7FD7FD };
enum { ACTION_STOP = 1, ACTION_START = 2, ACTION_RESTART = 3, ACTION_RELOAD = 4 };
int TLIBNetService(uint32_t daemons, int action, NET_SERVICE_CHANGE_EVENT *event);

/* Where the data of a service lies: 1 when it is there, 0 when not, -1. */
int TEBOServiceSettingGet(int id, TEBO_SERVICE_SETTING *setting);

/* Gives the data of a service a place on a volume. What lies on another one moves; it stays there when that fails. The
 * service may not run meanwhile. So far for SERVICE_DATA_PRINTER and SERVICE_DATA_PGSQL. 0 or -1. */
int TEBOServiceSet(int id, const char *volumePath);

/* Stops what runs from a USB volume that is about to go. 0 or -1. */
int TEBOServiceStopbyVolume(const char *volumePath);

TEBO_API_END
#endif
