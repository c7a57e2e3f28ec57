// Addresses as texts: pure functions.
#include "common/common.h"

#include <arpa/inet.h>

#include "net/net_internal.h"

namespace {

std::string Dotted(const int parts[4]) { return Format("%d.%d.%d.%d", parts[0], parts[1], parts[2], parts[3]); }
std::string Dotted(uint32_t ip) { return Format("%u.%u.%u.%u", ip >> 24, ip >> 16 & 255, ip >> 8 & 255, ip & 255); }

bool AreBytes(const int *parts, int count) {
  return std::all_of(parts, parts + count, [](int part) { return part >= 0 && part <= 255; });
}
uint32_t Value(const int parts[4]) {
  uint32_t value = 0;
  for (int i = 0; i < 4; i++) value = value << 8 | static_cast<uint32_t>(parts[i]);
  return value;
}

// "a/b": the address before the slash, and what follows that.
bool SplitNetwork(const char *text, int parts[4], std::string *rest, Place caller = Here()) {
  const char *slash = text ? strchr(text, '/') : nullptr;
  if (!slash) return TLIBCErrSetEx(kErrBadParameter, caller.file, caller.line), false;
  *rest = slash + 1;
  if (cTLIBISepIP(std::string(text, slash).c_str(), parts) == 4 && AreBytes(parts, 4)) return true;
  return TLIBCErrSetEx(kErrBadAddress, caller.file, caller.line), false;
}

int Give(const std::string &text, char *in, char *out) {
  memcpy(out ? out : in, text.c_str(), text.size() + 1);
  return 0;
}

int Length(const char *text) { return static_cast<int>(strlen(text)); }

}  // namespace

int cTLIBISepIP(const char *ip, int parts[4]) {
  if (INVALID(!ip || !parts)) return 0;
  // What passes here is written into configurations as it stands.
  constexpr size_t kLongest = 31;
  if (strlen(ip) > kLongest || strpbrk(ip, "\r\n")) return RECORD(kErrBadAddress), 0;
  const char *at = ip;
  for (int i = 0;; i++) {
    if (i == 3 && !*at) return 3;
    char *end;
    parts[i] = static_cast<int>(std::clamp<long long>(strtoll(at, &end, 0), INT_MIN, INT_MAX));
    if (i == 3) return *end ? (RECORD(kErrBadAddress), 3) : 4;
    if (*end != '.' || end[1] == '.') return RECORD(kErrBadAddress), i;
    at = end + 1;
  }
}

int cTLIBICalMask(const int parts[4]) {
  if (INVALID(!parts)) return 0;
  if (!AreBytes(parts, 4)) return RECORD(kErrBadAddress), 0;
  const uint32_t mask = Value(parts);
  const int length = std::countl_one(mask);
  return length < 32 && mask << length ? (RECORD(kErrBadAddress), 0) : length;
}

int BlTLIBIsIpAddr(const char *ip) {
  int parts[4];
  if (!ip || cTLIBISepIP(ip, parts) != 4) return 0;
  if (parts[0] >= 1 && parts[0] <= 223 && parts[0] != 127 && AreBytes(parts + 1, 3)) return 1;
  return RECORD(kErrBadAddress), 0;
}

int BlTLIBIsIpMask(char *netmask) {
  int parts[4];
  if (!netmask || cTLIBISepIP(netmask, parts) != 4 || cTLIBICalMask(parts) == 0) return RECORD(kErrBadAddress), 0;
  const std::string text = Dotted(parts);
  // The first part may be missing: written out as 0 it would need more room than there is.
  if (Length(netmask) >= static_cast<int>(text.size())) memcpy(netmask, text.c_str(), text.size() + 1);
  return 1;
}

int BlTLIBIsValidIpMask(const char *ip, const char *netmask) {
  if (INVALID(!ip) || INVALID(!netmask)) return 0;
  char mask[20];
  if (!CopyText(mask, sizeof mask, netmask) || !BlTLIBIsIpAddr(ip) || !BlTLIBIsIpMask(mask)) return 0;
  in_addr address;  // no tool takes a blank or a sign before a part
  if (!inet_aton(ip, &address) || !inet_aton(netmask, &address)) return RECORD(kErrBadAddress), 0;
  int parts[4], maskParts[4];
  cTLIBISepIP(ip, parts);
  cTLIBISepIP(mask, maskParts);
  const uint32_t hosts = ~Value(maskParts);
  return hosts == 0 || (Value(parts) & hosts) != hosts ? 1 : (RECORD(kErrBadAddress), 0);
}

