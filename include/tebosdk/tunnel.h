/* IPv6 for a network that has none: a tunnel to a broker. */
#ifndef TEBOSDK_TUNNEL_H
#define TEBOSDK_TUNNEL_H

#include <stdint.h>
#include <tebosdk/api.h>

typedef struct TEBO_TUNNEL_CONF {
  uint8_t anonymous; /* 1: without the account below */
  char server[256];
  char userId[256];
  char password[32];
} TEBO_TUNNEL_CONF;

enum { TUNNEL_START = 0, TUNNEL_STOP = 1, TUNNEL_RESTART = 2 };

TEBO_API_BEGIN

int TEBOTunnelConfigGet(TEBO_TUNNEL_CONF *conf);       /* 1 when the tunnel is to run, 0 when not, -1 */
int TEBOTunnelConfigSet(const TEBO_TUNNEL_CONF *conf); /* 0 or -1 */
int TEBOTunnelExecute(int action,
                      const TEBO_TUNNEL_CONF *conf); /* NULL: as it is stored. 0 or -1 after up to 45 seconds */

TEBO_API_END
#endif
