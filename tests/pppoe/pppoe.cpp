/*
 * Drives the PPPoE calls of the SDK and compares the files they leave in /etc/ppp, the processes
 * and the name servers. A connection has a number with its own pppoe_ and options_ files, while
 * the accounts in the two secrets files are shared by all connections with the same user. PutPppoe
 * has to come first in each test, because new connections are made from its templates. Some tests
 * put short scripts in place of pppd and the dialling scripts to hold a dial at a chosen point;
 * the last one dials a provider.
 */
#include <sys/wait.h>
#include <tebosdk/pppoe.h>

#include "base/deadline.h"
#include "tests/faults.h"
#include "tests/meanwhile.h"
#include "tests/test.h"

namespace {

// The templates of the system, and a tool that knows the ports.
void PutPppoe() {
  Shell("mkdir -p /etc/ppp /etc.defaults/ppp /usr/tebo/sbin; rm -f /etc/ppp/*secrets");
  // ETH=old must give way to the interface of the port, which the tool below names: for WAN1 it is
  // eth0.
  Put("/etc.defaults/ppp/pppoe.conf", "# template\nDEMAND=no\nETH=old\n");
  Put("/etc.defaults/ppp/options", "noipdefault\nlcp-echo-interval 2\n");
  Put("/usr/tebo/sbin/tebonettool", "#!/bin/sh\necho eth$3\n");
  Shell("chmod 755 /usr/tebo/sbin/tebonettool");
}

TEBO_PPPOE_CONF Conf(const char *user, const char *password) {
  // What isn't set below stays empty or 0, such as idle, dns, acName and isStatic; the tests fill
  // in what they need.
  TEBO_PPPOE_CONF conf = {};
  CopyText(conf.portId, sizeof conf.portId, "WAN1");
  CopyText(conf.user, sizeof conf.user, user);
  CopyText(conf.password, sizeof conf.password, password);
  CopyText(conf.mtu, sizeof conf.mtu, "1492");
  CopyText(conf.serviceName, sizeof conf.serviceName, "internet");
  conf.ipv4 = conf.ipv6 = conf.defaultRoute = 1;
  return conf;
}

}  // namespace

