/* The push service, which brings notifications to the users' phones and mailboxes. */
#ifndef TEBOSDK_PUSHSERVICE_H
#define TEBOSDK_PUSHSERVICE_H

#include <stddef.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* The serial number that the service knows this appliance by: the custom one if it has one, else that of its flash. Cut
 * to the buffer. 0 or -1. */
int TEBOPushserviceGetSbSerial(char *serial, size_t size);

TEBO_API_END
#endif
