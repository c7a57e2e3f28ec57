/* Wireless networking: of models that have the wireless library, which is loaded when it is asked for. */
#ifndef TEBOSDK_WIRELESS_H
#define TEBOSDK_WIRELESS_H

#include <tebosdk/api.h>

TEBO_API_BEGIN

int TEBOWirelessIsSupported(void);          /* above 0 when it is; -1 without the library, also below */
int TEBOWirelessIsSingle(void);             /* 0 without the library */
const char *TEBOWirelessInterfaceGet(void); /* NULL without the library */
int TEBOWirelessNetworkDisconnect(void);
int TEBOWirelessDefaultGatewayConfGet(void *first, void *second); /* passed on as they are */

TEBO_API_END
#endif