TEST("connections keep their settings, and accounts as long as one uses them") {
  PutPppoe();
  // The quote, the blank, the backslash and the hash each mean something in a shell or an options
  // file, and the name must still be read back unchanged.
  EQUAL(TEBOPPPoECreate(Conf("bob's \\ #1", "secret")), 1);
  const auto areShut = [] { return Shell("stat -c %a /etc/ppp/*secrets") == "600\n600\n"; };
  CHECK(areShut());
  Shell("chmod 644 /etc/ppp/*secrets");  // as an older system has left them
  TEBO_PPPOE_CONF conf = Conf("ann", "other");
  CopyText(conf.idle, sizeof conf.idle, "60");
  CopyText(conf.dns, sizeof conf.dns, "9.9.9.9");
  conf.isStatic = 1;
  CopyText(conf.localAddress, sizeof conf.localAddress, "10.0.0.2");
  CopyText(conf.gateway, sizeof conf.gateway, "10.0.0.1");
  CopyText(conf.netmask, sizeof conf.netmask, "255.0.0.0");
  EQUAL(TEBOPPPoECreate(conf), 2);
  CHECK(areShut());
  // The same account as connection 2, which the counts of "ann" below depend on.
  EQUAL(TEBOPPPoECreate(Conf("ann", "other")), 3);

  EQUAL(TEBOPPPoEConfigGet(&conf, 1), 0);
  EQUAL(conf.user, "bob's \\ #1");
  // The password isn't given out: "secret" has six letters, but seven stars come back.
  EQUAL(conf.password, "*******");
  EQUAL(Format("%s %s %s %d%d%d", conf.interface, conf.mtu, conf.serviceName, conf.ipv4, conf.ipv6, conf.isStatic),
        "eth0 1492 internet 110");
  EQUAL(TEBOPPPoEConfigGet(&conf, 2), 0);
  // The last 1 is manualDns. Nobody set it; it follows from the name server that was given.
  EQUAL(Format("%s %s %s %s %s %d", conf.localAddress, conf.gateway, conf.netmask, conf.idle, conf.dns, conf.manualDns),
        "10.0.0.2 10.0.0.1 255.0.0.0 60 9.9.9.9 1");
  // A shell reads the file, and takes a name for what it is.
  EQUAL(Shell(". /etc/ppp/pppoe_2.conf; echo \"$USER $PPPOE_TIMEOUT $DNSTYPE $PPPD_EXTRA\""),
        "ann 24 SPECIFY  file /etc/ppp/options_2\n");
  CHECK(Text("/etc/ppp/options_2").starts_with("noipdefault\nlcp-echo-interval 2\n"));

  // The settings just read are those of connection 2. An empty password keeps the stored one, so
  // 'other' is still found below.
  conf.password[0] = '\0';  // it stays
  CopyText(conf.acName, sizeof conf.acName, "AC1");
  EQUAL(TEBOPPPoEConfigSet(conf), 0);
  EQUAL(Shell("grep -c ann /etc/ppp/pap-secrets; grep -c \"'other'\" /etc/ppp/chap-secrets"), "1\n1\n");
  // Connection 3 still uses the account, so it stays; only the deletion of 3 takes it away.
  EQUAL(TEBOPPPoEDelete(2), 0);
  EQUAL(Shell("grep -c ann /etc/ppp/pap-secrets"), "1\n");
  EQUAL(TEBOPPPoEDelete(3), 0);
  // grep fails when it counts nothing, and "|| :" makes that a success.
  EQUAL(Shell("grep -c ann /etc/ppp/pap-secrets || :"), "0\n");
  EQUAL(Shell("stat -c %a /etc/ppp/pap-secrets"), "600\n");
  EQUAL(TEBOPPPoECreate(Conf("eve", "x")), 2);

  // Shells read both names, once more when pppd starts the dialler.
  for (const char *bad : {"$(touch /tmp/run)", "a\"b", "a\nDEMAND=yes", "internet&id>/tmp/run", "a -D /etc/passwd"})
    for (char(TEBO_PPPOE_CONF::*name)[256] : {&TEBO_PPPOE_CONF::serviceName, &TEBO_PPPOE_CONF::acName}) {
      // Each bad text is tried once as serviceName and once as acName, with fresh settings so that
      // nothing else can be the cause of the refusal.
      conf = Conf("eve", "x");
      CopyText(conf.*name, sizeof(conf.*name), bad);
      EQUAL(TEBOPPPoECreate(conf), -1);
    }
  // One of the two templates is missing now, so the creation has to fail; 1 and 2 are taken, so
  // leftovers would bear the number 3.
  Shell("rm /etc.defaults/ppp/options");
  EQUAL(TEBOPPPoECreate(Conf("eve", "x")), -1);
  EQUAL(Shell("ls /etc/ppp | grep -c 3 || :"), "0\n");  // nothing is left of it
  int *ids;
  EQUAL(TEBOPPPoEServIdsByPort(&ids, "WAN1"), 2);
  // The list of numbers belongs to the caller.
  free(ids);
  // No connection lies on eth1, so the first pass must change nothing, which the check at the
  // start of the second pass sees. That pass then moves both from eth0 to bond0.
  for (const char *old : {"eth1", "eth0"}) {  // they lie on the second one
    EQUAL(Shell("grep -h ETH= /etc/ppp/pppoe_*.conf"), "ETH=eth0\nETH=eth0\n");
    EQUAL(TEBOPPPoEChangeInterfaceRunningUpon(old, "bond0"), 0);
  }
  EQUAL(Shell("grep -h ETH= /etc/ppp/pppoe_*.conf"), "ETH=bond0\nETH=bond0\n");
}

TEST("a connection's settings stay while its port gets another interface") {
  PutPppoe();
  TEBO_PPPOE_CONF conf = Conf("bob", "secret");
  EQUAL(conf.id = TEBOPPPoECreate(conf), 1);
  // The event rewrites the file of the same connection. If it read the settings before a change
  // and wrote them after it, the older mtu would come back.
  const Meanwhile others([] { TEBOPPPoEOnIfaceChangeEvent("WAN1", nullptr, "eth0"); });
  for (int mtu = 1400; mtu < 1408; mtu++) {
    CopyText(conf.mtu, sizeof conf.mtu, std::to_string(mtu));
    EQUAL(TEBOPPPoEConfigSet(conf), 0);
    // Time for a late write of the other side to land before the settings are read.
    usleep(20000);
    TEBO_PPPOE_CONF found;
    EQUAL(TEBOPPPoEConfigGet(&found, 1), 0);
    EQUAL(found.mtu, conf.mtu);
  }
}

