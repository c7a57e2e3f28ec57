/* Steps of the functions of tebosdk/firewall.h, for whoever must take one alone. */
#ifndef TEBOSDK_STEPS_FIREWALL_H
#define TEBOSDK_STEPS_FIREWALL_H

#include <tebosdk/firewall.h>

TEBO_API_BEGIN

/* ---- Ports that are compared: 1 when they have one in common, 0, or -1 ---- */

int ConvertStrToPorts(char *text, TEBO_SERVICE_CONF_PORT *port); /* "80" or "100-200". 0 or -1 */
int RangePortComp(int first1, int last1, int first2, int last2); /* whether they have a port in common */
int PortsComp(PTLIBSZLIST texts, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports);
int SysPortIsMatch(const char *names, const TEBO_SERVICE_CONF_PORT *ports, TEBO_FW_SERVICE *services);
int CustomPortIsMatch(char *text, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports);
int RulePortIsMatch(TEBO_FW_RULES *rule, unsigned protocol, const TEBO_SERVICE_CONF_PORT *ports,
                    TEBO_FW_SERVICE *services);
/* A service's ports: 0, also when there is no such service; -1. */
int convertServToPorts(const char *name, TEBO_FW_SERVICE *services, TEBO_SERVICE_CONF_PORT **out);

/* ---- The services that a rule names ---- */

/* A rule's ports without services that there are no more, released with free(); NULL when none is left. */
char *RemoveUnusedPorts(const char *ports, TEBO_FW_SERVICE *services);
int convertServStrToServList(const char *ports, PTLIBSZLIST *names);
int removeServInRule(char *ports, const char *name);
int IsValidDstPortsSys(const char *names, unsigned *protocol); /* 1 when all of them are services, 0, -1 */

TEBO_API_END
#endif
