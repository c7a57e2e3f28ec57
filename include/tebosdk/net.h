/* Network interfaces. */
#ifndef TEBOSDK_NET_H
#define TEBOSDK_NET_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

int TEBONetInternalLanNumGet(void); /* the number of the machine's own Ethernet ports: eth0, eth1, ... */

/* 1 when a packet may wake the machine through this interface, else 0. */
int TEBONetWOLIsEnabled(const char *interface);

/* 1 for the IPv4 address of a host, dotted, but for 127.x.x.x; else 0. */
int BlTLIBIsIpAddr(const char *text);

TEBO_API_END
#endif