TEST("an account changes without those that others use, here or at another server") {
  PutPppoe();
  // This ann belongs to another server, pptpd. Her line and the comment must come through all
  // changes byte for byte, as the last check shows.
  const std::string guests = "# people who dial in\nann pptpd \"for the VPN\" *\n";
  Put("/etc/ppp/chap-secrets", guests);
  const auto accounts = [] { return Shell("cut -f1 /etc/ppp/pap-secrets | tr '\\n' ' '"); };
  for (int id = 1; id <= 3; id++) EQUAL(TEBOPPPoECreate(Conf("ann", "secret")), id);
  // All three start as ann. With 1 as bob, 2 and 3 still need ann; with 2 as eve, 3 still does;
  // when 3 becomes eve as well, ann goes and eve isn't added twice.
  for (const auto &[id, user, left] : {std::tuple(1, "bob", "'ann' 'bob' "), std::tuple(2, "eve", "'ann' 'bob' 'eve' "),
                                       std::tuple(3, "eve", "'bob' 'eve' ")}) {
    TEBO_PPPOE_CONF conf = Conf(user, "secret");
    conf.id = id;
    EQUAL(TEBOPPPoEConfigSet(conf), 0);
    EQUAL(accounts(), left);
  }
  for (int id = 1; id <= 3; id++) EQUAL(TEBOPPPoEDelete(id), 0);
  EQUAL(accounts(), "");
  EQUAL(Text("/etc/ppp/chap-secrets"), guests);
}

TEST("whatever interrupts a change of a connection, it is the old or the new one, with its account") {
  PutPppoe();
  // The two differ in account, mtu, idle and profile, so a mixture of old and new matches neither
  // of the recorded states.
  TEBO_PPPOE_CONF first = Conf("ann", "first"), second = Conf("bob", "second");
  CopyText(second.mtu, sizeof second.mtu, "1400");
  CopyText(second.idle, sizeof second.idle, "60");
  CopyText(second.profile, sizeof second.profile, "other");
  first.id = second.id = TEBOPPPoECreate(first);
  const auto state = [] {
    // No connection lies on "none", so this call alters no settings of its own.
    TEBOPPPoEChangeInterfaceRunningUpon("none", "eth9");  // any change completes what was begun
    return Shell("cd /etc/ppp; cat pppoe_1.conf options_1 *secrets tebo_pppoe.conf");
  };
  const std::string old = state();
  EQUAL(TEBOPPPoEConfigSet(second), 0);
  const std::string now = state();
  EQUAL(TEBOPPPoEConfigSet(first), 0);
  // Going back gives the same bytes, so the comparisons below can be exact and each round can
  // start from the same state.
  EQUAL(state(), old);
  for (const Fault fault : {kKilled, kRefused}) {
    SpoilEachWrite(
        fault, [&] { return TEBOPPPoEConfigSet(second) == 0; },
        [&](bool ended, bool result) {
          const std::string found = state();
          // A call that came to its end must have told the truth: success means the new state,
          // failure the old one. If it was cut short, either will do, but only as a whole.
          CHECK(ended ? found == (result ? now : old) : found == old || found == now);
          EQUAL(TEBOPPPoEConfigSet(first), 0);
          EQUAL(state(), old);
        },
        25);
    SpoilEachWrite(
        fault, [&] { return TEBOPPPoECreate(second) == 2 && TEBOPPPoEDelete(2) == 0; },
        [&](bool, bool) {
          // Called for its side effect, to complete what was begun; the text isn't needed.
          state();
          const int added = TEBOPPPoECreate(second);
          // If the interrupted creation got through, 2 is taken and the new one becomes 3, so 2
          // must be there to delete. Otherwise the new one is 2.
          CHECK(added == 2 || (added == 3 && TEBOPPPoEDelete(2) == 0));
          EQUAL(TEBOPPPoEDelete(added), 0);
          EQUAL(state(), old);
        },
        25);
  }
}

