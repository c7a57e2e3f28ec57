/* System services: what the configuration of each says, and its init jobs. */
#ifndef TEBOSDK_SERVICE_H
#define TEBOSDK_SERVICE_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

int TLIBServiceIsEnabled(const char *service); /* 1 when it is to run or paused, else 0 */

/* Starts a service after those it requires, or stops it, and remembers that for the next start of the system. 0 or -1. */
int TLIBServiceStart(const char *service, int force);
int TLIBServiceStop(const char *service, int force);
int TLIBServiceRestart(const char *service); /* nothing for a service that is not enabled */

/* 1 when the home folders of these AUTH_ kinds of users lie on a remote share, whose name is written unless share is NULL;
 * else 0. Those of local users never do. */
int TEBOServiceRemoteHomeCheck(int authTypes, char *share, int size);

enum { SERVICE_TYPE_FILE_PROTOCOL = 8 };

/* Asks all services of a type that run to read their configuration again; other types have none yet. 0 or -1. */
int TLIBServiceTypeReload(int types);

/* Stops (1) the services by which users reach their files, until they are started again (2). 0 or -1. */
int TEBOServiceOnOffALL(int action);

TEBO_API_END
#endif
