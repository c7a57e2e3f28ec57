/* Connections to the internet that are dialled over an Ethernet port (PPPoE).
 *
 * A connection has a number, its settings, and an account that others may share. Functions return 0 or -1 unless told
 * otherwise. */
#ifndef TEBOSDK_PPPOE_H
#define TEBOSDK_PPPOE_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

typedef struct TEBO_PPPOE_CONF {
  int32_t id;
  char portId[16];   /* "WAN1" or "WAN2" */
  char profile[256]; /* any text */
  char interface[16];
  char user[256];
  char password[32]; /* "": the stored one stays. Nobody reads it: then it is "*******" */
  char dns[16];
  char mtu[8], mru[8];
  char serviceName[256], acName[256]; /* of the provider, where he has several */
  char lcpInterval[8], lcpFailure[8], connectTimeout[8];
  char pppdExtra[1024];
  int32_t defaultRoute, manualDns;
  int32_t ipv6, ipv4;
  int32_t isStatic;
  char localAddress[1024], netmask[1024], reserved[1024], gateway[1024];
  char idle[1024]; /* seconds after which it hangs up; "": never */
} TEBO_PPPOE_CONF;

/* What a connection is doing. */
enum {
  PPPOE_DISABLED = 0,
  PPPOE_CONNECTING = 1,
  PPPOE_CONNECTED = 2,
  PPPOE_STOPPED = 3,
  PPPOE_ABORTED = 4,
  PPPOE_ERROR = 5,
  PPPOE_REFUSED = 6 /* the account */
};

TEBO_API_BEGIN

/* ---- Settings ---- */

int TEBOPPPoECreate(TEBO_PPPOE_CONF conf); /* the new connection's number, or -1 */
int TEBOPPPoEDelete(int id);               /* it isn't stopped */
int TEBOPPPoEConfigGet(TEBO_PPPOE_CONF *conf, int id);
int TEBOPPPoEConfigGetAll(TEBO_PPPOE_CONF **confs); /* their number, or -1; released with free() */
int TEBOPPPoEConfigSet(TEBO_PPPOE_CONF conf);
int TEBOPPPoEEnable(int id);
int TEBOPPPoEServIds(int **ids); /* as TEBOPPPoEConfigGetAll */
int TEBOPPPoEServIdsByPort(int **ids, const char *portId);
int TEBOPPPoEServiceIdToPortId(int id, char *portId, int size);
int TEBOPPPoEGetProfile(char *profile, int size, int id);
int TEBOPPPoEConfigFileGetPathList(const char *index, PTLIBSZLIST paths); /* all files that hold settings */

/* ---- Running ---- */

int TEBOPPPoECheckStatus(int id);  /* PPPOE_... */
int TEBOPPPoEStartService(int id); /* 0 also when there was nothing to do, as below */
int TEBOPPPoEStopService(int id);
int TEBOPPPoEDisable(int id);
int TEBOPPPoEStartServicesAll(void);
int TEBOPPPoEStopServicesAll(void);
int TEBOPPPoEStartServicesByPort(const char *portId);
int TEBOPPPoEStopServicesByPort(const char *portId);
int IsPPPoEScriptRunning(int id); /* 1, 0 or -1 */

/* A port has another interface now. */
int TEBOPPPoEOnIfaceChangeEvent(const char *portId, const char *unused, const char *interface);
int TEBOPPPoEChangeInterfaceRunningUpon(const char *oldInterface, const char *newInterface);

/* The interface that a running connection makes, and its address. */
int TEBOPPPoEIntfGet(char *interface, int size, int id);
int TEBOPPPoEGetNetInfo(char *ip, int ipSize, char *netmask, int netmaskSize, int id);
int TEBOPPPoEInterfaceToServiceID(const char *interface); /* or -1 */
int TEBOPPPoEInterface(const char *interface);            /* 1 when it is one of them, else 0 */

TEBO_API_END
#endif
