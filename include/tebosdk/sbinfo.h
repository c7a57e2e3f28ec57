/* Who this appliance is, for the web services that it speaks to. */
#ifndef TEBOSDK_SBINFO_H
#define TEBOSDK_SBINFO_H

#include <stddef.h>
#include <tebosdk/api.h>

TEBO_API_BEGIN

/* The device token of a serial number, 32 hexadecimal digits: whoever knows the number can tell whether the token is its
 * own. Texts are cut to their buffers. 0 or -1. */
int TEBOSbtokenGenerateToken(const char *serial, char *token, size_t size);
int TEBOSbtokenGetToken(char *serial, size_t serialSize, char *token, size_t tokenSize); /* the appliance's own */
int TEBOSbtokenVerifyToken(const char *serial, const char *token);                       /* 1 when it fits, else 0 */

/* "RB16 PXM6.0-7321 Update 2 (client)"; 0, or -1 when it doesn't fit, too. */
int TLIBSbinfoUserAgentGet(const char *client, char *text, size_t size);

int TLIBCloudServiceGetMac(char *mac, size_t size); /* "02:1a:0b:c3:00:4d", of the first port. 0 or -1 */

TEBO_API_END
#endif
