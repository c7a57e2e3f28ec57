/* Kernel modules of the packet filter. A module stays loaded while any service needs it. */
#ifndef TEBOSDK_IPTABLES_H
#define TEBOSDK_IPTABLES_H

#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Load modules ("xt_geoip.ko") for a service, or let go of them. Their number, or -1; 0 when nobody has loaded any. */
int TLIBIptablesModInsert(const char *service, PTLIBSZLIST modules);
int TLIBIptablesModRemove(const char *service, PTLIBSZLIST modules);

/* Whether a service uses one of the modules in a hash of modules and their services: 1, 0 or -1. */
int TLIBIptablesServCheck(const char *service, PTLIBSZHASH modules);

/* The services for which packets may take no short cut around the filter, ended by NULL; 1 when one is among them, 0, -1. */
extern const char *const gIptablesShortCutList[7];
const char *const *TLIBGetShortCutList(void);
int TLIBIptablesShortCutServCheck(const char *service);

int TLIBIptablesAPModeCheck(void); /* 1 when this machine connects networks, 0 when not, -1 */

TEBO_API_END
#endif
