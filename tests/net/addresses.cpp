/*
 * Calls the library's checks for addresses, netmasks, names and networks with chosen texts and
 * compares the answers with fixed numbers. The first test walks one table of check, text and
 * answer; the second calls what takes several arguments or rewrites its text in place. Some
 * functions want writable memory, so literals are copied into a string or an array before they are
 * handed over. Nothing is set up beforehand.
 */
#include <tebosdk/net.h>

#include "tests/test.h"

namespace {

struct Case {
  // One signature for the whole table: a check that wants a writable text needs a wrapper such as
  // MaskCheck to fit in.
  int (*check)(const char *text);
  const char *text;
  int expected;
};

// The check may rewrite its text, as "0xff.255.0.0" shows in the second test, so it gets a copy
// that is thrown away.
int MaskCheck(const char *text) {
  std::string copy = text;
  return BlTLIBIsIpMask(copy.data());
}

}  // namespace

TEST("addresses, netmasks and names are told from what only looks like them") {
  const Case cases[] = {{BlTLIBIsIpAddr, "223.255.255.255", 1},
                        {BlTLIBIsIpAddr, "010.1.1.1", 1},
                        {BlTLIBIsIpAddr, "127.0.0.1", 0},
                        {BlTLIBIsIpAddr, "0.1.2.3", 0},
                        {BlTLIBIsIpAddr, "224.0.0.1", 0},
                        {BlTLIBIsIpAddr, "1.2.3.256", 0},
                        {BlTLIBIsIpAddr, "1.2.3.-1", 0},
                        {BlTLIBIsIpAddr, "1.2.3.", 0},
                        {BlTLIBIsIpAddr, "1..2.3", 0},
                        {BlTLIBIsIpAddr, "1.2.3.4x", 0},
                        {BlTLIBIsIpAddr, "4294967297.2.3.4", 0},
                        {BlTLIBIsIpAddr, "1.2.3.0000000000000000000000004\"; reboot", 0},
                        {BlTLIBIsIpAddr, "1.2.3.\n4", 0},
                        {MaskCheck, "255.255.254.0", 1},
                        {MaskCheck, "255.255.255.255", 1},
                        {MaskCheck, "255.0.255.0", 0},
                        {MaskCheck, "0.0.0.0", 0},
                        {BlTLIBIsv6IpAddrValid, "fe80::1/64", 1},
                        {BlTLIBIsv6IpAddrValid, "fe80::1/129", 0},
                        {BlTLIBIsv6IpAddrValid, "fe80::1/", 0},
                        {BlTLIBIsv6IpAddrValid, "fe80::1/0064", 0},
                        {BlTLIBIsv6IpAddrValid, "10.0.0.1", 0},
                        {BlTLIBIsHostname, "fifteen-letters", 1},
                        {BlTLIBIsHostname, "sixteen--letters", 0},
                        {BlTLIBIsHostname, "9host", 0},
                        {BlTLIBIsHostname, "host.lan", 0},
                        {BlTLIBIsMailbox, "a.b@c.d", 1},
                        {BlTLIBIsMailbox, "a@b@c", 0},
                        {BlTLIBIsMailbox, "a..b@c", 0},
                        {BlTLIBIsMailbox, "@c", 0},
                        {BlTLIBIsDomain, "a.b.", 0},
                        {TEBONetIsPrivateIP, "172.31.0.1", 1},
                        {TEBONetIsPrivateIP, "172.32.0.1", 0},
                        {TEBONetIsPrivateIP, "169.253.0.1", 0},
                        {TEBONetGetAddrType, "::1", 10},
                        {TEBONetGetAddrType, "1.2.3.4", 2},
                        {TEBONetGetAddrType, "1.2.3", 0}};
  // The rows share one source line, so the text itself has to tell which of them failed.
  for (const Case &each : cases)
    if (each.check(each.text) != each.expected) TestFailed(__FILE__, __LINE__, each.text);
}

TEST("networks are told by address, netmask and prefix length") {
  EQUAL(BlTLIBIsValidIpMask("192.168.1.255", "255.255.255.0"), 0);
  EQUAL(BlTLIBIsValidIpMask("192.168.1.0", "255.255.255.0"), 1);
  EQUAL(BlTLIBIsValidIpMask("192.168.1.255", "255.255.255.255"), 1);
  for (const char *odd : {"+10.1.0.2", " 10.1.0.2", "10.1.-0.2"})  // as no tool takes them
    EQUAL(BlTLIBIsValidIpMask(odd, "255.255.0.0"), 0);
  EQUAL(BlTLIBIsValidIpMask("10.1.0.2", "255.255.+0.0"), 0);
  const struct {
    const char *network, *netmask;
    int expected;
  } networks[] = {
      {"10.1.0.0", "255.255.0.0", 1},      {"10.1.0.1", "255.255.0.0", 0}, {"10.0.0.128", "255.255.255.128", 1},
      {"10.0.0.64", "255.255.255.128", 0}, {"0.0.0.0", "0.0.0.0", 1},      {"10.1.2.3", "255.255.255.255", 1}};
  for (const auto &each : networks) {
    std::string network = each.network;
    if (BlTLIBIsSubNet(network.data(), each.netmask) != each.expected) TestFailed(__FILE__, __LINE__, network);
  }
  char text[64] = "192.168.1.77/255.255.255.0", mask[64] = "0xff.255.0.0";
  EQUAL(ErrTLIBIpMaskToSubnet(text, nullptr), 0);
  EQUAL(text, "192.168.1.0/24");
  EQUAL(ErrTLIBSubnetToIpMask(text, nullptr), 0);
  EQUAL(text, "192.168.1.0/255.255.255.0");
  for (const char *wrong : {"10.1.2.3/0", "10.1.2.3/33", "10.1.2.3/", "10.1.2.3"}) {
    std::string copy = wrong;
    EQUAL(ErrTLIBSubnetToIpMask(copy.data(), text), -1);
  }
  EQUAL(BlTLIBIsIpMask(mask), 1);
  EQUAL(mask, "255.255.0.0");
  EQUAL(TEBONetIsSameSubnet("10.0.0.1", "10.0.0.200", "255.255.255.0"), 1);
  EQUAL(TEBONetIsSameSubnet("10.0.0.1", "10.0.1.1", "255.255.255.0"), 0);
  EQUAL(TEBONetIsSameSubnet("10.0.0.1", "::1", "255.255.255.0"), 0);
  // 1 and 8001 (hexadecimal) first differ in the top bit of the last 16, which is bit 113 of the
  // address: equal for a prefix of 112, different for 113.
  EQUAL(TEBONetIPv6IsSameSubnet("fe80::1", "fe80::8001", 112), 1);
  EQUAL(TEBONetIPv6IsSameSubnet("fe80::1", "fe80::8001", 113), 0);
  EQUAL(TEBONetIPv6IsSameSubnet("fe80::1", "10.0.0.1", 0), -1);
}
