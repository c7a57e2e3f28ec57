/* The firewall's rules name services: what ports those have, and which rules name one. */
#ifndef TEBOSDK_FIREWALL_H
#define TEBOSDK_FIREWALL_H

#include <stdint.h>
#include <tebocore.h>
#include <tebosdk/api.h>

/* A service with its ports: texts such as "80" and "5000-5010". Protocols are SERVICE_PORT_ bits. A list. */
typedef struct TEBO_FW_SERVICE {
  char name[64];
  int32_t supported;   /* 1 when the model has it */
  int32_t portForward; /* 1 when a router may forward its ports */
  char titleSection[64], titleKey[128], title[128];
  char descSection[64], descKey[128], desc[128];
  uint32_t dstProtocol;
  PTLIBSZLIST dstPorts; /* NULL: none; so below */
  uint32_t srcProtocol;
  PTLIBSZLIST srcPorts;
  struct TEBO_FW_SERVICE *next;
} TEBO_FW_SERVICE;

/* Gives the ports that a service has now: 0, also with no list where it has none; or -1. */
typedef int (*TEBO_FW_PORT_GETTER)(PTLIBSZLIST *ports);

/* One of the system's own services. A direction has ports in a text or a getter. */
typedef struct TEBO_FW_PORT_DEF {
  int32_t hasPorts;
  uint32_t protocol;
  const char *ports;
  TEBO_FW_PORT_GETTER getter;
} TEBO_FW_PORT_DEF;
typedef struct TEBO_FW_SERVICE_DEF {
  const char *name;
  const char *supportKey; /* NULL: as the next field says */
  int32_t supported, portForward;
  char descSection[64], descKey[256], titleSection[64], titleKey[256];
  TEBO_FW_PORT_DEF src, dst;
} TEBO_FW_SERVICE_DEF;

TEBO_API_BEGIN

/* ---- Services ---- */

extern const TEBO_FW_SERVICE_DEF rgServices[17]; /* up to a row without a name */

/* The system's own services and those that port definitions add, which come first: their number, or -1. */
int TEBOFwServiceEnum(TEBO_FW_SERVICE **list);
TEBO_FW_SERVICE *TEBOFWServiceFind(TEBO_FW_SERVICE *list, const char *name); /* NULL when there is none */
void TEBOFwServiceFree(TEBO_FW_SERVICE *list);

int TEBOServiceSSHPortGet(int *port);   /* 0 or -1 */
int TEBOFwIsSupportPortRange(void);     /* 1 */
int TEBOProtocolMapping(int protocol);  /* 0 for what is no SERVICE_PORT_ bits */
int TEBOFwPortsSSH(PTLIBSZLIST *ports); /* all of these are getters */
int TEBOFwPortsPXMHttp(PTLIBSZLIST *ports);
int TEBOFwPortsPXMHttps(PTLIBSZLIST *ports);
int TEBOFwPortsWebDAVHTTP(PTLIBSZLIST *ports);
int TEBOFwPortsWebDAVHTTPS(PTLIBSZLIST *ports);
int TEBOFwPortsFTP(PTLIBSZLIST *ports);
int TEBOFwPortsSurveillanceCamSearch(PTLIBSZLIST *ports);
int TEBOFwPortsMFP(PTLIBSZLIST *ports);
int TEBOFwPortsHTTPExtra(PTLIBSZLIST *ports);
int TEBOFwPortsHTTPSExtra(PTLIBSZLIST *ports);
int TEBOFwPortsNFS(PTLIBSZLIST *ports);

/* ---- Rules. 0 or -1 ---- */

int TLIBFwServCheckExist(const char *service); /* whether a rule names it: 1, 0 or -1 */
int TLIBFwServRemoveRec(const char *service);  /* takes it out of all rules; those left without a service go */
int TEBOFwRuleHup(void);                       /* puts the rules in force */

TEBO_API_END
#endif
