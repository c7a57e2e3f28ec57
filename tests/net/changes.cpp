/*
 * Changes the network settings of a test machine through the library, then compares the stored
 * files, the kernel's state and what can still be reached. System programs such as /sbin/start,
 * /sbin/ifconfig or /etc/rc.network are replaced by scripts that refuse, wait or log, and the far
 * end of the wire is a network namespace called "other". Several tests fork a caller, wait until a
 * script or a file shows how far it has come, and kill it there. Within a test the steps build on
 * each other: addresses, routes, files and replaced programs stay for the later ones, so their
 * order matters.
 */
#include <net/if.h>
#include <signal.h>
#include <sys/wait.h>

#include "base/change.h"
#include "tests/emulated.h"
#include "tests/faults.h"
#include "tests/net/hosts.h"

// Reading empties the log, so an answer holds just what was logged since the last call. A call
// whose result is ignored serves to clear it.
static std::string Jobs() {
  const std::string jobs = Text("/tmp/jobs");
  Put("/tmp/jobs", "");
  return jobs;
}

TEST("an interface has its new address, or the old one when that is refused") {
  constexpr const char *kOfDialled[] = {"/etc/ppp/old_gateway.bak", "/etc/resolv.conf.bak"};  // it would put them back
  PutHosts();
  NET_CARD_INFO card = Card("10.1.0.1");
  // There is no earlier setting to return to here, so after the failure the interface must have no
  // address and its file must not exist, not even empty.
  Shell("mv /sbin/initctl /sbin/none");
  EQUAL(TEBONetSetCard1(&card), -1);  // the host's name can't follow
  EQUAL(Address(), "");
  EQUAL(access(kLan1, F_OK), -1);
  Shell("mv /sbin/none /sbin/initctl");
  EQUAL(TEBONetSetCard1(&card), 0);
  Shell("ip route add default via 10.1.0.9 metric 5; ip route add 10.7.0.0/16 via 10.1.0.8 src 10.1.0.1");
  // grep fails when it finds nothing. The "|| :" makes that an empty text to compare instead of a
  // failed command.
  const auto routes = [] { return Shell("ip route show dev lan1 | grep via || :"); };
  const std::string gateways = "default via 10.1.0.9 metric 5 \n10.7.0.0/16 via 10.1.0.8 \n";
  card = Card("10.1.0.2");
  for (const char *old : kOfDialled) Put(old, "x\n");
  EQUAL(TEBONetSetCard1(&card), 0);
  for (const char *old : kOfDialled) EQUAL(access(old, F_OK), -1);
  EQUAL(Address(), "10.1.0.2");
  EQUAL(routes(), gateways);
  EQUAL(Text(kLan1), "DEVICE=lan1\nONBOOT=yes\nIPADDR=10.1.0.2\nNETMASK=255.255.0.0\nBOOTPROTO=static\n");
  EQUAL(TEBOIIpConflict("lan1", "10.1.0.9"), 1);
  Shell("ip netns exec other sysctl -qw net.ipv4.icmp_echo_ignore_all=1");  // it drops pings, and has its address
  EQUAL(TEBOIIpConflict("lan1", "10.1.0.9"), 1);
  EQUAL(TEBOIIpConflict("lan1", "10.1.0.8"), 0);
  EQUAL(TEBOIIpConflict("lan1", "10.1.0.2"), 0);

  card = Card("10.1.255.255");
  EQUAL(TEBONetSetCard1(&card), -1);  // everybody's address
  const std::string old = Text(kLan1);
  Shell("mv /sbin/ifconfig /sbin/ifconfig.real");
  Put("/sbin/ifconfig",  // another process sets something else meanwhile
      Format("#!/bin/sh\nifconfig.real \"$@\"\ncase $2 in 10.1.0.3) echo IPV6INIT=off >> %s; exit 1 ;; esac\n", kLan1));
  Shell("chmod 755 /sbin/ifconfig");
  card = Card("10.1.0.3");
  EQUAL(TEBONetSetCard1(&card), -1);
  EQUAL(TLIBCErrGet(), kErrCommand);
  // Writing the old text back as a whole would lose the line that the other process added. Only
  // the change itself may be undone.
  EQUAL(Text(kLan1), old + "IPV6INIT=off\n");
  Put(kLan1, old);
  EQUAL(Address(), "10.1.0.2");
  EQUAL(routes(), gateways);
  // Another process has the file, and writes something else while this one waits.
  const pid_t other = fork();
  // The child opens its change, leaves the marker and saves a second later. The parent starts when
  // it sees the marker, so its call falls into that second and has to build on the text the child
  // saves. _exit keeps the child from running on into the rest of the test.
  if (other == 0) {
    FileChange file(kLan1);
    Put("/tmp/held", "");
    sleep(1);
    file.text += "IPV6INIT=off\n";
    _exit(file.Save());
  }
  Shell("until [ -e /tmp/held ]; do sleep 0.05; done");
  card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  CHECK(Text(kLan1).find("IPV6INIT=off\n") != std::string::npos);
  Put(kLan1, old);
  EQUAL(TEBOILnxSetIPNetmask("lan1", "0.0.0.0", "255.255.0.0"), -1);  // it would take the address away
  EQUAL(TEBOILnxSetIPNetmask("a\nIPADDR=$(id)", "10.1.0.4", "255.255.0.0"), -1);
  EQUAL(Address(), "10.1.0.2");

  // An address from the network. A client that gets none has taken the old one away, and ends.
  Put("/sbin/start", "#!/bin/sh\nifconfig.real lan1 0.0.0.0\nexit 1\n");
  // Without an address the card asks for one by DHCP. The script that stands for the client
  // removes the old address and fails, so the library has to bring back the address and both
  // routes by itself.
  card = Card(nullptr);
  EQUAL(TEBONetSetCard1(&card), -1);
  EQUAL(Address(), "10.1.0.2");
  EQUAL(routes(), gateways);
  // udhcpc calls this script with the event as its first argument and the lease in variables.
  // Events other than "bound" are ignored; on that one the address is set and written down.
  Put("/tmp/lease",
      "#!/bin/sh\n[ $1 = bound ] || exit 0\nifconfig.real lan1 $ip netmask $subnet\n"
      "printf 'IPADDR=%s\\nNETMASK=%s\\n' $ip $subnet > /etc/dhcpc/dhcpcd-lan1.info\n");
  // With -q the client ends once it has a lease, and with -n also when it gets none, so the job
  // returns with the address in place or with a failure.
  Put("/sbin/start",
      "#!/bin/sh\necho start \"$@\" >> /tmp/jobs\nexec busybox udhcpc -q -n -t 9 -T 1 -i lan1 -s /tmp/lease\n");
  Shell(
      "chmod 755 /tmp/lease /sbin/start; mkdir -p /etc/dhcpc; ip netns exec other dnsmasq --port=0 --interface=port "
      "--dhcp-range=10.1.0.50,10.1.0.59 --user=root --dhcp-leasefile=/tmp/leases --pid-file=/tmp/dnsmasq.pid");
  Jobs();
  card = Card(nullptr);
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(TEBONetIFGetIPConfig("lan1", &card), 0);
  CHECK(Address().starts_with("10.1.0.5") && Address() == card.ip);
  EQUAL(Text(kLan1), "DEVICE=lan1\nONBOOT=yes\nBOOTPROTO=dhcp\n");
  EQUAL(Jobs(), "stop dhcp-client STAGE=sdk IFACE=lan1\nstart dhcp-client STAGE=sdk IFACE=lan1\n");
  card = Card("10.1.0.3");
  EQUAL(TEBONetSetCard1(&card), -1);
  EQUAL(Jobs(), "stop dhcp-client IFACE=lan1\nstart dhcp-client IFACE=lan1\n");  // it goes on asking for an address
  EQUAL(BlTEBOLnxIsDHCP("lan1"), 1);
}

