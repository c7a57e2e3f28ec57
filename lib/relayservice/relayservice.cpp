/*
 * Keeps a map from ports on the loopback address to the real peers behind a relay, and uses it to
 * tell relayed, tunnelled and direct connections apart. The map is one file with an entry for each
 * port, shared between processes under file locks: adding and cleaning lock for writing, looking
 * up for reading. For a socket the map is asked first, and without an entry there the own address
 * is compared with that of the tunnel interface. Callers pass and get addresses and ports in the
 * host's order.
 */
#include "common/common.h"

#include <arpa/inet.h>
#include <endian.h>
#include <tebosdk/net.h>
#include <tebosdk/relayservice.h>

#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"
#include "common/tmp_files.h"

namespace {

constexpr char kMap[] = "/tmp/.teborelayd_relay_tcp_map";
constexpr size_t kPorts = 65536;

// Packed, because the compiler would otherwise align the address and make 12 bytes of the 8,
// moving the entries in a file that others share.
struct [[gnu::packed]] Peer {  // numbers have their lowest byte first
  uint16_t port;
  uint32_t address;
  uint16_t unused;
};
static_assert(sizeof(Peer) == 8);

// Opens the map and locks a part of it, waiting some seconds for others: who may read it can lock it, too. The lock ends
// with the file. Anybody may have put a file there: only root's counts.
Fd OpenMap(short lock, off_t start, off_t length, Place caller = Here()) {
  const bool writes = lock == F_WRLCK;
  // A writer makes the file if need be; for a reader a missing one is an error.
  if (!(writes ? MakeOwnFile(kMap) : IsOwnFile(kMap))) return TLIBCErrSetEx(kErrOpen, caller.file, caller.line), Fd();
  Fd map = KeptFromForks::Opened([=] { return Open(kMap, (writes ? O_RDWR : O_RDONLY) | O_NOFOLLOW); });
  if (!map) TLIBCErrSetEx(kErrOpen, caller.file, caller.line);
  // When the time is up, the empty Fd is returned and the map is closed.
  for (Deadline end(5); map && !SetLock(map, lock, start, length);)
    if (!end.Sleep()) return TLIBCErrSetEx(kErrLock, caller.file, caller.line), Fd();
  return map;
}

// The port is the index: port 1000 has its entry at byte 8000.
off_t PlaceOf(uint16_t port) { return static_cast<off_t>(port * sizeof(Peer)); }

// The IPv4 address and port of one end, in the host's order; also one that a socket for both families gives as IPv6.
bool ReadEnd(int socket, int (*ask)(int, sockaddr *, socklen_t *), uint32_t *address, uint16_t *port) {
  sockaddr_storage end{};
  socklen_t length = sizeof end;
  if (ask(socket, reinterpret_cast<sockaddr *>(&end), &length) != 0) return false;
  *address = 0;
  if (end.ss_family == AF_INET6) {
    sockaddr_in6 v6;
    memcpy(&v6, &end, sizeof v6);
    *port = ntohs(v6.sin6_port);
    // A mapped address carries the IPv4 one in its last 4 of 16 bytes. For any other IPv6 address
    // the result stays 0, but the port is still given.
    if (IN6_IS_ADDR_V4MAPPED(&v6.sin6_addr)) memcpy(address, v6.sin6_addr.s6_addr + 12, 4);
  } else {
    sockaddr_in v4;
    memcpy(&v4, &end, sizeof v4);
    *port = ntohs(v4.sin_port);
    *address = v4.sin_addr.s_addr;
  }
  *address = ntohl(*address);
  return true;
}

}  // namespace

int TLIBRelayServiceTunnelMapAdd(uint32_t address, uint16_t port, uint32_t realAddress, uint16_t realPort) {
  const AsRoot root;
  if (INVALID(address != INADDR_LOOPBACK)) return -1;
  // Just this port's entry is locked, so entries of other ports can be changed meanwhile.
  const Fd map = OpenMap(F_WRLCK, PlaceOf(port), sizeof(Peer));
  if (!map) return -1;
  const Peer peer = {htole16(realPort), htole32(realAddress), 0};
  return pwrite(map.Get(), &peer, sizeof peer, PlaceOf(port)) == sizeof peer ? 0 : RECORD(kErrWrite);
}

int TLIBRelayServiceTunnelMapGet(uint32_t address, uint16_t port, uint32_t *realAddress, uint16_t *realPort) {
  const AsRoot root;
  // Both results are cleared before the first check, so a failure leaves zeros and no old values.
  // Either pointer may be null.
  if (realAddress) *realAddress = 0;
  if (realPort) *realPort = 0;
  if (INVALID(address != INADDR_LOOPBACK)) return -1;
  const Fd map = OpenMap(F_RDLCK, PlaceOf(port), sizeof(Peer));
  if (!map) return -1;
  // Must start as zeros: a port beyond the end of the file reads no bytes, and its entry then
  // counts as absent.
  Peer peer{};
  if (pread(map.Get(), &peer, sizeof peer, PlaceOf(port)) < 0) return RECORD(kErrRead);
  if (!peer.port && !peer.address) return RECORD(kErrKeyAbsent);
  if (realAddress) *realAddress = le32toh(peer.address);
  if (realPort) *realPort = le16toh(peer.port);
  return 0;
}

int TLIBRelayServiceTunnelMapClean() {
  const AsRoot root;
  // A length of 0 locks up to the end of the file however long it grows, so cleaning waits for
  // whoever holds a single entry.
  const Fd map = OpenMap(F_WRLCK, 0, 0);
  if (!map) return -1;
  // Writes 65536 * 8 = 524288 zero bytes, and an entry of zeros means that the port has no peer.
  return WriteAll(map.Get(), std::string(kPorts * sizeof(Peer), '\0')) ? 0 : RECORD(kErrWrite);
}

int TLIBRelayServiceGetConnectionInfoByPeerFd(int socket, TLIB_RELAY_CONN_INFO *info) {
  if (INVALID(!info || socket < 0)) return -1;
  *info = {};
  uint32_t own, tunnel = 0, netmask;
  uint16_t ownPort;
  if (!ReadEnd(socket, getpeername, &info->peerAddress, &info->peerPort) ||
      !ReadEnd(socket, getsockname, &own, &ownPort))
    return RECORD(kErrBadParameter);
  const KeepRecord keep;  // most connections are direct
  uint32_t real;
  uint16_t realPort;
  // A peer that isn't on the loopback address fails here as well and goes on to the test for a
  // tunnel. The real address and port then stay 0.
  if (TLIBRelayServiceTunnelMapGet(info->peerAddress, info->peerPort, &real, &realPort) == 0) {
    info->realAddress = real;
    info->realPort = realPort;
    info->type = RELAY_CONN_TYPE_RELAY;
    return 0;
  }
  // The interface's address comes in network order and is turned round to match the one from
  // ReadEnd().
  const bool isTunnel = TLIBNetGetIfCfg("tun1000", &tunnel, &netmask) && own == ntohl(tunnel);
  info->type = isTunnel ? RELAY_CONN_TYPE_TUNNEL : RELAY_CONN_TYPE_DIRECT;
  return 0;
}

int TLIBRelayServiceGetConnectionTypeByPeerFd(int socket, uint32_t *type) {
  TLIB_RELAY_CONN_INFO info;
  if (INVALID(!type)) return -1;
  *type = 0;
  // On failure *type is 0, as set before the query.
  if (TLIBRelayServiceGetConnectionInfoByPeerFd(socket, &info) < 0) return -1;
  *type = info.type;
  return 0;
}
