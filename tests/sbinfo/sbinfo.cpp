/*
 * Checks the texts by which a device presents itself to web services: a token bound to its serial
 * number, a user agent and a MAC address. Each test first calls while the source is absent and
 * expects -1, then puts the source there and compares the result exactly. A tmpfs mounted over
 * /proc/sys/kernel lets the tests create the kernel's entries as plain files.
 */
#include <tebosdk/sbinfo.h>

#include "tests/test.h"

TEST("a device token belongs to one serial number") {
  // A token is 32 hexadecimal digits, so 33 bytes hold it with its end.
  char serial[36], token[33], other[33];
  EQUAL(TEBOSbtokenGetToken(serial, sizeof serial, token, sizeof token), -1);
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_serial", "1230ABC000001\n");
  EQUAL(TEBOSbtokenGetToken(serial, sizeof serial, token, sizeof token), 0);
  EQUAL(serial, "1230ABC000001");
  EQUAL(strspn(token, "0123456789abcdef"), 32);
  EQUAL(TEBOSbtokenVerifyToken(serial, token), 1);
  EQUAL(TEBOSbtokenVerifyToken("1230ABC000002", token), 0);
  EQUAL(TEBOSbtokenVerifyToken(serial, nullptr), 0);
  EQUAL(TEBOSbtokenGenerateToken("1230ABC000002", other, sizeof other), 0);
  CHECK(std::string(token) != other);
  // Where both entries exist, the custom serial number wins over the kernel's first one.
  Put("/proc/sys/kernel/tebo_custom_serial", "MINE\n");
  EQUAL(TEBOSbtokenGetToken(serial, sizeof serial, other, sizeof other), 0);
  EQUAL(serial, "MINE");
}

TEST("web services are told the model, the system's version and the client") {
  char text[64];
  EQUAL(TLIBSbinfoUserAgentGet("client", text, sizeof text), -1);
  Put("/etc.defaults/teboinfo.conf", "unique=\"box\"\n");
  const std::string version = "majorversion=\"6\"\nminorversion=\"2\"\nbuildnumber=\"23739\"\n";
  Put("/etc.defaults/VERSION", version + "smallfixnumber=\"0\"\n");
  EQUAL(TLIBSbinfoUserAgentGet("client", text, sizeof text), 0);
  // A smallfixnumber of 0 adds no "Update" part.
  EQUAL(text, "box PXM6.2-23739 (client)");
  Put("/etc.defaults/VERSION", version + "smallfixnumber=\"2\"\n");
  constexpr char kWhole[] = "box PXM6.2-23739 Update 2 (client)";
  // sizeof kWhole counts the terminating zero, so one byte less has to fail instead of cutting the
  // text.
  EQUAL(TLIBSbinfoUserAgentGet("client", text, sizeof kWhole - 1), -1);
  EQUAL(TLIBSbinfoUserAgentGet("client", text, sizeof kWhole), 0);
  EQUAL(text, kWhole);
  EQUAL(TLIBSbinfoUserAgentGet("", text, sizeof text), -1);
}

TEST("the address of the first port is a text for web services") {
  char mac[18];
  EQUAL(TLIBCloudServiceGetMac(mac, sizeof mac), -1);
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_mac_address1", "021A0BC3004D\n");
  EQUAL(TLIBCloudServiceGetMac(mac, sizeof mac), 0);
  EQUAL(mac, "02:1a:0b:c3:00:4d");
}
