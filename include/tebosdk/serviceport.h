/* The network ports of services: the files that define them, whether a port is free, and sets of ports.
 *
 * A file defines one or more services, each in a section named as the firewall's rules and the router name it:
 *
 *     [global]                        which may be missing
 *     support_key = supportphoto      the services exist where this is "yes" in the defaults of the model
 *     [photo]
 *     title = Photos                  also title_key and desc_key, "section:key" of a file of translations
 *     desc = Photos
 *     port_forward = yes              a router may forward them
 *     dst.ports = 80,5000:5010/tcp    src.ports likewise; without a protocol both
 */
#ifndef TEBOSDK_SERVICEPORT_H
#define TEBOSDK_SERVICEPORT_H

#include <stdint.h>
#include <tebosdk/api.h>

/* Kinds of protocols, as bits. */
enum { SERVICE_PORT_TCP = 1, SERVICE_PORT_UDP = 2 };

enum { SERVICE_PORT_SOURCE = 0, SERVICE_PORT_DESTINATION = 1 };

/* Ports of a service. All records here are lists. */
typedef struct TEBO_SERVICE_CONF_PORT {
  uint32_t direction; /* SERVICE_PORT_SOURCE or _DESTINATION */
  uint32_t kind;      /* 1 for a range */
  uint32_t protocol;  /* SERVICE_PORT_ bits; the same ones in a whole list */
  uint32_t begin;
  uint32_t end; /* 0 for a single port */
  struct TEBO_SERVICE_CONF_PORT *next;
} TEBO_SERVICE_CONF_PORT;

typedef struct TEBO_SERVICE_CONF_SECTION {
  char name[256];
  char titleSection[64], titleKey[128], title[128];
  char descSection[64], descKey[128], desc[128];
  int portForward; /* 1 or 0 */
  TEBO_SERVICE_CONF_PORT *srcPorts, *dstPorts;
  struct TEBO_SERVICE_CONF_SECTION *next;
} TEBO_SERVICE_CONF_SECTION;

/* A file. */
typedef struct TEBO_SERVICE_CONF {
  int version;
  char supportKey[128], runKey[128];
  TEBO_SERVICE_CONF_SECTION *sections;
  struct TEBO_SERVICE_CONF *next;
} TEBO_SERVICE_CONF;

/* The folders of files. */
enum { SERVICE_PORT_SYSTEM = 1, SERVICE_PORT_PACKAGES = 2 };

enum { SERVICE_PORT_ADD = 1, SERVICE_PORT_REMOVE = 3 };

/* What a change is about, as bits; in a test for conflicts what the ports are compared with. */
enum {
  SERVICE_PORT_FIREWALL = 1, /* the rules that name the service */
  SERVICE_PORT_ROUTER = 2,   /* the router's rules */
  SERVICE_PORT_FILE = 4,     /* the file; those of all services */
  SERVICE_PORT_SETTINGS = 8, /* only compared: the ports in the settings of the machine, */
  SERVICE_PORT_IN_USE = 16   /* and those that are open now, or belong to a web site */
};

/* Which daemons are told of it, as bits. */
enum { SERVICE_PORT_TELL_RELAY = 1, SERVICE_PORT_TELL_ROUTER = 2 };

/* A change. */
typedef struct TEBO_SERVICE_CONF_SET_INFO {
  int restart;       /* 2: put the ports in force, and tell the targets, when it is written; 1: don't */
  int targets;       /* SERVICE_PORT_TELL_ bits: 1 to 31 */
  int operation;     /* SERVICE_PORT_ADD or _REMOVE */
  int updates;       /* SERVICE_PORT_FIREWALL and the next ones */
  char file[256];    /* its name in the folder */
  char section[256]; /* the service */
  int folder;        /* SERVICE_PORT_SYSTEM or _PACKAGES */
} TEBO_SERVICE_CONF_SET_INFO;

/* A set of ports: ranges in ascending order, with a gap between any two. */
typedef struct TLIB_PORT_RANGE {
  uint32_t count;
  TEBO_SERVICE_CONF_PORT *head;
} TLIB_PORT_RANGE;

typedef struct TEBO_PROTOCOL_NAME {
  uint32_t bit;
  const char *name;
} TEBO_PROTOCOL_NAME;

TEBO_API_BEGIN

/* Unless a comment says otherwise a function returns 0 or -1, and what it makes comes first in the list. */

/* ---- Reading. What is malformed is left out ---- */

int TEBOServiceConfEnum(TEBO_SERVICE_CONF **list, int folders); /* how many files there were, or -1 */
int TEBOServiceConfGet(const char *path, TEBO_SERVICE_CONF **list);
int TEBOServiceConfSectionGet(const char *path, const char *section, TEBO_SERVICE_CONF_SECTION **list);
void TEBOServiceConfFree(TEBO_SERVICE_CONF *list);
void TEBOServiceConfSectionFree(TEBO_SERVICE_CONF_SECTION *list);
void TEBOServiceConfPortsFree(TEBO_SERVICE_CONF_PORT *list);

