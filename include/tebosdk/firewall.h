/* The firewall: which services the machine has, and who may reach them; limits of what it sends. */
#ifndef TEBOSDK_FIREWALL_H
#define TEBOSDK_FIREWALL_H

#include <stdint.h>
#include <stdio.h>
#include <tebocore.h>
#include <tebosdk/api.h>
#include <tebosdk/serviceport.h>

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

/* A rule: what it lets in or keeps out. A list. */
typedef struct TEBO_FW_RULES {
  int32_t id; /* its place, from 1 */
  int32_t enabled;
  char name[492];
  /* "all", an address, a network, a range "a-b"; a source also "GEOIP:DE,FR", a destination "ROUTER:", this machine. */
  char source[128], destination[128];
  char *ports;      /* see FW_PORTS_... */
  int32_t protocol; /* SERVICE_PORT_ bits and FW_RULE_ICMP */
  int32_t allow;    /* FW_RULE_LETS_IN or _KEEPS_OUT: not 1 and 0 as elsewhere */
  struct TEBO_FW_RULES *next;
} TEBO_FW_RULES;

enum { FW_RULE_ICMP = 4 };

/* A rule's `allow`, as its file has it. */
enum { FW_RULE_LETS_IN = 0, FW_RULE_KEEPS_OUT = 1 };

/* What the ports of a rule are. */
enum {
  FW_PORTS_SERVICE = 1,  /* "SYS:ssh,ftp" */
  FW_PORTS_CUSTOM = 2,   /* "SELF:80,100-200:dst" */
  FW_PORTS_ALL = 3,      /* "ALL" */
  FW_PORTS_RESERVED = 4, /* "RESERVED:ssh": in front of all other rules */
};

/* The rules of an adapter. Those of "global" are in force for all. */
typedef struct TEBO_FW_ADAPTER_RULES {
  char adapter[128];
  int32_t policy; /* for what no rule says anything of: 0 let in, 1 keep out, 2 leave it to others */
  TEBO_FW_RULES *rules;
} TEBO_FW_ADAPTER_RULES;

/* Where the texts for iptables-restore go. */
typedef struct TEBO_FW_DUMP_FILES {
  const char *ipv4, *ipv6; /* ipv6 may be NULL */
  int32_t noState;         /* 0: established connections go on */
} TEBO_FW_DUMP_FILES;

/* A line for iptables, as options. */
typedef struct TEBO_FW_IPTABLES_RULE {
  char interface[16], source[128], destination[128];
  char *sport, *dport;
  char protocol[16], target[16];
} TEBO_FW_IPTABLES_RULE;

/* A limit of what an adapter sends. A list. Rates are in kilobytes a second. */
typedef struct TEBO_FW_TC_RULE {
  int32_t id, enabled;
  char source[128]; /* the other machine, as in TEBO_FW_RULES */
  char *ports;      /* "SELF:777:src", "SYS:cifs:dest", "ALL::src" */
  int32_t protocol;
  int32_t minrate, maxrate; /* what it always gets; what it gets at most, 0 for no limit */
  int32_t ipDirection;      /* 0: the other machine is where it goes */
  struct TEBO_FW_TC_RULE *next;
} TEBO_FW_TC_RULE;
typedef struct TEBO_FW_TC_ADAPTER_RULES {
  char adapter[16];
  TEBO_FW_TC_RULE *rules;
} TEBO_FW_TC_ADAPTER_RULES;
typedef struct TEBO_FW_TC_IPTABLES_RULE {
  char interface[16], address[128];
  char *ports;
  char protocol[32];
} TEBO_FW_TC_IPTABLES_RULE;