TEST("who is killed while he changes an address leaves the way out") {
  PutHosts();
  NET_CARD_INFO card = Card("10.1.0.1");
  EQUAL(TEBONetSetCard1(&card), 0);
  Shell("ip route add default via 10.1.0.9");
  // The script tells that it was reached and then hangs, so the caller is killed at a known point
  // of its work and not after a guessed time.
  Put("/sbin/initctl", "#!/bin/sh\ntouch /tmp/reached\nexec sleep 100\n");  // the log's daemon takes its time
  const pid_t caller = fork();
  card = Card("10.1.0.2");
  if (caller == 0) _exit(TEBONetSetCard1(&card));
  Shell("until [ -e /tmp/reached ]; do sleep 0.05; done");
  char name[64];
  EQUAL(TEBOLnxGetHostname(name), 1);  // nobody else waits for it
  kill(caller, SIGKILL);
  EQUAL(waitpid(caller, nullptr, 0), caller);
  // Nobody is left to repair anything now, so the default route must already be in place while the
  // host's name is being dealt with. Which of the two addresses the interface has is left open.
  EQUAL(Shell("ip route show default; ping -c 1 -W 2 10.1.0.9 > /dev/null && echo reached"),
        "default via 10.1.0.9 dev lan1 \nreached\n");
}

TEST("whatever interrupts a setting, the old or the new one is there, whole, and the next one succeeds") {
  PutHosts();
  // A mounted resolv.conf can be neither removed nor replaced by renaming, so it is unmounted
  // where it is one. The "|| :" covers the case that it isn't.
  Shell("mkdir -p /etc/iproute2/config; rm -f /etc/resolv.conf; umount /etc/resolv.conf 2> /dev/null || :");
  Put("/etc/sysconfig/network", "HOSTNAME=nas\n");
  const auto setAddress = [](const char *ip) {
    NET_CARD_INFO card = Card(ip);
    return TEBONetSetCard1(&card) == 0;
  };
  // Two calls make one setting here, so an interruption can also fall between them. That is one
  // reason to read the stored and the live value separately.
  const auto setGateway = [](const char *ip) {
    return TEBONetDefaultGatewaySetConf(ip) == 0 && TEBONetDefaultGatewaySet(ip) == 0;
  };
  const auto setServer = [](const char *ip) { return TEBONetDNSSet(ip) == 0; };
  // stored and live are shell commands that print the bare value and a line end, which is why old
  // and now get one too before they are compared.
  const struct {
    bool (*set)(const char *);
    const char *old, *now, *stored, *live;  // where to read them
  } settings[] = {{setAddress, "10.1.0.2", "10.1.0.3", "sed -n s/^IPADDR=//p /etc/sysconfig/network-scripts/ifcfg-lan1",
                   "ip -4 addr show dev lan1 | sed -n 's,.*inet \\(.*\\)/16.*,\\1,p'"},
                  {setGateway, "10.1.0.8", "10.1.0.9", "sed -n s/^GATEWAY=//p /etc/sysconfig/network",
                   "ip route get 192.0.2.1 | sed -n 's/.*via \\(\\S*\\) .*/\\1/p'"},
                  {setServer, "192.0.2.2", "192.0.2.3", "cut -f2 /etc/resolv.conf.static", "cut -f2 /etc/resolv.conf"}};
  for (const auto &each : settings) {
    const std::string old = std::string(each.old) + "\n", now = std::string(each.now) + "\n";
    CHECK(each.set(each.old));
    // This route belongs to none of the settings but hangs on the address of lan1. It would be
    // lost if the address were taken away and set again without putting the routes back.
    Shell("ip route replace 10.7.0.0/16 via 10.1.0.9");
    for (const Fault fault : {kKilled, kRefused})
      SpoilEachWrite(
          fault, [&] { return each.set(each.now); },
          [&](bool ended, bool result) {
            const std::string stored = Shell(each.stored), live = Shell(each.live);
            // After an interruption the file and the kernel may disagree, one old and one new, but
            // neither may be empty or cut short. Both have to be new when the change came to its
            // end and reported success.
            CHECK((stored == old || stored == now) && (live == old || live == now));
            if (ended && result) CHECK(stored == now && live == now);
            // Setting the old value again does two things: it shows that nothing left behind
            // blocks the next change, and it gives the next round the same start.
            CHECK(each.set(each.old));
            EQUAL(Shell(Format("%s; %s; ip route show 10.7.0.0/16", each.stored, each.live)),
                  old + old + "10.7.0.0/16 via 10.1.0.9 dev lan1 \n");
          },
          15);
  }
}

TEST("several interfaces whose change is interrupted are the old or the new ones when the machine starts") {
  PutHosts();
  // ls shows files that exist but are empty, and grep puts the file's name before each line, so
  // two snapshots are equal just when names and contents are.
  const auto all = [] { return Shell("cd /etc/sysconfig/network-scripts; ls; grep -s . ifcfg-* || :"); };
  const auto join = [] {
    const std::string path = "/etc/sysconfig/network-scripts/ifcfg-";
    Put(path + "bond0", "BOOTPROTO=static\nIPADDR=10.1.0.2\n");
    for (const char *port : {"eth0", "eth1"}) Put(path + port, "BOOTPROTO=none\nMASTER=bond0\nSLAVE=yes\n");
  };
  NET_LINK_AGGR_INFO bond = {};
  CopyText(bond.name, sizeof bond.name, "bond0");
  for (const char *port : {"eth0", "eth1"}) TEBONetLinkAggrOptSlsaveAdd(&bond, port);
  // The structure was zeroed, so the third place is an empty name. The fourth would lead out of
  // the folder once it is put behind "ifcfg-". The whole call has to fail, although the first two
  // ports are good.
  bond.count = 4;  // with one that has no name, and one that leads elsewhere
  CopyText(bond.slaves[3], sizeof bond.slaves[3], "/../../eth2");
  EQUAL(TEBONetLinkAggrConfDel(&bond), -1);
  bond.count = 3;
  CopyText(bond.slaves[2], sizeof bond.slaves[2], bond.slaves[1]);  // the same one twice
  const auto free = [&] { return TEBONetLinkAggrConfDel(&bond) == 0; };
  join();
  const std::string joined = all();
  CHECK(free());
  const std::string freed = all();
  // The bond's file held the only address. After the bond is dissolved it must still be stored
  // somewhere, or the machine couldn't be reached.
  CHECK(freed.find("IPADDR") != std::string::npos && freed != joined);
  join();
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, free,
        [&](bool ended, bool result) {
          // This call stands for the start of the machine and finishes or undoes what was
          // interrupted. Afterwards the three files must fit together: the freed set after
          // success, the joined one after a failure, and either of them when the process was
          // killed. A mixture is an error.
          TEBONetIpv6Init();
          const std::string now = all();
          CHECK(ended ? now == (result ? freed : joined) : now == joined || now == freed);
          join();
        },
        15);

