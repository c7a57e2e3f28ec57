/* Steps of the functions of tebosdk/net.h, for whoever must take one alone: those of a DHCPv6 client. */
#ifndef TEBOSDK_STEPS_NET_H
#define TEBOSDK_STEPS_NET_H

#include <tebosdk/net.h>

TEBO_API_BEGIN

void Restore(const char *interface, int mode); /* after a failure */
int Wait(const char *interface, int running);  /* up to five seconds: running, or 0 when it isn't so */
int WaitStarted(const char *interface);
int WaitStopped(const char *interface);

TEBO_API_END
#endif
