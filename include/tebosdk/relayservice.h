/* Who really stands behind a connection that the relay daemon brings: services see it come from this machine. */
#ifndef TEBOSDK_RELAYSERVICE_H
#define TEBOSDK_RELAYSERVICE_H

#include <stdint.h>
#include <tebosdk/api.h>

enum { RELAY_CONN_TYPE_DIRECT = 16, RELAY_CONN_TYPE_TUNNEL = 32, RELAY_CONN_TYPE_RELAY = 64 };

/* Addresses are IPv4, and numbers in the host's own order. */
typedef struct TLIB_RELAY_CONN_INFO {
  uint32_t peerAddress;
  uint16_t peerPort;
  uint32_t realAddress; /* 0 unless the connection was relayed */
  uint16_t realPort;
  uint32_t type;
} TLIB_RELAY_CONN_INFO;

TEBO_API_BEGIN

/* About an accepted socket. 0 or -1 */
int TLIBRelayServiceGetConnectionTypeByPeerFd(int socket, uint32_t *type);
int TLIBRelayServiceGetConnectionInfoByPeerFd(int socket, TLIB_RELAY_CONN_INFO *info);

/* The relay daemon's map: for each of its own ports the real peer. The local address is 127.0.0.1. 0 or -1 */
int TLIBRelayServiceTunnelMapAdd(uint32_t address, uint16_t port, uint32_t realAddress, uint16_t realPort);
int TLIBRelayServiceTunnelMapGet(uint32_t address, uint16_t port, uint32_t *realAddress, uint16_t *realPort);
int TLIBRelayServiceTunnelMapClean(void);

TEBO_API_END
#endif
