/* Daemons and settings that the services' own configurations don't know: switches, ports, and older names for services. */
#ifndef TEBOSDK_DAEMON_H
#define TEBOSDK_DAEMON_H

#include <stdint.h>
#include <tebosdk/api.h>

/* What has changed in the network. */
typedef struct NET_SERVICE_CHANGE_EVENT {
  uint32_t reserved;
  uint32_t changes; /* NET_CHANGE_ bits */
} NET_SERVICE_CHANGE_EVENT;
enum { NET_CHANGE_IP = 1, NET_CHANGE_HOSTNAME = 2, NET_CHANGE_MTU = 4 };

/* Daemons without a configuration, as bits. Others do nothing. */
enum {
  NET_SERVICE_PRINTER = 0x400,
  NET_SERVICE_RECOVERY = 0x10000, /* its marks go with a stop */
  NET_SERVICE_ADDRESS = 0x200000,
  NET_SERVICE_NSLCD = 0x800000,
  NET_SERVICE_ALL = 0x7C7FD7FD
};
#define NET_SERVICE_HTTPD_SYS 0x80000000U

enum { ACTION_STOP = 1, ACTION_START = 2, ACTION_RESTART = 3, ACTION_RELOAD = 4 };

/* An older name for a service, with what switches it. */
typedef struct TEBO_SERVICE_INFO {
  const char *name;    /* NULL in the last row */
  const char *script;  /* takes start, stop and restart; this and the next two may be NULL */
  const char *runkey;  /* its setting, "yes" or "no" */
  const char *process; /* the path of a pid file, or a process's name */
  int (*action)(const struct TEBO_SERVICE_INFO *service, int action);
  int (*status)(const struct TEBO_SERVICE_INFO *service);
  uint32_t daemons; /* NET_SERVICE_ bits */
  int data[5];      /* SERVICE_DATA_..., up to SERVICE_DATA_NONE */
} TEBO_SERVICE_INFO;

enum { LEGACY_WEB, LEGACY_PGSQL, LEGACY_PRINTER, LEGACY_USERHOME, LEGACY_TELNET, LEGACY_SERVICES };
enum { LEGACY_START = 0, LEGACY_STOP = 1, LEGACY_RESTART = 2 };

typedef struct TEBO_SSH_CONF {
  int32_t port;
  int32_t reserved[2];
} TEBO_SSH_CONF;

TEBO_API_BEGIN

/* ---- Many at once ---- */

/* Acts on daemons (ACTION_...): the bits of those that did it (0x200 the system's web server, 0x800 printing, 0x1000000 the
 * directory's names), 0 when none did; or -1. With an event, which takes a restart, plug-ins hear of it, and services that
 * it concerns restart. */
int TLIBNetService(uint32_t daemons, int action, NET_SERVICE_CHANGE_EVENT *event);
/* Stops (1) the packages and services by which users reach the system, until they are started again (2). 0 or -1. */
int TEBOServiceOnOffALL(int action);
int ErrNetServiceStart(void); /* the same without the packages. 0 or -1 */
int ErrNetServiceStop(void);
int TEBOServiceThirdPartyAll(int start);      /* the packages alone: 0; -1 when none has a script */
int TLIBServiceStopBeforeIPChange(void);      /* 0 or -1 */
int TEBONetServiceEnable(const char *runkey); /* what a setting "run..." says: 1, 0 or -1 */
int TEBONetServiceLogSet(unsigned int event); /* an entry in the system log. 0 or -1 */

/* ---- Older names: LEGACY_WEB and the next ones. Actions are LEGACY_START and so on: 0 or -1 ---- */

const TEBO_SERVICE_INFO *TEBOServiceInfoGet(int id);
const int *TEBOServiceShareIDGet(int id);
const TEBO_SERVICE_INFO *TEBOServiceGetByShareName(const char *share); /* whose data is in a share; or NULL */
int TEBOServiceActionSet(int id, int action);
int TEBOServiceStatusGet(int id); /* 1 when it runs, else 0; so do the others */
int TEBOServiceSTDAction(const TEBO_SERVICE_INFO *service, int action);
int TEBOServiceSTDStatus(const TEBO_SERVICE_INFO *service);
int TEBOServiceUserHome(const TEBO_SERVICE_INFO *service, int action); /* the homes of local users */
int TEBOServiceAFP(const TEBO_SERVICE_INFO *service, int action);
int TEBOServiceAFPStatus(void);
int TEBOServicePrinterStatus(void);
int TEBOServiceTelnet(const TEBO_SERVICE_INFO *service, int action);
int TEBOServiceTelnetStatus(void);
int TEBOServiceNetBkp(const TEBO_SERVICE_INFO *service, int action);

/* ---- Single daemons. 0 or -1 ---- */

int TEBOSNMPService(int action);      /* ACTION_... */
int TEBOUpnpDaemonAction(int action); /* ACTION_...: 1; 0 when it doesn't run; -1 */
int TEBOMySQLService(int on);
int TEBOPPhotoService(int on);
int TEBOWebService(int on);
int TEBOUserAlbumDefRightSet(const char *user, int isPublic);
int TEBOUserAlbumDefRightGet(const char *user, int *isPublic);

/* ---- Settings of servers. 0 or -1. Daemons don't hear of them, but the firewall does of ports ---- */

int TEBOServiceSSHPortSet(int port);
int TEBOServiceSSHConfGet(TEBO_SSH_CONF *conf);
int TEBOServiceSSHConfSet(const TEBO_SSH_CONF *conf);
int TEBOHttpConfigSet(int on); /* a port of their own for the web sites */
int TEBOHttpPortSet(const char *port);
int TEBOHttpsPortSet(const char *port);
int TEBOHttpRedirectSet(int on);
int TEBOHttpRedirectCheckStatus(void); /* 1, 0 or -1 */
int TEBOHTTPSRedirect(int on);
int TEBOHTTPSSet(void);
int TEBOHTTPSWebSet(void);
int TEBOServiceIsHttpDefaultConf(void); /* 1 when the system's web server runs as it was shipped, else 0 */

TEBO_API_END
#endif