#ifdef __x86_64__
  // What other programs write before that is completed stays.
  const std::string eth0 = "/etc/sysconfig/network-scripts/ifcfg-eth0",
                    eth1 = "/etc/sysconfig/network-scripts/ifcfg-eth1";
  // A point in the middle of the change: eth0 no longer belongs to the bond, and the rest may
  // still be to come.
  const auto isHalfFree = [&] { return Text(eth0).find("MASTER") == std::string::npos; };
  const auto addServer = [](const std::string &path) { Put(path, Text(path) + "DNS1=192.0.2.1\n"); };
  // The expected texts are made first, by adding the line to joined files: one snapshot with it in
  // eth1, one with it in both ports. Then the files are put back.
  addServer(eth1);
  const std::string joinedWithOne = all();
  addServer(eth0);
  const std::string joinedWithBoth = all();
  join();
  KillWhen(isHalfFree, free);
  // The lines arrive between the kill and the next start. The start goes back to the joined state,
  // so it must restore the ports' own lines without overwriting these.
  addServer(eth0), addServer(eth1);
  TEBONetIpv6Init();
  EQUAL(all(), joinedWithBoth);

  join();
  // This time the kill comes later, when eth1 is free as well, and the change is completed instead
  // of undone. The bond's own lines go, but its file stays for the sake of the line that somebody
  // else has added.
  KillWhen([&] { return Text(eth1).find("MASTER") == std::string::npos; }, free);
  const std::string bond0 = "/etc/sysconfig/network-scripts/ifcfg-bond0";
  addServer(bond0);  // it is about to go
  TEBONetIpv6Init();
  EQUAL(Text(bond0), "DNS1=192.0.2.1\n");

  // One of them has just read a file, and writes it now.
  join();
  KillWhen(isHalfFree, free);
  int ready[2];
  CHECK(pipe(ready) == 0);
  const pid_t other = fork();
  if (other == 0) {
    // The child has read eth1 before the parent runs the start, and tells so through the pipe. It
    // saves when the file changes under it, or after 100 rounds of 10 ms, so it can't wait for
    // ever. Its save must succeed, and after one more start its line must stand in an otherwise
    // joined configuration.
    FileChange file(eth1);
    CHECK(file && write(ready[1], "", 1) == 1);
    for (int i = 0; i < 100 && Text(eth1) == file.text; i++) usleep(10000);
    file.text += "DNS1=192.0.2.1\n";
    _exit(file.Save());
  }
  char byte;
  CHECK(read(ready[0], &byte, 1) == 1);
  TEBONetIpv6Init();
  int status;
  CHECK(waitpid(other, &status, 0) == other && status == 0);
  TEBONetIpv6Init();
  EQUAL(all(), joinedWithOne);
#endif
}