/* The queues and classes that the tc program makes of the limits. Lists. */
struct TEBO_FW_TC_CLASS;
typedef struct TEBO_FW_TC_QDISC {
  char dev[16], parent[32], handle[32], kind[32];
  int32_t classCount;
  struct TEBO_FW_TC_CLASS *rootClass, *classes;
  struct TEBO_FW_TC_QDISC *next;
} TEBO_FW_TC_QDISC;
typedef struct TEBO_FW_TC_CLASS {
  char parent[32], classid[32], mark[32], kind[32];
  uint32_t rate, ceil;
  int32_t prio;
  TEBO_FW_TC_QDISC *leaf;
  struct TEBO_FW_TC_CLASS *next;
} TEBO_FW_TC_CLASS;

/* Where the marks of packets and the script for tc go; beside the script stands one that takes all back, "….reset". */
typedef struct TEBO_FW_TC_DUMP_FILES {
  const char *ipv4, *ipv6; /* ipv6 may be NULL */
  const char *script;
} TEBO_FW_TC_DUMP_FILES;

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

/* ---- Rules. A change of one adapter's, or of all where it is NULL, is whole or not at all; with restart it is in force
 *      then. A machine that isn't a router stores its rules, and answers 0, but puts none in force. A file that a crash has
 *      emptied isn't changed: TEBOFwRuleDump2File writes a new one. 0 or -1 unless told otherwise ---- */

int TEBOFwRuleInsertByAdapter(const char *adapter, const TEBO_FW_RULES *rule, int restart); /* at the place of its id */
int TEBOFwRulesDisableByAdapter(const char *adapter, int restart);       /* nobody gets in any more */
int TEBOFwReset(void);                                                   /* the same for all, at once */
int TEBOFwRuleCountGet(const char *folder, const char *adapter);         /* how many, or -1 */
int TEBOFwRuleInsertLegalCheck(const char *folder, const char *adapter); /* whether there is room for one more */
int getAllAdapters(const char *folder, PTLIBSZLIST *adapters);           /* those that have rules */
/* The rules follow an interface to its new name, in /etc/firewall, /etc/fw_security or /etc/tc. */
int TEBOFwChangeInterface(const char *folder, const char *oldAdapter, const char *newAdapter);

/* Rules for services ("ssh,ftp"), FW_PORTS_SERVICE or FW_PORTS_RESERVED. Here `allow` is 1 to let in and 0 to keep out: not the
 * values of a record. */
int TEBOFwRuleServInsertByAdapter(const char *adapter, const char *names, int allow, int restart, int kind);
int TLIBFwRuleReserveServInsert(const char *adapter, const char *names, int allow, int reload);
int TEBOFwServRemoveByAdapter(const char *adapter, const char *name, int restart); /* rules without a service go */
int TLIBFwServCheckExist(const char *service); /* whether a rule names it: 1, 0 or -1 */
int TLIBFwServRemoveRec(const char *service);  /* takes it out of all rules */

/* The way of a rule to the kernel: its function stores it in /etc/firewall/ADAPTER.conf and, with restart, calls
 * TEBOFwRestart. That runs "tebofirewalltool --reload", which has TEBOFwRulesDump make the texts that iptables-restore takes. */
int TEBOFwRuleHup(void); /* puts the rules in force, as the next two */
int TEBOFwRestart(void);
int TEBOFwRuleReload(const char *folder, const void *options); /* neither may be NULL */
int TEBOFwIsRun(void);                                         /* 1 when rules are in force, else 0 */

/* Writes what iptables-restore reads: chains INPUT_FIREWALL and FORWARD_FIREWALL. How many rules, 0 where this machine is no
 * router: then nothing is written; or -1, also when a crash has emptied the file of rules: the last ones stay in force. */
int TEBOFwRulesDump(const char *folder, const TEBO_FW_DUMP_FILES *files);

/* ---- Whether a service can be reached: 1, 0 or -1 ---- */

int TEBOFwPortsCheckAllowByAdapter(const char *adapter, const char *service);
int TEBOFwPortsCheckDenyByAdapter(const char *adapter, const char *service);
int IsSBInRouterMode(void);               /* 1 or 0; -1 when the settings can't be read */
int HasLanInterface(void);                /* whether there is a network behind this machine, or -1 */
int IsRouterAdapter(const char *adapter); /* whether it leads there */
int NatIfGet(PTLIBSZLIST *interfaces);    /* all that do: their number, or -1 */