TEST(
    "the machine's name servers are back with the end of the last connection, and a port's new interface has its "
    "account") {
  PutPppoe();
  // resolv.conf may be a mount, which can't be removed or replaced by a link.
  Shell("umount /etc/resolv.conf 2> /dev/null; rm -f /etc/resolv.conf");
  Put("/usr/sbin/pppd", "#!/bin/sh\nsleep 1000\n");
  // As the dialling scripts do, whatever comes of it.
  Put("/usr/sbin/pppoe-start",
      "#!/bin/bash\n. $1\nid=${1//[^0-9]/}\ncd /etc\n"
      "if [ -L resolv.conf ]; then ln -sf /etc/ppp/resolv.conf .; else echo \"nameserver $DNS1\" > resolv.conf; fi\n"
      "setsid /usr/sbin/pppd file /etc/ppp/options_$id > /dev/null 2>&1 &\nuntil grep -q pppd /proc/$!/comm; do :; "
      "done\n[ ! -e /tmp/refuse ] || exit 1\n"
      "echo $! > /var/run/pppoe_$id.conf-pppoe.pid\necho $id:$ETH >> /tmp/done\n");
  Put("/usr/sbin/pppoe-stop",
      "#!/bin/bash\npid=/var/run/pppoe_${1//[^0-9]/}.conf-pppoe.pid\nkill $(cat $pid); rm $pid\n");
  Put("/usr/sbin/pppoe-status", "#!/bin/sh\n");
  const std::string servers = "nameserver 192.0.2.1\n", dialled = "nameserver 192.0.2.2\n";
  Put("/etc/resolv.conf", servers);
  for (int id = 1; id <= 2; id++) {
    TEBO_PPPOE_CONF conf = Conf("ann", "secret");
    CopyText(conf.dns, sizeof conf.dns, "192.0.2.2");
    CopyText(conf.portId, sizeof conf.portId, id == 1 ? "WAN1" : "WAN2");
    EQUAL(TEBOPPPoECreate(conf), id);
    EQUAL(TEBOPPPoEEnable(id), 0);
    EQUAL(TEBOPPPoEStartService(id), 0);
  }
  const std::string accounts = Text("/etc/ppp/pap-secrets");
  // Connection 2 is still up and needs the dialled server, so the machine's own comes back only
  // with the second stop.
  EQUAL(TEBOPPPoEStopService(1), 0);
  EQUAL(Text("/etc/resolv.conf"), dialled);
  EQUAL(TEBOPPPoEStopService(2), 0);
  EQUAL(Text("/etc/resolv.conf"), servers);
  // The script now fails after it has overwritten resolv.conf and started pppd, so both have to be
  // undone. The start still returns 0.
  Put("/tmp/refuse", "");
  EQUAL(TEBOPPPoEStartService(1), 0);
  EQUAL(Text("/etc/resolv.conf"), servers);
  // The brackets keep pgrep from finding the shell that runs it, whose command line holds "[p]ppd"
  // and not "pppd".
  EQUAL(Shell("pgrep -c -f '[p]ppd.*options_1' || :"), "0\n");
  // A link has to come back as the same link, not as a file with its contents.
  Shell("ln -sf /etc/own.conf /etc/resolv.conf");
  EQUAL(TEBOPPPoEStartService(1), 0);
  EQUAL(Shell("readlink /etc/resolv.conf"), "/etc/own.conf\n");
  Shell("rm /tmp/refuse /tmp/done");

  // From now on WAN1 lies on lan0, and the event must dial connection 1 there, which /tmp/done
  // shows.
  Put("/usr/tebo/sbin/tebonettool", "#!/bin/sh\necho lan$3\n");
  EQUAL(TEBOPPPoEOnIfaceChangeEvent("WAN1", "eth0", "lan0"), 0);
  EQUAL(Text("/tmp/done"), "1:lan0\n");
  EQUAL(Text("/etc/ppp/pap-secrets"), accounts);
  EQUAL(TEBOPPPoEStopServicesAll(), 0);
}

