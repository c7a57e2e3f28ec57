/*
 * Checks that a server can learn from an accepted socket whether its peer came directly or through
 * a relay, and from where. The peer's port ties the parts together: Connect hands it out, the test
 * enters it in the map and then asks again by the socket. The map file is also read raw, since its
 * layout counts, and its owner is changed to see the entry passed over.
 */
#include <arpa/inet.h>
#include <sys/socket.h>
#include <tebosdk/relayservice.h>

#include "tests/test.h"

namespace {

// A connection from this machine to itself, over a socket for both families; the caller's port.
Fd Connect(uint16_t *port, Fd *client) {
  // The client below speaks IPv4, so the accepted socket shows its peer as an IPv4-mapped IPv6
  // address, which the lookup has to understand.
  const Fd server(socket(AF_INET6, SOCK_STREAM, 0));
  sockaddr_in6 any = {};
  any.sin6_family = AF_INET6;
  any.sin6_port = htons(7000);
  CHECK(bind(server.Get(), reinterpret_cast<sockaddr *>(&any), sizeof any) == 0 && listen(server.Get(), 1) == 0);
  *client = Fd(socket(AF_INET, SOCK_STREAM, 0));
  sockaddr_in address = {};
  address.sin_family = AF_INET;
  address.sin_port = htons(7000);
  address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
  CHECK(connect(client->Get(), reinterpret_cast<sockaddr *>(&address), sizeof address) == 0);
  socklen_t length = sizeof address;
  // Overwrites the target in address with the client's own end, whose port the kernel chose at
  // connect.
  getsockname(client->Get(), reinterpret_cast<sockaddr *>(&address), &length);
  *port = ntohs(address.sin_port);
  // The backlog has already completed the connect, so one thread can serve both ends without
  // blocking.
  return Fd(accept(server.Get(), nullptr, nullptr));
}

}  // namespace

TEST("a service learns who stands behind a relayed connection") {
  uint16_t port;
  Fd client;
  const Fd accepted = Connect(&port, &client);
  TLIB_RELAY_CONN_INFO info;
  EQUAL(TLIBRelayServiceGetConnectionInfoByPeerFd(accepted.Get(), &info), 0);
  EQUAL(info.type, RELAY_CONN_TYPE_DIRECT);
  EQUAL(TLIBRelayServiceTunnelMapAdd(INADDR_LOOPBACK, port, 0x01020304, 4711), 0);
  EQUAL(TLIBRelayServiceGetConnectionInfoByPeerFd(accepted.Get(), &info), 0);
  EQUAL(Format("%u %x %u", info.type, info.realAddress, info.realPort), "64 1020304 4711");
  // A port's entry has eight bytes, at port * 8. 4711 is 0x1267 and comes first, low byte first,
  // as 67 12; the address 0x01020304 follows as 04 03 02 01, then two zero bytes.
  EQUAL(Shell(Format("od -An -tx1 -j%d -N8 /tmp/.teborelayd_relay_tcp_map", port * 8)), " 67 12 04 03 02 01 00 00\n");
  // The place in the file depends on the port alone, so an entry for an address other than
  // loopback must not take it.
  EQUAL(TLIBRelayServiceTunnelMapAdd(0x0A000001, port, 1, 1), -1);
  Shell("chown nobody /tmp/.teborelayd_relay_tcp_map");  // anybody may write such a file
  uint32_t type;
  EQUAL(TLIBRelayServiceGetConnectionTypeByPeerFd(accepted.Get(), &type), 0);
  EQUAL(type, RELAY_CONN_TYPE_DIRECT);
  Shell("chown root /tmp/.teborelayd_relay_tcp_map");
  EQUAL(TLIBRelayServiceTunnelMapClean(), 0);
  EQUAL(TLIBRelayServiceTunnelMapGet(INADDR_LOOPBACK, port, nullptr, nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrKeyAbsent);
}
