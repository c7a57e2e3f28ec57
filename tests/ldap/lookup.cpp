#include <tebosdk/ldap.h>

#include "tests/test.h"

TEST("a domain's directory server is found by its service records, else by its name") {
  Shell(
      "mkdir -p /usr/tebo/named/bin /usr/tebo/etc/private; ln -s /usr/bin/dig /usr/tebo/named/bin/dig; "
      "ip link set lo up; umount /etc/resolv.conf 2> /dev/null; rm -f /etc/resolv.conf; "
      "echo nameserver 127.0.0.1 > /etc/resolv.conf");
  // The last number is the priority, and the lowest is tried first. That is gone.corp.test, which
  // has no address, so the search must go on to dc.corp.test, an alias whose address is 10.1.2.3.
  Shell(
      "dnsmasq --no-resolv --no-hosts --pid-file=/run/dnsmasq.pid --local=/test/ --user=root "
      "--srv-host=_ldap._tcp.corp.test,gone.corp.test,389,1 --srv-host=_ldap._tcp.corp.test,dc.corp.test,389,2 "
      "--host-record=real.corp.test,10.1.2.3 --cname=dc.corp.test,real.corp.test --host-record=plain.test,10.4.5.6");
  char address[64] = "";
  EQUAL(TEBOLDAPServerIPLookup(address, sizeof address, "corp.test"), 0);
  EQUAL(address, "10.1.2.3");
  // plain.test has no service record, so the lookup that follows can only succeed by the host's
  // address.
  EQUAL(TEBOLDAPSRVRecordLookup(address, sizeof address, "plain.test"), -1);
  EQUAL(TEBOLDAPServerIPLookup(address, sizeof address, "plain.test"), 0);
  EQUAL(address, "10.4.5.6");
  CHECK(Text("/usr/tebo/etc/private/ldap_server_host_lookup").find("plain.test") != std::string::npos);
  EQUAL(TEBOLDAPServerIPLookup(address, sizeof address, "nowhere.test"), -1);
  // dig would take a name with a leading dash for an option.
  EQUAL(TEBOLDAPHostRecordLookup(address, sizeof address, "-version"), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  Shell("kill $(cat /run/dnsmasq.pid)");
}