/* ---- Files of rules, FOLDER/ADAPTER.conf. 0 or -1 unless told otherwise ---- */

int TEBOFwRuleGetByAdapter(const char *folder, const char *adapter, TEBO_FW_ADAPTER_RULES **out); /* how many rules */
void TEBOFwRulesFreeByAdapter(TEBO_FW_ADAPTER_RULES *rules);
int TEBOFwRuleDump2File(const char *folder, const char *adapter, const TEBO_FW_ADAPTER_RULES *rules);
/* The same step by step: a new file that takes the old one's place in the end. */
FILE *TEBOFwRuleOpen(const char *folder, const char *adapter, int policy);
int TEBOFwRuleWrite(FILE *file, const TEBO_FW_RULES *rule);
int TEBOFwRuleClose(const char *folder, FILE *file, const char *adapter);

int TEBOFwRuleTypeGet(const TEBO_FW_RULES *rule); /* FW_PORTS_... or -1 */
/* Writes "SYS:" or "RESERVED:" and the names; the buffer grows as needed. */
int TEBOFwRulePortsComposeSys(char **ports, int *size, const char *names, int namesSize, int *protocol, int kind);

/* ---- Limits of traffic, likewise ---- */

int TEBOFwTcRuleGetByAdapter(const char *folder, const char *adapter, TEBO_FW_TC_ADAPTER_RULES **out);
void TEBOFwTcRulesFreeByAdapter(TEBO_FW_TC_ADAPTER_RULES *rules);
FILE *TEBOFwTcRuleOpen(const char *folder, const char *adapter);
int TEBOFwTcRuleWrite(FILE *file, const TEBO_FW_TC_RULE *rule);
int TEBOFwTcRuleClose(const char *folder, FILE *file, const char *adapter);
void TEBOFwTcReset(void); /* all limits are off */
int TEBOFwTcRestart(const char *argument);
int TEBOFwTcRuleReload(const char *folder); /* -2, -3: the limits of an adapter can't be, as below */
int TEBOFwTcRuleHup(void);
int TEBOFwTcIsRun(void); /* 1 or 0 */

/* Writes the marks and the script. How many rules; -2: together they allow more than there is; -3: what is left for those
 * without a limit is too little; -1. */
int TEBOFwTcRulesDump(const char *folder, const TEBO_FW_TC_DUMP_FILES *files);

/* ---- Records ---- */

int TEBOFwBufRuleInit(TEBO_FW_RULES **out);                          /* a new one, where there is none yet */
int TEBOFwBufRuleCopy(TEBO_FW_RULES *to, const TEBO_FW_RULES *from); /* but for name and destination */
void TEBOFwBufRulesFree(TEBO_FW_RULES *rules);
int TEBOFwBufIptablesRuleInit(TEBO_FW_IPTABLES_RULE **out);
int TEBOFwBufIptablesRuleCopy(TEBO_FW_IPTABLES_RULE *to, const TEBO_FW_IPTABLES_RULE *from);
void TEBOFwBufIptablesRuleFree(TEBO_FW_IPTABLES_RULE *rule);
int TEBOFwTcBufRuleInit(TEBO_FW_TC_RULE **out);
void TEBOFwTcBufRulesFree(TEBO_FW_TC_RULE *rules);
int TEBOFwTcBufIptablesRuleInit(TEBO_FW_TC_IPTABLES_RULE **out);
int TEBOFwTcBufIptablesRuleCopy(TEBO_FW_TC_IPTABLES_RULE *to, const TEBO_FW_TC_IPTABLES_RULE *from);
void TEBOFwTcBufIptablesRuleFree(TEBO_FW_TC_IPTABLES_RULE *rule);
void TEBOFwTcQdiscFree(TEBO_FW_TC_QDISC *list);
void TEBOFwTcClassFree(TEBO_FW_TC_CLASS *list);

TEBO_API_END
#endif