TEST("a line that is stopped or disabled while another process dials doesn't come up") {
  PutPppoe();
  Put("/etc.defaults/ppp/pppoe.conf",
      "PPPD=/usr/sbin/pppd\nCFGNAME=$(basename \"$CONFIG\")\nPIDFILE=/var/run/$CFGNAME-pppoe.pid\nCONNECT_POLL=1\n");
  Put("/usr/sbin/pppd", "#!/bin/sh\ntouch /tmp/dials\nsleep 1000\n");  // nobody answers
  EQUAL(TEBOPPPoECreate(Conf("bob", "secret")), 1);
  EQUAL(TEBOPPPoEEnable(1), 0);
  // The plain stop goes first, as it leaves the connection enabled, so that it can be dialled
  // again in the second round.
  for (const auto stop : {TEBOPPPoEStopService, TEBOPPPoEDisable}) {
    const pid_t caller = fork();
    if (caller == 0) _exit(TEBOPPPoEStartService(1) != 0);
    // The stop must fall into the middle of the dial, so it waits until pppd has begun.
    Shell("until [ -e /tmp/dials ]; do sleep 0.05; done; rm /tmp/dials");
    // The stop may not sit out the dial of the other process, which gets no answer.
    const Deadline soon(9);
    EQUAL(stop(1), 0);
    CHECK(!soon.IsOver());
    EQUAL(waitpid(caller, nullptr, 0), caller);
    while (waitpid(-1, nullptr, WNOHANG) > 0) continue;  // nobody else does here: the script takes them for alive
    EQUAL(Shell("pgrep -f '/etc/ppp/(pppoe|options)_[1]' || :"), "");
    EQUAL(TEBOPPPoECheckStatus(1), stop == TEBOPPPoEDisable ? PPPOE_DISABLED : PPPOE_STOPPED);
  }
}

KERNEL_TEST("a provider is dialled, refuses a wrong account, and is left") {
  PutPppoe();
  Shell("tests/pppoe/provider; umount /etc/resolv.conf 2> /dev/null; rm -f /etc/resolv.conf");
  const std::string servers = "nameserver 192.0.2.1\nsearch lan\n";
  const auto resolver = [] { return Shell("readlink /etc/resolv.conf || cat /etc/resolv.conf"); };
  Put("/etc/resolv.conf", servers);
  TEBO_PPPOE_CONF conf = Conf("bob", "wrong");
  EQUAL(TEBOPPPoECreate(conf), 1);
  // Shortens the wait of the script for this connection alone.
  Shell("sed -i 's/^CONNECT_TIMEOUT=.*/CONNECT_TIMEOUT=20/' /etc/ppp/pppoe_1.conf");
  EQUAL(TEBOPPPoECheckStatus(1), PPPOE_DISABLED);
  EQUAL(TEBOPPPoEEnable(1), 0);
  EQUAL(TEBOPPPoECheckStatus(1), PPPOE_STOPPED);
  do  // a busy machine may need longer than the script waits
    EQUAL(TEBOPPPoEStartService(1), 0);
  while (TEBOPPPoECheckStatus(1) == PPPOE_STOPPED);
  EQUAL(TEBOPPPoECheckStatus(1), PPPOE_REFUSED);
  EQUAL(resolver(), servers);
  EQUAL(Shell("pgrep -c -f '[p]ppd.*options_1' || :"), "0\n");  // none dials on unseen

  EQUAL(TEBOPPPoEConfigGet(&conf, 1), 0);
  // The settings came back with stars for the password, so the real one is put in before they are
  // stored.
  CopyText(conf.password, sizeof conf.password, "secret");
  CopyText(conf.dns, sizeof conf.dns, "192.0.2.2");
  EQUAL(TEBOPPPoEConfigSet(conf), 0);
  EQUAL(TEBOPPPoEStartService(1), 0);
  EQUAL(resolver(), "nameserver 192.0.2.2\n");
  EQUAL(TEBOPPPoECheckStatus(1), PPPOE_CONNECTED);
  char interface[16], ip[20];
  EQUAL(TEBOPPPoEIntfGet(interface, sizeof interface, 1), 0);
  // The name of the interface must lead back to the connection it was asked for.
  EQUAL(TEBOPPPoEInterfaceToServiceID(interface), 1);
  EQUAL(TEBOPPPoEGetNetInfo(ip, sizeof ip, nullptr, 0, 1), 0);
  CHECK(strncmp(ip, "10.99.0.1", 9) == 0);  // the provider counts on with each call
  EQUAL(Shell("ping -c 1 10.99.0.1 > /dev/null && echo reached"), "reached\n");
  EQUAL(TEBOPPPoEStartService(1), 0);  // it runs: no second link
  EQUAL(Shell("ip -o link show type ppp | wc -l"), "1\n");
  // Disabling a connection that is up also ends its link and brings the machine's name servers
  // back.
  EQUAL(TEBOPPPoEDisable(1), 0);
  EQUAL(resolver(), servers);
  EQUAL(TEBOPPPoECheckStatus(1), PPPOE_DISABLED);
  EQUAL(Shell("ip -o link show type ppp | wc -l"), "0\n");
}