TEST("what the network refuses leaves its interfaces as they were, and what others have set for them meanwhile") {
  PutHosts();
  Shell("ip link add lan2 type veth peer name loose");
  for (const char *port : {"lan1", "lan2"})
    Put(Format("/etc/sysconfig/network-scripts/ifcfg-%s", port), Format("DEVICE=%s\nBOOTPROTO=dhcp\n", port));
  // mkdir succeeds once, so only the first start goes on; other calls leave at once. The script
  // adds a line to two files and then kills its grandparent: $PPID is its parent, and the fourth
  // field of that process's stat is the parent's parent.
  Put("/etc/rc.network",  // makes no bond; the process that wants one is killed, and its caller goes on
      "#!/bin/bash\n[ $1 = start ] && mkdir /tmp/started || exit\ncd /etc/sysconfig/network-scripts\n"
      "for i in lan1 bond0; do echo IPV6DNS=fd00::1 >> ifcfg-$i; done\nkill -9 $(cut -d ' ' -f 4 /proc/$PPID/stat)\n");
  NET_LINK_AGGR_INFO bond = {};
  CopyText(bond.name, sizeof bond.name, "bond0");
  bond.mode = BOND_ACTIVE_BACKUP;
  for (const char *port : {"lan1", "lan2"}) EQUAL(TEBONetLinkAggrOptSlsaveAdd(&bond, port), 0);
  EQUAL(TEBONetLinkAggrSet(&bond), -1);
  // The files of lan1 and lan2 have their old lines back. What the script wrote stays in lan1, and
  // also in the bond's file, which holds nothing else now.
  EQUAL(Shell("cd /etc/sysconfig/network-scripts; grep . ifcfg-*"),
        "ifcfg-bond0:IPV6DNS=fd00::1\nifcfg-lan1:DEVICE=lan1\nifcfg-lan1:BOOTPROTO=dhcp\n"
        "ifcfg-lan1:IPV6DNS=fd00::1\nifcfg-lan2:DEVICE=lan2\nifcfg-lan2:BOOTPROTO=dhcp\n");

  // A virtual network: the rules stay, too.
  const std::string old = Text(kLan1);
  Shell("mkdir -p /etc/firewall; rm /etc/sysconfig/network-scripts/ifcfg-bond0");
  Put("/etc/firewall/lan1.conf", "[ADAPTER_lan1]\n\t policy=1 \n");
  NET_CARD_INFO card = Card(" 10.2.0.2");  // a shell would read another line
  // The leading blank has to be caught as a bad parameter before anything is written; the error
  // number tells this refusal from a failure on the way.
  EQUAL(TLIBNetVlanCreate("lan1", 10, &card), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  card = Card(nullptr);
  EQUAL(TLIBNetVlanCreate("lan1", 10, &card), -1);
  EQUAL(TEBONetIpv6Init(), 0);  // completes what is left
  EQUAL(Text(kLan1), old);
  EQUAL(Text("/etc/teboinfo.conf"), "");
  // A virtual network that succeeds takes the rules along as lan1.10.conf. After these failures
  // they must still be under the name lan1.conf, and no file of the new interface may be left.
  EQUAL(Shell("ls /etc/sysconfig/network-scripts /etc/firewall"),
        "/etc/firewall:\nlan1.conf\n\n/etc/sysconfig/network-scripts:\nifcfg-lan1\nifcfg-lan2\n");
}

TEST("the host has one name everywhere") {
  PutHosts();
  // Of this file just the name before the colon may change: the comment, the options with their
  // two blanks and the following line must come out as they went in.
  Put("/usr/tebo/etc/afpd.conf", "# old\nbox:AFPServer@zone -tcp  -noddp\nmore\n");
  Put("/etc/hosts", "10.1.0.8 nas.lan\n");  // another machine had the name
  EQUAL(TEBOLnxSetHostname("nas.lan"), 0);
  char name[64];
  EQUAL(TEBOLnxGetHostname(name), 1);
  // The short name ends at the first dot, while the files and the kernel keep "nas.lan".
  EQUAL(name, "nas");
  EQUAL(Text("/etc/hostname"), "nas.lan\n");
  CHECK(Text("/etc/hosts").ends_with("\n127.0.0.1\tnas.lan\n::1\t\tnas.lan\n"));
  EQUAL(Text("/usr/tebo/etc/afpd.conf"), "# old\nnas.lan:AFPServer@zone -tcp  -noddp\nmore\n");
  // 64 letters are one more than a label of DNS may have. A line break would add an entry to
  // /etc/hosts, and a blank would split the name in two. The kernel's name is checked after the
  // loop, as none of these may have reached it.
  for (const std::string &bad :
       {std::string(64, 'a'), std::string(), std::string("a\n1.2.3.4 bank"), std::string("a b")}) {
    EQUAL(TEBOLnxSetHostname(bad.c_str()), -1);
    EQUAL(TLIBCErrGet(), kErrBadHostName);
  }
  EQUAL(Shell("hostname"), "nas.lan\n");
  // The odd name is in the kernel alone. Setting an address must neither fail because of it nor
  // copy it into /etc/hostname.
  CHECK(sethostname("a b", 3) == 0);  // another program's: an address can be set all the same
  const NET_CARD_INFO card = Card("10.1.0.1");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(Text("/etc/hostname"), "nas.lan\n");
}

TEST("an address is set beside other machines' names and a bridge of containers, and changes neither") {
  PutHosts();
  // The other end of the bridge's port stays down, so the bridge loses its carrier, and ip marks
  // its route as linkdown. Waiting for that keeps the mark from appearing between the two readings
  // that are compared.
  Shell(
      "ip link add bridge0 type bridge; ip addr add 172.17.0.1/16 dev bridge0; ip link set bridge0 up; ip link add "
      "gone type veth; "
      "ip link set gone master bridge0; until ip link show bridge0 | grep -q NO-CARRIER; do sleep 0.1; done");
  const auto routes = [] { return Shell("ip route show dev bridge0"); };
  const std::string before = routes();
  NET_CARD_INFO card = Card("10.1.0.1");
  EQUAL(TEBONetSetCard1(&card), 0);  // the file lacked this machine's name
  Shell("echo '10.1.0.8 backupserver' >> /etc/hosts");
  card = Card("10.1.0.2");
  EQUAL(TEBONetSetCard1(&card), 0);
  EQUAL(Shell("getent hosts backupserver"), "10.1.0.8        backupserver\n");
  EQUAL(routes(), before);

  // The machine finds itself and others, whatever an administrator has written of it.
  CHECK(sethostname("nas", 3) == 0);
  const std::pair<const char *, const char *> hosts[] = {{"127.0.0.1 localhost # nas\n", "127.0.0.1\n"},
                                                         {"10.1.0.1 nas\n", "127.0.0.1\n"},
                                                         {"::1 localhost nas\n", "127.0.0.1\n"},
                                                         {"10.1.0.2 NAS\n", "10.1.0.2\n"}};
  for (const auto &[text, address] : hosts) {
    Put("/etc/hosts", text + std::string("127.0.0.1 localhost\n10.1.0.8 backupserver\n"));
    EQUAL(TEBONetSetCard1(&card), 0);
    EQUAL(Shell("getent ahostsv4 nas | head -n 1 | cut -d ' ' -f 1"), address);
    EQUAL(Shell("getent hosts 127.0.0.1"), "127.0.0.1       localhost\n");
    EQUAL(Shell("getent hosts backupserver"), "10.1.0.8        backupserver\n");
  }

  // The list has the bridge, which has no configuration, and an interface that has given its address to a virtual network.
  Put(kLan1, "DEVICE=lan1\nBOOTPROTO=none\n");
  Shell("ip addr flush dev lan1");
  std::string cards;
  for (int i = 0; TEBONetGetCard1(i, nullptr, &card) == 1; i++) cards += Format("%s %s ", card.name, card.ip);
  EQUAL(cards, "bridge0 172.17.0.1 lan1 0.0.0.0 ");
}

TEST("name servers come from the one who is to tell them") {
  Shell("mkdir -p /etc/iproute2/config; rm -f /etc/resolv.conf; umount /etc/resolv.conf 2> /dev/null || :");
  Put("/etc/teboinfo.conf", "");
  Put("/etc/iproute2/config/resolv6.conf", "nameserver fd00::1\n");
  // Nothing has been chosen by hand and there is no list for IPv4, so the servers that came over
  // IPv6 are the whole result.
  EQUAL(TEBONetDNSUpdate(), 0);
  EQUAL(Text("/etc/resolv.conf"), "nameserver fd00::1\n");
  PTLIBSZLIST servers = TLIBCSzListAlloc(4), read = TLIBCSzListAlloc(4);
  // An empty list is refused: it would leave the machine without a name server.
  EQUAL(TEBONetDNSListSet(servers), -1);
  TLIBCSzListPush(&servers, "9.9.9.9"), TLIBCSzListPush(&servers, "2001:db8::53");
  EQUAL(TEBONetDNSListSet(servers), 0);
  EQUAL(Text("/etc/resolv.conf"), "nameserver\t9.9.9.9\nnameserver\t2001:db8::53\n");
  EQUAL(TEBONetDNSListGet(&read), 0);
  EQUAL(read->count, 2);
  // The line break would turn one entry into two lines of the file, the second one naming another
  // server. The whole list is refused, though its first two entries are good.
  TLIBCSzListPush(&servers, "evil\nnameserver 6.6.6.6");
  EQUAL(TEBONetDNSListSet(servers), -1);
  Shell("echo 'search lab.test' >> /etc/resolv.conf.static");
  // Setting one server replaces both earlier nameserver lines, and leaves the search line that was
  // added to the stored file by hand.
  EQUAL(TEBONetDNSSet("8.8.8.8"), 0);
  EQUAL(Text("/etc/resolv.conf"), "nameserver\t8.8.8.8\nsearch lab.test\n");
  TLIBCSzListFree(servers), TLIBCSzListFree(read);
  char first[64];
  EQUAL(TEBONetDNSGet(first, sizeof first), 0);
  EQUAL(first, "8.8.8.8");
  // A dialled connection has put a link to its own servers there.
  Put("/etc/ppp/resolv.conf", "nameserver 192.0.2.1\n");
  Shell("ln -sf /etc/ppp/resolv.conf /etc/resolv.conf");
  Put("/etc/iproute2/config/resolv4.conf", "nameserver 10.1.0.9");  // its last line has no end
  // The link has to be replaced, not followed, or the dialled connection's own file would be
  // overwritten. As the first list lacks its last line end, one must be put in when the two are
  // joined, or both servers would run together on one line.
  EQUAL(TEBONetDNSModeSet("auto"), 0);
  EQUAL(Text("/etc/resolv.conf"), "nameserver 10.1.0.9\nnameserver fd00::1\n");
  EQUAL(Text("/etc/ppp/resolv.conf"), "nameserver 192.0.2.1\n");
}

TEST("IPv6 is set by hand, by routers or not at all") {
  PutHosts();
  int mode, prefix;
  char ip[46], gateway[46];
  // 0 means that nothing is stored for the interface, and the mode is then reported as off. Once
  // something is stored the same call returns 1.
  EQUAL(TEBONetIPv6ConfGet("lan1", &mode, ip, sizeof ip, &prefix, gateway, sizeof gateway), 0);
  EQUAL(mode, IPV6_OFF);
  // Nothing is stored, and yet it may be reached: also after another host's address was refused.
  Shell("ip -6 addr add fd00:1::77/64 dev lan1 valid_lft 600 preferred_lft 600 nodad");
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::9", 64, nullptr), 1);
  EQUAL(Shell("ping -6 -c 1 -W 2 fd00:1::9 > /dev/null && echo reached"), "reached\n");
  // The address is there already, but with 600 seconds to live. Setting it by hand must make it
  // permanent, not just find it present.
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::77", 64, nullptr), 0);  // what a router gave would end
  EQUAL(Shell("ip -6 addr show dev lan1 scope global | grep -c 'valid_lft forever' || :"), "1\n");
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::2", 64, "fd00:1::9"), 0);
#ifdef __x86_64__
  const auto isWithoutGateway = [] { return Text(kLan1).find("IPV6_DEFAULTGW=") == std::string::npos; };
  // The same setting is made again. Were the gateway's line missing from the file at some moment,
  // the change would be stopped just then, and the check below would find it gone.
  KillWhen(isWithoutGateway, [] { return TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::2", 64, "fd00:1::9"); });
  CHECK(!isWithoutGateway());
#endif
  EQUAL(TEBONetIPv6ConfGet("lan1", &mode, ip, sizeof ip, &prefix, gateway, sizeof gateway), 1);
  EQUAL(Format("%d %s/%d %s", mode, ip, prefix, gateway), "3 fd00:1::2/64 fd00:1::9");
  EQUAL(Shell("ping -6 -c 1 -W 2 fd00:1::9 > /dev/null && echo reached"), "reached\n");
  EQUAL(Shell("ip -6 route show default | cut -d' ' -f1-5"), "default via fd00:1::9 dev lan1\n");
  // Each interface has its own way out.
  Shell("ip link add lan2 type veth peer name loose; ip link set lan2 up; ip link set loose up");
  Shell("ip -6 addr add fd00:2::2/64 dev lan2 nodad; until ip -6 route | grep -q fd00:2; do sleep 0.1; done");
  // The second gateway must not replace the first: both default routes are expected, told apart by
  // their interface. lan2 is deleted in the same command, so the later steps have lan1 alone
  // again.
  EQUAL(TEBONetIPv6IPAction(IPV6_ADD, "lan2", "fd00:2::2", 64, "fd00:2::9"), 0);
  EQUAL(Shell("ip -6 route show default | cut -d' ' -f1-5; ip link del lan2"),
        "default via fd00:1::9 dev lan1\ndefault via fd00:2::9 dev lan2\n");
  // The same address again, in another net; what others gave goes, and the gateway.
  Shell("ip -6 addr add fd00:1::77/64 dev lan1 nodad");
  // fd00:2::9 lies outside fd00:1::/60, so it can't be the gateway. The result 3 tells that, yet
  // the address is set with its new prefix length, and the old default route is gone.
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1:0::2", 60, "fd00:2::9"), 3);
  EQUAL(Shell("ip -6 addr show dev lan1 scope global | grep -o 'fd00.* scope'"), "fd00:1::2/60 scope\n");
  EQUAL(Shell("ip -6 route show default"), "");

  // What is refused changes nothing: nonsense, a link-local address, another host's.
  const struct {
    const char *address;
    int result;
  } refused[] = {{"fd00:1::2/x", -1}, {"fe80::10", 2}, {"fd00:1::9", 1}};
  for (const auto &each : refused) {
    EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", each.address, 64, nullptr), each.result);
    NET_V6_ADDR_INFO addresses[4];
    // The count may be larger than the array, so the search is limited to its four places.
    const int count = TEBOLnxV6IPGet("lan1", addresses, 4);
    CHECK(std::any_of(addresses, addresses + std::min(count, 4),
                      [](const auto &address) { return strcmp(address.address, "fd00:1::2") == 0; }));
  }

  // So does what can't be stored.
  Shell("cd /etc/sysconfig; mount --bind network-scripts network-scripts; mount -o remount,bind,ro network-scripts");
  // The folder is mounted over itself read-only, so storing fails in each of the three modes. The
  // kernel must then still have the address with its prefix of 60, and no default route, as the
  // last accepted setting left none.
  for (const int other : {IPV6_AUTO, IPV6_OFF, IPV6_STATIC})
    EQUAL(TEBONetIPv6ConfSet(other, "lan1", "fd00:1::5", 64, "fd00:1::9"), -1);
  EQUAL(
      Shell("umount /etc/sysconfig/network-scripts; ip -6 route show default; ip -6 addr show dev lan1 scope global | "
            "grep -o 'fd00.* scope'"),
      "fd00:1::2/60 scope\n");

  // A router gives an address and a way out, and is asked for them.
  Shell(
      "ip netns exec other dnsmasq --port=0 --interface=port --enable-ra --dhcp-range=fd00:1::,ra-only --user=root "
      "--pid-file=/tmp/dnsmasq.pid");
  // Counted at the other end: the number grows when the interface sends a router solicitation, so
  // a difference shows that it asked and didn't just wait for the next announcement.
  const auto questions = [] { return Shell("ip netns exec other grep InRouterSolicits /proc/net/snmp6"); };
  const std::string before = questions();
  EQUAL(TEBONetIPv6ConfSet(IPV6_AUTO, "lan1", nullptr, 0, nullptr), 0);
  // With 2 the kernel accepts router announcements even while it forwards packets; 1 would not do
  // then.
  EQUAL(Text("/proc/sys/net/ipv6/conf/lan1/accept_ra"), "2\n");
  CHECK(questions() != before);
  Shell("until ip -6 route show default | grep -q 'proto ra' && ping -6 -c 1 -W 1 fd00:1::9; do sleep 0.2; done");
  // The pattern matches both the old static address and a dynamic one. One line therefore means
  // that the static one went when the router's came.
  EQUAL(Shell("ip -6 addr show dev lan1 scope global | grep -c 'fd00:1::2/\\| dynamic'"), "1\n");
  EQUAL(TEBONetIpv6SetPersistedLinkLocal("lan1", 1), 0);
  EQUAL(TEBONetIPv6ConfSet(IPV6_OFF, "lan1", nullptr, 0, nullptr), 0);
  // IPv6 is off for the interface, but the link-local address was asked to stay, so the kernel's
  // switch must not disable the protocol. It does so once that wish is withdrawn below.
  EQUAL(Text("/proc/sys/net/ipv6/conf/lan1/disable_ipv6"), "0\n");
  EQUAL(TEBONetIpv6Init(), 0);  // the machine starts
  EQUAL(Text("/proc/sys/net/ipv6/conf/lan1/accept_ra"), "0\n");
  // In the second round the stored value is already 0 while the kernel was set back by hand. The
  // call must write to the kernel again and not stop because nothing changes in the file.
  for (int i = 0; i < 2; i++) {  // also when an earlier call was killed before the kernel knew
    EQUAL(TEBONetIpv6SetPersistedLinkLocal("lan1", 0), 0);
    EQUAL(Text("/proc/sys/net/ipv6/conf/lan1/disable_ipv6"), "1\n");
    Shell("echo 0 > /proc/sys/net/ipv6/conf/lan1/disable_ipv6");
  }
  Shell(
      "cd /proc/sys/net/ipv6/conf/lan1; echo 0 > disable_ipv6; echo 2 > accept_ra");  // a kernel that has just started
  // The stored settings have to be applied to lan1 alone: the default for other interfaces stays
  // 0.
  EQUAL(TEBONetIpv6Init(), 0);
  EQUAL(Shell("cd /proc/sys/net/ipv6/conf; cat lan1/disable_ipv6 lan1/accept_ra default/disable_ipv6"), "1\n0\n0\n");
}

TEST("of two callers who set an address of IPv6 at once the last one's is there") {
  PutHosts();
  const auto set = [](const char *ip) { return TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", ip, 64, nullptr); };
  // Which caller comes last is open, so the test compares the kernel with the file. If the two
  // calls mixed, the kernel could hold one address, or both, while the file names the other.
  const pid_t other = fork();
  if (other == 0) _exit(set("fd00:1::2"));
  EQUAL(set("fd00:1::3"), 0);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  EQUAL(Shell("ip -6 addr show dev lan1 scope global | sed -n 's,.*inet6 \\(.*\\)/64.*,\\1,p'"),
        Shell(Format("sed -n s/^IPV6ADDR=//p %s", kLan1)));
}

TEST("a length of frames that is refused isn't kept, and short ones cost no address of IPv6") {
  if (IsEmulated()) TestSkipped("the emulator doesn't tell the speed of an interface");
  PutHosts();
  char mtu[16];
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1", "fd00:1::2", 64, "fd00:1::9"), 0);
  // The stored value has to be 1500 still, as a refused one would otherwise come back at the next
  // start.
  EQUAL(TEBONetSetMTUValue("70000", "lan1"), -1);
  EQUAL(TEBOConfGetMTUValue("lan1", mtu, sizeof mtu), 0);
  EQUAL(mtu, "1500");
  // IPv6 needs frames of at least 1280 bytes. At 1200 the kernel drops the interface's addresses
  // of IPv6, and going back to 1500 doesn't bring a static one back by itself, so the library has
  // to restore the address and the route.
  for (const char *length : {"1200", "1500"}) EQUAL(TEBONetSetMTUValue(length, "lan1"), 0);
  EQUAL(Shell("until ping -6 -c 1 -W 1 fd00:1::9 > /dev/null; do sleep 0.1; done; ip -6 route show default | cut -d' ' "
              "-f1-5"),
        "default via fd00:1::9 dev lan1\n");
}

TEST("the DHCPv6 client runs with all that is asked of it") {
  PutHosts();
  // A job that runs as long as it isn't stopped.
  Put("/sbin/start",
      "#!/bin/sh\necho start $3 >> /tmp/jobs\n(exec -a dhclient /tmp/dhclient 100 > /dev/null 2>&1 & "
      "echo $! > /tmp/dhclient6-lan1.pid)\n");
  Put("/sbin/stop", "#!/bin/sh\necho stop >> /tmp/jobs\nkill $(cat /tmp/dhclient6-lan1.pid)\n");
  // A copy of sleep plays the client, so there is a real process with the expected name and a pid
  // file. The script needs bash because of "exec -a".
  Shell("cp /bin/sleep /tmp/dhclient; sed -i s,/bin/sh,/bin/bash, /sbin/start");
  EQUAL(Dhcpv6Start("lan1", 3), -1);
  EQUAL(Dhcpv6Start("lan1", DHCPV6_ADDRESS), 0);
  EQUAL(Dhcpv6Start("lan1", DHCPV6_ADDRESS), 0);
  EQUAL(Dhcpv6Start("lan1", DHCPV6_PREFIX), 0);
  EQUAL(Dhcpv6Stop("lan1", DHCPV6_ADDRESS), 0);
  EQUAL(Dhcpv6Stop("lan1", DHCPV6_PREFIX), 0);
  EQUAL(Dhcpv6Stop("lan1", DHCPV6_PREFIX), 0);
  // The second start for an address finds the client running and logs nothing. A prefix besides it
  // needs a stop and a start with both; giving up the address needs the same again with the prefix
  // alone. The last stop but one ends the client, and the last finds nothing to do.
  EQUAL(Jobs(), "start ACTION=client\nstop\nstart ACTION=pd-client\nstop\nstart ACTION=pd\nstop\n");
  // What ended by itself, and isn't wanted any more, doesn't come back with the next one.
  EQUAL(Dhcpv6Start("lan1", DHCPV6_ADDRESS), 0);
  // The loop ends when the process is gone or a zombie, whichever comes first, as nobody may have
  // collected it yet.
  Shell(
      "pid=$(cat /tmp/dhclient6-lan1.pid); kill $pid; while grep -q '^State:.[^Z]' /proc/$pid/status; do sleep 0.05; "
      "done");
  EQUAL(Dhcpv6Stop("lan1", DHCPV6_ADDRESS), 0);
  EQUAL(Dhcpv6Start("lan1", DHCPV6_PREFIX), 0);
  EQUAL(Dhcpv6Stop("lan1", DHCPV6_PREFIX), 0);
  // No stop is logged for the client that had already ended. The next start asks for "pd" and not
  // for "pd-client": the earlier wish for an address is forgotten.
  EQUAL(Jobs(), "start ACTION=client\nstart ACTION=pd\nstop\n");

  Put("/etc/dhclient/ipv6/dhclient.conf", "timeout 30;\n");
  // The interface gets a configuration of its own: the common file and the additional request.
  // Taking the option away leaves the common part alone.
  EQUAL(Dhcpv6OptionQuery("lan1", DHCPV6_TUNNEL_NAME), 0);
  EQUAL(Text("/etc/dhclient/ipv6/dhcpv6.conf.lan1"), "timeout 30;\nalso request dhcp6.aftr-name;\n");
  EQUAL(Jobs(), "start ACTION=info\n");
  EQUAL(Dhcpv6OptionClean("lan1", DHCPV6_TUNNEL_NAME), 0);
  EQUAL(Text("/etc/dhclient/ipv6/dhcpv6.conf.lan1"), "timeout 30;\n");
}

TEST("a DHCPv6 server gives an address and name servers, and has the address back") {
  PutHosts();
  Put("/sbin/start",
      "#!/bin/bash\ndeclare ${*:2}\ncase $ACTION in info) how=-S ;; client) how=-nw ;; esac\n"
      "dhclient -6 $how -pf /tmp/dhclient6-$IFACE.pid -lf /tmp/leases6 $IFACE > /dev/null 2>&1\n");
  // "declare" makes variables of the arguments from the second on, such as IFACE=lan1. With -r the
  // client gives its lease back, which the server's file must show later.
  Put("/sbin/stop",
      "#!/bin/bash\ndeclare ${*:2}\n"
      "dhclient -6 -r -pf /tmp/dhclient6-$IFACE.pid -lf /tmp/leases6 $IFACE > /dev/null 2>&1\n");
  Shell(
      "umount /etc/resolv.conf 2> /dev/null; : > /etc/resolv.conf; ip netns exec other dnsmasq --port=0 "
      "--interface=port --enable-ra --dhcp-range=fd00:1::100,fd00:1::1ff,64,1h "
      "--dhcp-option=option6:dns-server,[fd00:1::9] --user=root "
      "--pid-file=/tmp/dnsmasq.pid --dhcp-leasefile=/tmp/given --log-facility=/tmp/dnsmasq.log");
  // One reads the server's list of leases and the other the kernel's addresses. Both print the
  // bare address, fd00:1::1 and two more digits as in the range, so the texts can be compared
  // directly.
  const auto given = [] { return Shell("sed -n 's/.* \\(fd00:1::1..\\) .*/\\1/p' /tmp/given"); };
  const auto taken = [] { return Shell("ip -6 addr show dev lan1 | sed -n 's,.*\\(fd00:1::1..\\)/128.*,\\1,p'"); };
  EQUAL(TEBONetIPv6ConfSet(IPV6_DHCP, "lan1", nullptr, 0, nullptr), 0);
  Shell("until grep -q 'nameserver fd00:1::9' /etc/resolv.conf; do sleep 0.1; done");
  CHECK(!given().empty());
  EQUAL(taken(), given());
  EQUAL(TLIBNetReInitIf("lan1"), 1);
  Shell("until ip -6 addr show dev lan1 | grep -q fd00:1::1../128; do sleep 0.1; done");
  EQUAL(taken(), given());

  // The address comes from a router now, and the server is asked for the rest.
  EQUAL(TEBONetIPv6ConfSet(IPV6_AUTO_DHCP, "lan1", nullptr, 0, nullptr), 0);
  Shell("until grep -q DHCPINFORMATION-REQUEST /tmp/dnsmasq.log && ! grep -q fd00:1::1 /tmp/given; do sleep 0.1; done");
  EQUAL(taken(), "");
}

KERNEL_TEST("ports are joined to a bond, which lives on when one loses its cable, and are freed again") {
  PutHosts();
  Shell(
      "modprobe bonding max_bonds=0; modprobe 8021q; ip link del lan1; ip -n other link add lan type bridge; ip -n "
      "other link set lan "
      "up; "
      "ip -n other addr add 10.1.0.9/16 dev lan; ip -n other link add link lan name lan.10 type vlan id 10; ip -n "
      "other "
      "addr add 10.2.0.9/16 dev lan.10; ip -n other link set lan.10 up; for n in 0 1 2; do ip link add eth$n type veth "
      "peer name port$n netns "
      "other "
      "&& ip -n other link set port$n master lan up; done");
  Put("/etc/sysconfig/network-scripts/ifcfg-eth0",
      "DEVICE=eth0\nBOOTPROTO=static\nIPADDR=10.1.0.2\nNETMASK=255.255.0.0\n");
  Put("/etc/sysconfig/network-scripts/ifcfg-eth1", "DEVICE=eth1\nBOOTPROTO=dhcp\n");
  Put("/etc/sysconfig/network-scripts/ifcfg-eth2", "DEVICE=eth2\nBOOTPROTO=dhcp\n");
  Shell("/etc/rc.network start eth0 eth1 eth2; ip route add default via 10.1.0.9");
  // Three pings, since one answer is enough for success and a packet may be lost while a port
  // changes. The route to a foreign address shows that the default gateway is in place too.
  const auto isReached = [] {  // also what lies behind it
    return Shell("ping -c 3 -W 2 10.1.0.9 > /dev/null && ip route get 192.0.2.1 | grep -o 'via 10.1.0.9' || :") ==
           "via 10.1.0.9\n";
  };
  CHECK(isReached());

  NET_LINK_AGGR_INFO bond = {}, now;
  CopyText(bond.name, sizeof bond.name, "bond0");
  bond.mode = BOND_ACTIVE_BACKUP;
  EQUAL(TEBONetLinkAggrOptSlsaveAdd(&bond, "eth1"), 0);
  EQUAL(TEBONetLinkAggrSet(&bond), -1);  // one port is no bond
  CHECK(isReached());
  EQUAL(TEBONetLinkAggrOptSlsaveAdd(&bond, "eth0"), 0);
  EQUAL(TEBONetLinkAggrOptSlsaveAdd(&bond, "eth0"), -1);
  // eth1 was added first; after the swap eth0, which has the address, leads. The bond is read back
  // in this order below.
  std::swap(bond.slaves[0], bond.slaves[1]);
  // A bond that doesn't get the address is given up, and the ports are back. So they are when the process that makes
  // the bond is killed.
  Put("/sbin/ifconfig.none",  // another process sets something else meanwhile
      "#!/bin/sh\n[ \"$1\" = bond0 ] || exec ifconfig.real \"$@\"\n"
      "cd /etc/sysconfig/network-scripts; grep -q DNS ifcfg-eth0 || echo IPV6DNS=fd00::1 >> ifcfg-eth0\n");
  Shell("chmod 755 /sbin/ifconfig.none; mv /sbin/ifconfig /sbin/ifconfig.real; mv /sbin/ifconfig.none /sbin/ifconfig");
  // The replaced ifconfig does nothing for bond0 and yet reports success, so the failure shows
  // only if the library looks whether the address is really there. The line that the script adds
  // to eth0 must survive the return.
  EQUAL(TEBONetLinkAggrSet(&bond), -1);
  EQUAL(Address("eth0"), "10.1.0.2");
  EQUAL(Text("/etc/sysconfig/network-scripts/ifcfg-eth0"),
        "DEVICE=eth0\nBOOTPROTO=static\nIPADDR=10.1.0.2\nNETMASK=255.255.0.0\nIPV6DNS=fd00::1\n");
  CHECK(isReached());
  Shell(
      "mv /sbin/ifconfig.real /sbin/ifconfig; cp /etc/rc.network /tmp; sed -i '/^  exit$/ i touch /tmp/down; while [ "
      "-e /tmp/hold ]; do sleep 0.1; done' "
      "/etc/rc.network");
  // The script is held at its exit while /tmp/hold exists. The command goes up two parents from it
  // to the working process; "[r]c" keeps the search from matching its own shell. In the first
  // round the caller lives and must report -1, which its exit expression turns into 0. In the
  // second its status is the signal.
  for (const bool both : {false, true}) {  // kills the process that works for the caller, then both
    Put("/tmp/hold", "");
    const pid_t maker = fork();
    if (maker == 0) _exit(TEBONetLinkAggrSet(&bond) != -1);
    Shell(
        "until [ -e /tmp/down ]; do sleep 0.05; done; "
        "parent() { cut -d ' ' -f 4 /proc/$1/stat; }; "  // a watcher stands between the tool and its caller
        "kill -9 $(parent $(parent $(pgrep -of '^/bin/bash /etc/[r]c.network stop')))" +
        (both ? Format(" %d", maker) : "") + "; rm /tmp/hold /tmp/down");
    int status;
    EQUAL(waitpid(maker, &status, 0), maker);
    EQUAL(status, both ? SIGKILL : 0);
    // The caller is dead and can't be waited for, so the default route's return tells that the
    // ports are back.
    if (both) Shell("until ip route | grep -q default; do sleep 0.1; done");
    CHECK(isReached());
  }
  Shell("mv /tmp/rc.network /etc/rc.network");

  // Who waits meanwhile to give a port an address of its own doesn't take it out again.
  Put("/tmp/network", "");
  Shell("sed -i 's/^  exit$/  sleep 1; exit/' /etc/rc.network");
  const pid_t setter = fork();
  if (setter == 0) {
    NET_CARD_INFO port = Card("10.1.0.3");
    CopyText(port.name, sizeof port.name, "eth1");
    while (Text("/tmp/network").find("stop") == std::string::npos) usleep(10000);
    // A status of 0 means that the address was refused with -1. The call is made while the script
    // sleeps between stop and start, and by the time it gets its turn eth1 is a port of the bond.
    _exit(TEBONetSetCard1(&port) != -1);
  }
  EQUAL(TEBONetLinkAggrSet(&bond), 0);
  int setterStatus;
  EQUAL(waitpid(setter, &setterStatus, 0), setter);
  EQUAL(setterStatus, 0);
  Shell("sed -i 's/sleep 1; exit/exit/' /etc/rc.network");
  constexpr char kPort[] = "/etc/sysconfig/network-scripts/ifcfg-eth1";
  const std::string joined = Text(kPort);
  CHECK(joined.find("MASTER=bond0\nSLAVE=yes\n") != std::string::npos);
  EQUAL(TEBONetLinkAggrGet("bond0", &now), 0);
  EQUAL(Format("%d %d %s %s", now.mode, now.count, now.slaves[0], now.slaves[1]), "3 2 eth0 eth1");
  EQUAL(Address("bond0"), "10.1.0.2");
  // Who comes later means it so: from the next start on it stands alone.
  EQUAL(TEBOILnxSetIPNetmask("eth1", "10.1.0.3", "255.255.0.0"), 0);
  CHECK(Text(kPort).find("MASTER") == std::string::npos);
  // Back to the joined state, as the following steps need eth1 in the bond.
  Put(kPort, joined);
  Shell("ip addr flush dev eth1");
  // Takes the cable from whichever port is in use: "eth1" without "eth" gives 1, and port1 is its
  // other end.
  Shell("a=$(cat /sys/class/net/bond0/bonding/active_slave); ip -n other link set port${a#eth} down; sleep 1");
  CHECK(isReached());
  Shell("ip -n other link set port0 up; ip -n other link set port1 up");

  // The machine's address is that of a virtual network on the bond now: its ports stay, and so does the bond.
  constexpr char kBond[] = "/etc/sysconfig/network-scripts/ifcfg-bond0";
  const auto isNetworkReached = [] { return Shell("ping -c 3 -W 2 10.2.0.9 > /dev/null && echo yes || :") == "yes\n"; };
  NET_CARD_INFO card = Card("10.2.0.2");
  EQUAL(TLIBNetVlanCreate("bond0", 10, &card), 0);
  CHECK(isNetworkReached());
  const std::string settings = Shell("cd /etc/sysconfig/network-scripts; grep . ifcfg-*");
  NET_LINK_AGGR_INFO other = bond;
  CopyText(other.name, sizeof other.name, "bond1");
  CopyText(other.slaves[0], sizeof other.slaves[0], "eth2");
  // The first wants bond0 without ports; the second wants a bond1 from eth2 and eth1, which bond0
  // holds. Both fail as something is present, and the files are compared after two more refusals.
  for (NET_LINK_AGGR_INFO refused : {NET_LINK_AGGR_INFO{"bond0"}, other}) {
    EQUAL(TEBONetLinkAggrSet(&refused), -1);
    EQUAL(TLIBCErrGet(), kErrPresent);
  }
  other = bond;
  EQUAL(TEBONetLinkAggrConfDel(&other), -1);
  EQUAL(TEBONetLinkAggrConfSetSlave("eth1", 1, "bond1"), -1);
  EQUAL(Shell("cd /etc/sysconfig/network-scripts; grep . ifcfg-*"), settings);
  // A port goes and another one comes. Also a network whose address a server gives has it again.
  Shell(
      "ip -n other link add link lan name lan.20 type vlan id 20; ip -n other addr add 10.3.0.9/16 dev lan.20; "
      "ip -n other link set lan.20 up; ip netns exec other dnsmasq --port=0 --interface=lan.20 "
      "--dhcp-range=10.3.0.50,10.3.0.59 --user=root --dhcp-leasefile=/tmp/leases --pid-file=/tmp/dnsmasq.pid");
  const auto waitForLease = [] { Shell("until ip addr show dev bond0.20 | grep -q 'inet 10.3'; do sleep 0.2; done"); };
  card = Card(nullptr);
  EQUAL(TLIBNetVlanCreate("bond0", 20, &card), 0);
  waitForLease();
  CopyText(bond.slaves[1], sizeof bond.slaves[1], "eth2");
  EQUAL(TEBONetLinkAggrSet(&bond), 0);
  CHECK(isNetworkReached());
  CHECK(Text(kBond).find("BOOTPROTO=none\n") != std::string::npos);
  // Exchanging a port takes the bond down, so the address from the server is lost and has to be
  // asked for again.
  waitForLease();
  EQUAL(TLIBNetVlanRemove("bond0.20"), 0);

  // An address and rules that the bond has got since are its own.
  Shell("mkdir -p /etc/firewall");
  const std::string rules = "[ADAPTER_bond0]\n\t policy=1 \n";
  Put("/etc/firewall/bond0.conf", rules);
  Put("/etc/firewall/bond0.10.conf", "[ADAPTER_bond0.10]\n\t policy=0 \n");
  // Removing a virtual network hands its address and rules to its base. The bond has got both of
  // its own by now, so they must win, and the rules of bond0.10 are dropped instead of written
  // over them.
  EQUAL(TEBOILnxSetIPNetmask("bond0", "10.1.0.2", "255.255.0.0"), 0);
  Shell("ip route add default via 10.1.0.9");
  EQUAL(TLIBNetVlanRemove("bond0.10"), 0);
  CHECK(isReached());
  EQUAL(Address("bond0"), "10.1.0.2");
  EQUAL(Shell("cat /etc/firewall/*"), rules);

  // The network refuses a further change: all is as before.
  EQUAL(Text("/etc/sysconfig/network-scripts/ifcfg-eth1"), "DEVICE=eth1\nBOOTPROTO=dhcp\n");
  // The inserted line removes /tmp/refuse and fails if that file is there. So the network refuses
  // once, and the start that restores the old bond succeeds.
  Shell(
      "sed -i 's/^for i in .*bonds before/[ ! -e \\/tmp\\/refuse ] || ! rm \\/tmp\\/refuse || exit 1\\n&/' "
      "/etc/rc.network");
  Put("/tmp/refuse", "");
  bond.mode = BOND_BALANCE_RR;
  EQUAL(TEBONetLinkAggrSet(&bond), -1);
  EQUAL(TEBONetLinkAggrGet("bond0", &now), 0);
  EQUAL(now.mode, BOND_ACTIVE_BACKUP);
  CHECK(isReached());

  // The caller of a change is killed in the middle, with the interfaces down: the change comes to its end all the same.
  Put("/tmp/network", "");
  bond.mode = BOND_NONE;
  const pid_t caller = fork();
  if (caller == 0) _exit(TEBONetLinkAggrSet(&bond));
  Shell("until grep -q stop /tmp/network; do sleep 0.1; done");
  kill(caller, SIGKILL);
  EQUAL(waitpid(caller, nullptr, 0), caller);
  // A single stop and start in the log shows that the second call did no work of its own: the
  // first change was finished although its caller had been killed.
  EQUAL(TEBONetLinkAggrSet(&bond), 0);  // it waits for the end of the first one, and finds nothing to do
  EQUAL(Text("/tmp/network"), "stop bond0 eth0 eth2\nstart bond0 eth0 eth2\n");
  EQUAL(Address("eth0"), "10.1.0.2");
  CHECK(isReached());
  CHECK(access("/etc/sysconfig/network-scripts/ifcfg-bond0", F_OK) != 0);
}

KERNEL_TEST("a virtual network takes the place of its interface, with its rules, and gives it back") {
  PutHosts();
  Shell(
      "modprobe 8021q; mkdir -p /etc/firewall; ip -n other link add link port name port.10 type vlan id 10; "
      "ip -n other addr add 10.2.0.9/16 dev port.10; ip -n other link set port.10 up");
  // The last line begins with a blank and has a quoted value with two servers. It must arrive
  // whole in the file of lan1.10, without the blank.
  Put(kLan1,
      "DEVICE=lan1\nBOOTPROTO=static\nIPADDR=10.1.0.2\nNETMASK=255.255.0.0\nIPV6INIT=auto\n IPV6DNS=\"fd00::1 "
      "fd00::2\"\n");
  Put("/etc/firewall/lan1.conf", "[ADAPTER_lan1]\n\t policy=1 \n");
  Put("/etc/tc/lan1.conf", "[RULE_00001]\n\tports=ALL::src\n\tenabled=1\n\tprotocol=1\n\tminrate=1\n\tmaxrate=5\n");
  const auto rules = [] { return Shell("cd /etc; ls firewall tc | tr '\\n' ' '"); };
  Shell("/etc/rc.network start lan1");
  NET_CARD_INFO card = Card("10.2.0.2");
  // 4095 is reserved by the standard for virtual networks; 4094 is the highest number one may
  // have.
  EQUAL(TLIBNetVlanCreate("lan1", 4095, &card), -1);
  EQUAL(TLIBNetVlanCreate("none", 10, &card), -1);
  EQUAL(TLIBNetVlanCreate("lan1", 10, &card), 0);
  EQUAL(TLIBNetVlanCreate("lan1", 10, &card), -1);
  EQUAL(Address("lan1.10"), "10.2.0.2");
  EQUAL(Address(), "");
  EQUAL(Shell("ping -c 2 -W 2 10.2.0.9 > /dev/null && echo reached"), "reached\n");
  EQUAL(Text(kLan1), "DEVICE=lan1\nBOOTPROTO=none\nIPV6INIT=off\n");
  EQUAL(rules(), "firewall: lan1.10.conf  tc: lan1.10.conf ");
  EQUAL(Shell("grep DNS /etc/sysconfig/network-scripts/ifcfg-lan1.10"), "IPV6DNS=\"fd00::1 fd00::2\"\n");
  NET_VLAN_INFO *vlans;
  int count;
  EQUAL(TLIBNetVlanEnum(&vlans, &count), 0);
  EQUAL(count, 1);
  EQUAL(Format("%s %s %d", vlans->name, vlans->base, vlans->id), "lan1.10 lan1 10");
  // The list is the caller's to free, in one piece.
  free(vlans);

  // Others come and go, and this one still leads to the gateway.
  Shell("ip route add default via 10.2.0.9");
  EQUAL(TEBONetIPv6ConfSet(IPV6_STATIC, "lan1.10", "fd00:2::2", 64, "fd00:2::9"), 0);
  const auto ways = [] {
    return Shell(
        "ip route show default; ip -6 addr show dev lan1.10 | grep -o fd00:2::2/64; "
        "ip -6 route show default | cut -d' ' -f1-5");
  };
  const std::string before = ways();
  EQUAL(before, "default via 10.2.0.9 dev lan1.10 \nfd00:2::2/64\ndefault via fd00:2::9 dev lan1.10\n");
  card = Card("10.3.0.2");
  EQUAL(TLIBNetVlanCreate("lan1", 20, &card), 0);
  EQUAL(ways(), before);
  EQUAL(TLIBNetVlanRemove("lan1.20"), 0);
  EQUAL(ways(), before);
  // A virtual network can't have longer frames than its base, so 1200 reaches lan1.10 as well and
  // costs it its addresses of IPv6. The kernel doesn't raise its length again by itself; address
  // and route must be back after 1500.
  for (const char *length : {"1200", "1500"})
    EQUAL(TEBONetSetMTUValue(length, "lan1"), 0);  // too short for IPv6 meanwhile
  EQUAL(ways(), before);
  EQUAL(TEBONetIPv6ConfSet(IPV6_AUTO, "lan1.10", nullptr, 0, nullptr), 0);
  // The card is needed again further down, with the address it had before lan1.20 was made.
  card = Card("10.2.0.2");

  EQUAL(TLIBNetVlanRemove("lan1.10"), 0);
  EQUAL(TLIBNetVlanRemove("lan1.10"), -1);
  EQUAL(Address(), "10.2.0.2");
  EQUAL(rules(), "firewall: lan1.conf  tc: lan1.conf ");

  // The rules follow also when the caller is killed; an address that is set meanwhile is not lost.
  Put("/tmp/network", "");
  const pid_t caller = fork();
  if (caller == 0) _exit(TLIBNetVlanCreate("lan1", 10, &card));
  Shell("until grep -q stop /tmp/network; do sleep 0.05; done");
  kill(caller, SIGKILL);
  EQUAL(waitpid(caller, nullptr, 0), caller);
  // This call has to wait for the change that outlived its caller, and then finds the network
  // there. So the error is "present", and the rules have already moved.
  EQUAL(TLIBNetVlanCreate("lan1", 10, &card), -1);
  EQUAL(TLIBCErrGet(), kErrPresent);
  EQUAL(rules(), "firewall: lan1.10.conf  tc: lan1.10.conf ");
  Put("/tmp/network", "");
  const pid_t remover = fork();
  if (remover == 0) _exit(TLIBNetVlanRemove("lan1.10"));
  Shell("until grep -q stop /tmp/network; do sleep 0.05; done");
  card = Card("10.1.0.5");
  EQUAL(TEBONetSetCard1(&card), 0);
  int status;
  EQUAL(waitpid(remover, &status, 0), remover);
  EQUAL(status, 0);
  EQUAL(Address(), "10.1.0.5");
  CHECK(Text(kLan1).find("IPADDR=10.1.0.5\n") != std::string::npos);
}