/* ---- Ports as texts, such as "80,5000:5010/tcp" ---- */

int TEBOServiceConfPortsGet(const char *text, int direction, TEBO_SERVICE_CONF_PORT **list); /* an empty list */
int TEBOServiceConfPortsCheck(const char *text);                                             /* one port: 1 or 0 */
int TLIBServiceConfProtocolParse(char *text); /* SERVICE_PORT_ bits, or -1; the text is changed */
int TLIBServiceConfPortsToStr(const TEBO_SERVICE_CONF_PORT *list, char *ports, int portsSize, char *protocols,
                              int protocolsSize);

extern const TEBO_PROTOCOL_NAME gProtoTypeMapping[2];
int TLIBServiceProtoMapSizeGet(void);
int TLIBServiceProtoIndexGet(int index, unsigned int *bit);
int TLIBServiceProtoStrGet(int index, char *name, int size);

/* ---- Copies of records, with their ports but without what follows in their lists ---- */

int TEBOServiceComposePortInfo(const TEBO_SERVICE_CONF_PORT *port, TEBO_SERVICE_CONF_PORT **list);
int TEBOServiceComposeSectionInfo(const TEBO_SERVICE_CONF_SECTION *section, TEBO_SERVICE_CONF_SECTION **list);

/* ---- Changes. Ports that others use are refused. The firewall's rules, which name services, hold for the new ports then;
 *      where they can't be loaded, that is only logged ----
 *
 * To give a service another port: TEBOServiceConfSectionGet reads what it has, TLIBServiceConfPortsSet stores the new ones
 * and tells the firewall and the router, and TLIBServiceRestart (service.h) restarts the service itself. */

int TLIBServiceConfSectionSet(const TEBO_SERVICE_CONF_SET_INFO *change, const TEBO_SERVICE_CONF_SECTION *section);
int TLIBServiceConfPortsSet(const TEBO_SERVICE_CONF_SET_INFO *change, const TEBO_SERVICE_CONF_PORT *ports);
/* Replaces the ports of a service without a look at others. */
int TEBOServiceConfSectionPortSet(int folder, const char *file, const char *section,
                                  const TEBO_SERVICE_CONF_PORT *ports);
int TEBOServiceConfInstall(const char *path, int folder);            /* copies a file there, also over an older one */
int TEBOServiceConfFileVerify(const char *path, const char *folder); /* 0: a file there, and none of its name here */
int TLIBServiceConfServRestart(int targets);                         /* tells them */

/* Remove a service, or a file with all of its services, from the files, the firewall and the router: whole or not at all.
 * What is gone already is no failure. */
int TLIBServiceConfSectionRemove(const TEBO_SERVICE_CONF_SET_INFO *change);
int TLIBServiceConfRemove(const TEBO_SERVICE_CONF_SET_INFO *change);

/* Copies of what a change may touch, for this process alone: made, put back in place, or deleted. */
int TLIBServiceConfBackup(const TEBO_SERVICE_CONF_SET_INFO *change);
int TLIBServiceConfRestore(const TEBO_SERVICE_CONF_SET_INFO *change);
int TLIBServiceBackupConfDelete(const TEBO_SERVICE_CONF_SET_INFO *change);

/* ---- Conflicts ---- */

/* Whether others use any of the ports ("80,5000:5010") for one of the protocols ("tcp,udp"): 1, 0 or -1. The services
 * named in skip, separated by commas, are no others. What they have in common with them is added to the list. */
int TLIBIsPortConflict(const char *skip, const char *ports, const char *protocols, int compareWith,
                       TEBO_SERVICE_CONF_PORT **conflicts);
const char *TLIBServiceRouterBasepathGet(void); /* the file of the router's rules */

/* ---- Sets of ports ---- */

TLIB_PORT_RANGE *TLIBPortRangeCreate(void);
void TLIBPortRangeDestory(TLIB_PORT_RANGE *set);
int TLIBPortRangeAdd(TLIB_PORT_RANGE *set, TEBO_SERVICE_CONF_PORT *ports); /* one record; its end is filled in */
int TLIBPortRangeRemove(TLIB_PORT_RANGE *set, const TEBO_SERVICE_CONF_PORT *ports); /* from its begin to its end */
int TLIBPortRangeOverlap(const TLIB_PORT_RANGE *a, const TLIB_PORT_RANGE *b, TLIB_PORT_RANGE *out); /* adds it */
int TLIBPortRangeJoin(TLIB_PORT_RANGE *set, TLIB_PORT_RANGE *other);
char *TLIBPortRangeExport(const TLIB_PORT_RANGE *set); /* "5,7:9", for TLIBCStrPut; NULL when it is empty */
int TLIBPortRangeImport(TLIB_PORT_RANGE *set, const char *text);

TEBO_API_END
#endif