int BlTLIBIsSubNet(char *network, const char *netmask) {
  int parts[4], mask[4];
  if (!network || !netmask || cTLIBISepIP(network, parts) != 4 || cTLIBISepIP(netmask, mask) != 4) return 0;
  if (std::all_of(parts, parts + 3, [](int part) { return part == 0; }) &&
      std::all_of(mask, mask + 3, [](int part) { return part == 0; }))
    return 1;
  if (cTLIBICalMask(mask) == 0 || !AreBytes(parts, 4) || parts[0] == 0 || Value(parts) & ~Value(mask)) return 0;
  const std::string text = Dotted(parts);
  if (Length(network) >= static_cast<int>(text.size())) memcpy(network, text.c_str(), text.size() + 1);
  return 1;
}

int ErrTLIBIpMaskToSubnet(char *in, char *out) {
  int parts[4], mask[4];
  std::string rest;
  if (!SplitNetwork(in, parts, &rest)) return -1;
  const int length = cTLIBISepIP(rest.c_str(), mask) == 4 ? cTLIBICalMask(mask) : 0;
  if (length == 0) return RECORD(kErrBadAddress);
  return Give(Dotted(Value(parts) & Value(mask)) + '/' + std::to_string(length), in, out);
}

int ErrTLIBSubnetToIpMask(char *in, char *out) {
  int parts[4];
  std::string rest;
  if (!SplitNetwork(in, parts, &rest)) return -1;
  char *end;
  const long length = strtol(rest.c_str(), &end, 0);
  if (rest.empty() || *end || length < 1 || length > 32) return RECORD(kErrBadAddress);
  const uint32_t mask = UINT32_MAX << (32 - length);
  return Give(Dotted(Value(parts) & mask) + '/' + Dotted(mask), in, out);
}

int TEBONetIsPrivateIP(const char *ip) {
  int parts[4];
  if (!ip || cTLIBISepIP(ip, parts) != 4) return 0;
  switch (parts[0]) {
    case 10:
    case 127:
      return 1;
    case 169:
      return parts[1] == 254;
    case 172:
      return parts[1] >= 16 && parts[1] <= 31;
    case 192:
      return parts[1] == 168;
    default:
      return 0;
  }
}

int TEBONetGetAddrType(const char *ip) {
  in6_addr address;
  for (const int family : {AF_INET, AF_INET6})
    if (ip && inet_pton(family, ip, &address) == 1) return family;
  return 0;
}

int TEBONetIsSameSubnet(const char *a, const char *b, const char *netmask) {
  if (INVALID(!a || !b || !netmask)) return 0;
  const int family = TEBONetGetAddrType(a);
  if (family == 0 || family != TEBONetGetAddrType(b) || family != TEBONetGetAddrType(netmask)) return 0;
  in6_addr first = {}, second = {}, mask = {};  // an IPv4 address takes the first four bytes
  inet_pton(family, a, &first);
  inet_pton(family, b, &second);
  inet_pton(family, netmask, &mask);
  for (int i = 0; i < 16; i++)
    if ((first.s6_addr[i] ^ second.s6_addr[i]) & mask.s6_addr[i]) return 0;
  return 1;
}

int TEBONetIPv6IsSameSubnet(const char *a, const char *b, int prefixLength) {
  if (!a || !b || prefixLength < 0 || prefixLength > 128) return FAIL(kErrBadParameter, "Bad parameter."), 0;
  in6_addr first = {}, second = {};
  for (const auto &[text, address] : {std::pair(a, &first), std::pair(b, &second)})
    if (inet_pton(AF_INET6, text, address) != 1) return FAIL(kErrBadAddress, "Invalid network address: %s", text);
  for (int i = 0; i < prefixLength; i++)
    if ((first.s6_addr[i / 8] ^ second.s6_addr[i / 8]) & (0x80 >> i % 8)) return 0;
  return 1;
}

int BlTLIBIsv6IpAddrValid(const char *ip) {
  if (!ip) return 0;
  const std::string_view text = ip;
  const size_t slash = text.find('/');
  if (TEBONetGetAddrType(std::string(text.substr(0, slash)).c_str()) != AF_INET6) return 0;
  if (slash == std::string_view::npos) return 1;
  const std::string_view length = text.substr(slash + 1);
  return !length.empty() && length.size() <= 3 && length.find_first_not_of("0123456789") == std::string_view::npos &&
         *ParseNumber(length) <= 128;
}

char *TEBONetNtoa(uint32_t ip) {
  static char text[18];
  CopyText(text, sizeof text, Dotted(ntohl(ip)));
  return text;
}
