/* Events of the init daemon, and the FTP server's default ports. */
#ifndef TEBOSDK_SYSEVENT_H
#define TEBOSDK_SYSEVENT_H

#include <tebocore.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* Tells the init daemon of an event, with the pairs (or NULL) as its KEY=VALUE arguments; wait for the jobs it starts, or
 * not. 0 once the daemon was told, whatever came of it; -1 when it could not be. */
int TLIBSyseventEmit(const char *event, PTLIBSZHASH pairs, int wait);

/* The first and the last port of the FTP server's passive mode, by the model's number of connections. 0 or -1. */
int TEBOFTPDefaultPassivePortGet(int range[2]);

TEBO_API_END
#endif
