/*
 * Checks the firewall library from outside: rule files go in below /etc/firewall or /etc/tc, a
 * library call reads, edits or applies them, and the outcome is read back from iptables, from the
 * files, or by knocking at ports from another network namespace. Each test starts with PutTools,
 * which sets up the tool script and router settings; a later PutTool swaps that script for one
 * that records, fails or hangs. PutRules only writes the rules of "global"; another call must
 * bring them into force. The tests overwrite system paths such as /etc and /sbin and don't put all
 * of them back, so each counts on a fresh system.
 */
#include <sys/wait.h>
#include <tebosdk/daemon.h>
#include <tebosdk/firewall.h>

#include "tests/faults.h"
#include "tests/test.h"

namespace {

// A program in the place of the appliance's tool for the firewall.
void PutTool(const std::string &line) {
  Shell("mkdir -p /usr/tebo/sbin");
  // The line is the whole body of the script, so its exit status becomes that of the tool: "exit
  // 1" makes one that refuses. A second call overwrites the first, which lets a test change tools
  // halfway.
  Put("/usr/tebo/sbin/tebofirewalltool", Format("#!/bin/sh\n%s\n", line.c_str()));
  Shell("chmod 755 /usr/tebo/sbin/tebofirewalltool");
}

// Ours, and a machine that connects networks.
void PutTools() {
  // The program is what follows the last blank, so anything put in front of it is dropped. Without
  // a blank rfind gives npos, and npos + 1 wraps round to 0: the whole command is taken.
  const std::string command = CaseCommand(), program = command.substr(command.rfind(' ') + 1);
  // The shell's output ends with a line break; left in, it would cut the script's command line in
  // two.
  const std::string build(Trim(Shell("realpath $(dirname " + program + ")/..")));
  // ${EMULATOR-} is unquoted, so when it is unset or empty it leaves no argument behind. With exec
  // the tool takes the place of the shell, and its exit status reaches the library unchanged.
  PutTool(Format("LD_LIBRARY_PATH=%s/lib exec ${EMULATOR-} %s/platform/tools/tebofirewalltool \"$@\"", build.c_str(),
                 build.c_str()));
  // A sysfs shows the network devices of the namespace it was mounted from, so a new mount is
  // needed to see the links of the namespace the test runs in.
  Shell("mount -t sysfs sysfs /sys; mkdir -p /usr/tebo/etc/rc.d /etc/firewall");
  // This goes through the installed tool script too, so a later PutTool also changes what happens
  // to traffic rules.
  Put("/usr/tebo/etc/rc.d/S01tc.sh", "#!/bin/sh\nexec /usr/tebo/sbin/tebofirewalltool --traffic \"$@\"\n");
  Shell("chmod 755 /usr/tebo/etc/rc.d/S01tc.sh");
  Put("/etc/teboinfo.conf", "support_net_topology=\"yes\"\nnet_topology=\"router\"\nssh_port=\"22\"\n");
}

// One rule as the tests write it down; its number comes from its place in the list. The first rule
// that matches decides, so a narrow rule has to stand before a wide one.
struct Rule {
  // Ports are service names after "SYS:", numbers and ranges after "SELF:" with an optional ":src"
  // or ":dst", or "ALL". As a destination "ROUTER:" means this machine alone, while "all" also
  // covers what it forwards.
  const char *ports, *source, *destination;
  // Protocol 1 gives lines for tcp, 3 gives one for tcp and one for udp. Mind the sense of allow:
  // 0 lets in (RETURN), 1 keeps out (DROP).
  int protocol, allow;
};
// The rules of "global", in their order.
void PutRules(const std::vector<Rule> &rules, int policy) {
  // The policy decides about what no rule matches: 1 ends the input chain with DROP, 0 and 2 add
  // no such line.
  FILE *file = TEBOFwRuleOpen("/etc/firewall", "global", policy);
  TEBO_FW_RULES record = {};
  for (const Rule &rule : rules) {
    record.id++;
    record.enabled = 1;
    // The record takes a pointer here, not a copy, so the text must live until the rule is
    // written. The two addresses below are copied into arrays of the record.
    record.ports = const_cast<char *>(rule.ports);
    CopyText(record.source, sizeof record.source, rule.source);
    CopyText(record.destination, sizeof record.destination, rule.destination);
    record.protocol = rule.protocol;
    record.allow = rule.allow;
    EQUAL(TEBOFwRuleWrite(file, &record), 0);
  }
  EQUAL(TEBOFwRuleClose("/etc/firewall", file, "global"), 0);
}

// Files of one network each.
void PutCountries(const std::vector<std::string> &codes) {
  // The length has to be given: the text holds zero bytes, and a string made from the bare literal
  // would end at the first one, after a single byte instead of eight.
  for (const std::string &code : codes) Put("/usr/share/xt_geoip/" + code + ".iv4", {"\12\0\0\1\12\0\0\2", 8});
}

// Which ports of some addresses the host "out" can connect to: "1:80" is port 80 of the first one.
std::string Open(const std::string &addresses) {
  // All probes run side by side, since a dropped packet gets no answer and costs the full two
  // seconds. They finish in no fixed order, hence the sort by address and then port. Each hit ends
  // with a blank, the last one too, and nothing open gives an empty text.
  return Shell("{ n=0; for a in " + addresses +
               "; do n=$((n + 1)); for p in 22 80 8005 8011; do (ip netns exec out nc -z -w 2 $a $p && echo $n:$p) & "
               "done; done; wait; } | sort -t: -k1n -k2n | tr '\\n' ' '");
}

// Gives the rules of an adapter as "number:ports ", with "!" after the ports of a rule that keeps
// out. "?" means that the rules couldn't be read, which differs from the empty text for no rules.
std::string PortsOf(const char *adapter = "global") {
  TEBO_FW_ADAPTER_RULES *rules;
  if (TEBOFwRuleGetByAdapter("/etc/firewall", adapter, &rules) < 0) return "?";
  std::string text;
  for (const TEBO_FW_RULES *rule = rules->rules; rule; rule = rule->next)
    text += Format("%d:%s%s ", rule->id, rule->ports, rule->allow ? "!" : "");
  // The text has its own copy of all it needs by now; no rule may be touched after this.
  TEBOFwRulesFreeByAdapter(rules);
  return text;
}

}  // namespace

TEST("another host reaches what the rules allow, and nothing else") {
  PutTools();
  // Open works from the namespace "out", so the hosts must be there before the first probe.
  Shell("tests/firewall/hosts");
  // The range 8010-8000 is turned round and so covers 8005, while 70000 and x are passed over
  // without spoiling the rest of their rule. Policy 1 then shuts whatever no rule has let in.
  PutRules({{"SYS:ssh", "all", "all", 1, 1},
            {"SELF:80,8010-8000,70000,x:dst", "all", "all", 1, 0},
            {"ALL", "10.0.1.2-2001:db8::1", "all", 1, 0},  // nonsense, which would have all refused
            {"ALL", "nobody", "all", 1, 0},
            {"SELF:8011:dst", "10.0.1.0/24", "10.0.2.2", 1, 0}},
           1);
  EQUAL(TEBOFwRuleHup(), 0);
  EQUAL(TEBOFwIsRun(), 1);
  // Port 22 is missing everywhere, because the first rule keeps it out. 8011 answers at the fourth
  // address only, the one destination that the last rule names.
  EQUAL(Open("10.0.1.1 2001:db8:1::1 2001:db8:2::2 10.0.2.2"),
        "1:80 1:8005 2:80 2:8005 3:80 3:8005 4:80 4:8005 4:8011 ");
  // These two ask opposite questions, so one gives 0 where the other gives 1. An answer of -1, as
  // further below, means that it can't be told.
  EQUAL(TEBOFwPortsCheckAllowByAdapter("global", "ssh"), 0);
  EQUAL(TEBOFwPortsCheckDenyByAdapter("global", "ssh"), 1);

  // Over the loopback device this machine reaches its own ports, also those shut to others. A port
  // is printed only if it answers over both IPv4 and IPv6.
  EQUAL(Shell("for p in 22 8011; do nc -z -w 2 127.0.0.1 $p && nc -z -w 2 ::1 $p && echo $p; done"), "22\n8011\n");

  // Here iptables knows no countries, and refuses the whole text: what was in force stays so, also where only the rules for
  // IPv6 are refused, or nobody can tell whether this is a router.
  PutCountries({"DE"});
  // Policy 0 would open all four ports, so it shows at once if the new rules get in after all.
  PutRules({{"ALL", "GEOIP:DE", "all", 1, 0}}, 0);
  EQUAL(TEBOFwRuleHup(), -1);
  EQUAL(Open("10.0.1.1"), "1:80 1:8005 ");
  Shell("mv /usr/share/xt_geoip/DE.iv4 /usr/share/xt_geoip/DE.iv6; truncate -s 32 /usr/share/xt_geoip/DE.iv6");
  // The IPv4 text alone would be accepted here, and with policy 1 it would shut 80 and 8005. That
  // both still answer shows that neither half is put in force without the other.
  PutRules({{"ALL", "GEOIP:DE", "all", 1, 0}, {"SYS:ssh", "10.0.1.2", "all", 1, 0}}, 1);
  EQUAL(TEBOFwRuleHup(), -1);
  EQUAL(Open("10.0.1.1"), "1:80 1:8005 ");
  PutRules({}, 0);
  // A folder under the name of the settings file is there but can't be read as a file, which is
  // not the same as a file without settings.
  Shell("mv /etc/teboinfo.conf /tmp; mkdir /etc/teboinfo.conf");
  EQUAL(TEBOFwRuleHup(), -1);
  EQUAL(Open("10.0.1.1"), "1:80 1:8005 ");
  EQUAL(TEBOFwPortsCheckAllowByAdapter("global", "ssh"), -1);
  Shell("rmdir /etc/teboinfo.conf; mv /tmp/teboinfo.conf /etc");
  // So it is when the machine starts, before the bridge is there.
  Shell("iptables -F; ip link del lbr0");
  EQUAL(TEBOFwRuleHup(), 0);
  // The rules on disk are empty with policy 0 and would open four ports. Only two answer, so the
  // rules accepted last are back, although the call gives 0.
  EQUAL(Open("10.0.1.1"), "1:80 1:8005 ");
  Shell("ip link add lbr0 type bridge");

  PutRules({}, 0);
  Shell("cp /etc/firewall_rules.dump /etc/firewall_rules.dump.new");  // a killed process has left a draft
  EQUAL(TEBOFwRuleHup(), 0);
  // With the bridge there again, the empty rules count at last, and the leftover draft has not
  // stood in their way.
  EQUAL(Open("10.0.1.1"), "1:22 1:80 1:8005 1:8011 ");
  Put("/etc/teboinfo.conf", "");
  EQUAL(TEBOFwPortsCheckAllowByAdapter("global", "ssh"), 1);  // this machine is no router
}

TEST("who is kept out of a service stays out when it gets another port") {
  PutTools();
  Shell("tests/firewall/hosts");
  PutRules({{"SYS:ssh,chat", "all", "all", 1, 1}}, 0);
  // Installs the same service anew with another port. The rule names the service and not the port,
  // so it has to follow.
  const auto install = [](const char *port) {
    Put("/tmp/chat.sc", Format("[chat]\ntitle=\"Chat\"\ndesc=\"Talk\"\ndst.ports=\"%s/tcp\"\n", port));
    EQUAL(TEBOServiceConfInstall("/tmp/chat.sc", SERVICE_PORT_PACKAGES), 0);
  };
  install("80");
  // Nothing in this test calls TEBOFwRuleHup: installing a service or moving ssh has to bring the
  // rules into force by itself.
  EQUAL(Open("10.0.1.1"), "1:8005 1:8011 ");
  install("8005");
  // Port 80 is open again and 8005 shut: the old port is given back, not just the new one added.
  EQUAL(Open("10.0.1.1"), "1:80 1:8011 ");
  EQUAL(TEBOServiceSSHPortSet(8011), 0);
  EQUAL(Open("10.0.1.1"), "1:80 ");  // files are still sent by port 22
}

TEST("services and the firewall agree on ports, however little room the system disk has left") {
  PutTools();
  // A small tmpfs takes the place of /etc so that it can be filled up. It is built below /tmp and
  // moved afterwards, since the copy still needs the old /etc. The bind mount puts the service
  // files on the same small disk.
  Shell(
      "ip link add lbr0 type bridge; mkdir /tmp/etc; mount -t tmpfs -o size=12m etc /tmp/etc; cp -a /etc/. /tmp/etc; "
      "mount --move /tmp/etc /etc; mkdir -p /etc/own.d /usr/local/etc/services.d; "
      "mount --bind /etc/own.d /usr/local/etc/services.d");
  const std::string settings = Text("/etc/teboinfo.conf") + "sftpPort=\"8005\"\nrsync_sshd_port=\"8005\"\n";
  // The rounds leave 0, 4096, 8192 and 12288 bytes free, so that the room runs out at different
  // steps of a change.
  for (int blocks = 0; blocks < 4; blocks++) {
    Put("/etc/teboinfo.conf", settings);
    Put("/etc/ssh/tebo_sshd_config", "Port 22\n");
    Put("/usr/local/etc/services.d/chat.sc", "[chat]\ntitle=a\ndesc=a\ndst.ports=80/tcp\n");
    PutRules({{"SYS:ssh,chat", "all", "all", 1, 1}}, 0);
    EQUAL(TEBOFwRuleHup(), 0);
    // Reading /dev/zero has no end, so cat stops only by failing on the full disk, and that
    // failure starts truncate, which gives back the wanted number of blocks.
    Shell(Format("cat /dev/zero > /etc/full 2> /dev/null || truncate -s -%d /etc/full", blocks * 4096));
    TEBO_SSH_CONF conf = {.port = 2300};
    // Either change may succeed or fail. What counts is that its return value, the settings file
    // and iptables all tell the same story afterwards.
    const bool isSet = TEBOServiceSSHConfSet(&conf) == 0;
    TEBO_SERVICE_CONF_PORT *ports = nullptr;
    EQUAL(TEBOServiceConfPortsGet("8011/tcp", SERVICE_PORT_DESTINATION, &ports), 0);
    const bool hasMoved = TEBOServiceConfSectionPortSet(SERVICE_PORT_PACKAGES, "chat.sc", "chat", ports) == 0;
    TEBOServiceConfPortsFree(ports);
    const std::string ssh = isSet ? "2300" : "22", chat = hasMoved ? "8011" : "80";
    EQUAL(Text("/etc/ssh/tebo_sshd_config"), "Port " + ssh + "\n");
    CHECK(Text("/usr/local/etc/services.d/chat.sc").ends_with("=" + chat + "/tcp\n"));
    // The 8005 in the middle comes from the two settings added above. If both changes are refused,
    // the line has to read 22,8005,80.
    EQUAL(Shell("iptables -S INPUT_FIREWALL | grep -o 'dports .* -j'"),
          Format("dports %s,8005,%s -j\n", ssh.c_str(), chat.c_str()));
    // Without this the next round couldn't write its files back.
    Shell("rm /etc/full");
  }
}

TEST("a router whose rules a crash has taken is as open as before, or shut") {
  PutTools();
  Shell("ip link add lbr0 type bridge");
  const std::string settings = Text("/etc/teboinfo.conf"), wall = "/etc/firewall/global.conf";
  // Acts like a new start: all chains are emptied and then removed, in this order, as iptables
  // deletes no chain that still has rules. The result holds the lines for port 80 and the closing
  // DROP, first for IPv4, then for IPv6. Lines with a D right before -j are left out, so the
  // closing one shows as "L -j DROP", from the end of INPUT_FIREWALL.
  const auto restart = [] {
    Shell("for t in iptables ip6tables; do $t -F; $t -X; done");
    TEBOFwRestart();
    return Shell(
        "for t in iptables ip6tables; do $t -S INPUT_FIREWALL | grep -o -e '--dport 80.*' -e '[^D] -j DROP'; done");
  };
  const std::string last = "--dport 80 -j RETURN\nL -j DROP\n", shut = "L -j DROP\n";
  // A file may come out of a crash empty, or with its length but zeros for contents. Both are
  // tried on the rules and on the settings.
  for (const std::string &left : {std::string(), std::string(4096, '\0')})
    for (const std::string &lost : {wall, std::string("/etc/teboinfo.conf")}) {
      PutRules({{"SELF:80:dst", "all", "all", 1, 0}}, 1);
      Put("/etc/teboinfo.conf", settings);
      // This start with good files is needed first: it leaves the accepted text to which the next
      // one falls back.
      EQUAL(restart(), last + last);
      Put(lost, left);
      EQUAL(restart(), last + last);
    }
  Put("/etc/teboinfo.conf", settings);
  for (const char *dump : {"rm /etc/firewall_rules.dump /etc/firewall_6_rules.dump", ": > /etc/firewall_rules.dump"}) {
    Put(wall, "");
    Shell(dump);
    // With neither rules nor a usable last text, port 80 is gone from both families and only DROP
    // remains.
    EQUAL(restart(), shut + shut);
  }
  // Moved, it would let everybody in; a rule that is added would be the only one.
  Put(wall, std::string(4096, '\0'));
  EQUAL(TEBOFwChangeInterface("/etc/firewall", "global", "eth0"), -1);
  CHECK(access("/etc/firewall/eth0.conf", F_OK) != 0);
  Put(wall, "");
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ssh", 0, 0, FW_PORTS_SERVICE), -1);
  EQUAL(Text(wall), "");
  // A file that states its policy but has no rules is a valid one, unlike an empty file, so the
  // same insertion now succeeds.
  const TEBO_FW_ADAPTER_RULES none = {.policy = 1};
  EQUAL(TEBOFwRuleDump2File("/etc/firewall", "global", &none), 0);
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ssh", 0, 0, FW_PORTS_SERVICE), 0);
}

// Nobody knows countries here, as on a machine that has just started and lacks the module.
TEST("a router whose rules are all refused when it starts lets nobody in whom they kept out") {
  PutTools();
  Shell("tests/firewall/hosts");
  PutCountries({"DE"});
  // For IPv4 the first two rules can't be loaded. 80 stays shut, as nobody can tell who may use
  // it, and so does 8005: the third rule would let in those whom the first keeps out. DE has no
  // file for IPv6, so there the first rule keeps nobody out and 8005 is open.
  PutRules({{"SELF:8005:dst", "GEOIP:DE", "all", 1, 1},
            {"SELF:80:dst", "GEOIP:DE", "all", 1, 0},
            {"SELF:22,8005:dst", "all", "all", 1, 0}},
           1);
  const TEBO_FW_DUMP_FILES last = {"/etc/firewall_rules.dump", "/etc/firewall_6_rules.dump", 0};
  // Overwrites the last accepted text with one that iptables refuses as well, so that there is
  // nothing to fall back on.
  CHECK(TEBOFwRulesDump("/etc/firewall", &last) > 0);
  EQUAL(TEBOFwRuleHup(), -1);
  EQUAL(Open("10.0.1.1 2001:db8:1::1"), "1:22 2:22 2:8005 ");

  // It has rules now: they stay, also when nobody takes the last text any more and the new one would keep everybody out.
  PutRules({{"ALL", "GEOIP:DE", "all", 1, 1}, {"SELF:22,80:dst", "all", "all", 1, 0}}, 1);
  EQUAL(TEBOFwRuleHup(), -1);
  // Port 80, which the new rules would open, stays shut: the rules from before are untouched.
  EQUAL(Open("10.0.1.1"), "1:22 ");
}

TEST("a router that starts is shut, also when iptables fails for a moment") {
  PutTools();
  Shell("ip link add lbr0 type bridge; mkdir /sbin/real");
  PutCountries({"DE"});
  std::string ports = "SELF:30000";  // more than iptables-restore reads before it refuses the first rule
  // Only every second port is listed, so no two of them could be joined to a range. From 30000 to
  // 39998 that makes 5000 entries.
  for (int port = 30002; port < 40000; port += 2) ports += "," + std::to_string(port);
  PutRules({{"SELF:80:dst", "GEOIP:DE", "all", 1, 0},
            {ports.c_str(), "all", "all", 1, 0},
            {"SELF:22:dst", "all", "all", 1, 0}},
           1);
  // Each third call fails, from one that is told on.
  for (const std::string program : {"iptables", "ip6tables", "iptables-restore", "ip6tables-restore"}) {
    Shell("mv /sbin/" + program + " /sbin/real");
    // Each call adds one byte to /tmp/calls, so the size of that file is the number of calls,
    // shared by all four programs. With "1" in /tmp/failing, calls 1, 4, 7 and so on fail with
    // status 4; with "none" the comparison never matches and all go through.
    Put("/sbin/" + program,
        "#!/bin/sh\necho >> /tmp/calls\n[ $(($(stat -c %s /tmp/calls) % 3)) != $(cat /tmp/failing) ] || exit 4\n"
        "exec /sbin/real/${0##*/} \"$@\"\n");
    Shell("chmod 755 /sbin/" + program);
  }
  for (const char *failing : {"none", "1"}) {
    // Cleans up with the real programs, as calls through the wrappers would be counted and might
    // fail.
    Shell("rm -f /tmp/calls; for t in iptables ip6tables; do /sbin/real/$t -F; /sbin/real/$t -X; done");
    Put("/tmp/failing", failing);
    EQUAL(TEBOFwRuleHup(), -1);  // the rule for a country is refused each time
    // The chain alone would do nothing, so its jump from INPUT is looked at too. Port 22, which
    // depends on no country, has to be open in both families.
    EQUAL(
        Shell("for t in /sbin/real/iptables /sbin/real/ip6tables; do $t -S INPUT | tail -n 1; "
              "$t -S INPUT_FIREWALL | grep -e '--dport 22 ' -e '[^D] -j DROP'; done"),
        "-A INPUT -j INPUT_FIREWALL\n-A INPUT_FIREWALL -p tcp -m tcp --dport 22 -j RETURN\n-A INPUT_FIREWALL -j DROP\n"
        "-A INPUT -j INPUT_FIREWALL\n-A INPUT_FIREWALL -p tcp -m tcp --dport 22 -j RETURN\n-A INPUT_FIREWALL -j "
        "DROP\n");
  }
}

TEST("the rules stay in force while several reload them") {
  PutTools();
  // A restore that takes half a second longer leaves time for a second reload to come in between.
  Shell("ip link add lbr0 type bridge; mv /sbin/iptables-restore /sbin/iptables-restore.real");
  // The real program picks its task from the name it is called by, so it must get its old name
  // although its file has a new one. Only bash has exec -a, hence the sed below.
  Put("/sbin/iptables-restore", "#!/bin/sh\nsleep 0.5\nexec -a iptables-restore iptables-restore.real \"$@\"\n");
  Shell("sed -i s,/bin/sh,/bin/bash, /sbin/iptables-restore; chmod 755 /sbin/iptables-restore");
  PutRules({{"SYS:ssh", "all", "all", 1, 0}}, 1);
  const pid_t other = fork();
  if (other == 0) _exit(TEBOFwRuleHup() != 0);
  Shell("until pgrep -f iptables-restore; do sleep 0.01; done");
  EQUAL(TEBOFwRuleHup(), 0);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  // Just the two finished dumps are left, and no draft of either reload.
  EQUAL(Shell("ls /etc | grep dump"), "firewall_6_rules.dump\nfirewall_rules.dump\n");  // for the next start
  // The closing DROP is the last line of the chain, so finding it there means that the chain is
  // complete.
  EQUAL(Shell("for t in iptables ip6tables; do $t -S INPUT_FIREWALL | tail -n 1; done"),
        "-A INPUT_FIREWALL -j DROP\n-A INPUT_FIREWALL -j DROP\n");
}

TEST("who may share Windows files gets at no other port, whatever port he sends from") {
  PutTools();
  Shell("tests/firewall/hosts");
  // Gives the ports, of 138 and 9000, at which a datagram from source port 137 arrives. UDP has no
  // end of connection, so timeout stops the listeners, and a file that isn't empty marks an
  // arrival.
  const auto reached = [] {
    return Shell(
        "rm -f /tmp/got.*; for p in 138 9000; do timeout 3 nc -u -l $p > /tmp/got.$p & done; sleep 0.5; "
        "for p in 138 9000; do echo x | timeout 1 ip netns exec out nc -u -p 137 -w 1 10.0.1.1 $p; done; wait; "
        "cd /tmp; find got.* -size +0 | tr '\\n' ' '");
  };
  PutRules({{"SYS:cifs", "all", "all", 1, 0}}, 1);
  EQUAL(TEBOFwRuleHup(), 0);
  EQUAL(reached(), "got.138 ");
  PutRules({{"SYS:cifs", "all", "all", 1, 1}}, 0);
  EQUAL(TEBOFwRuleHup(), 0);
  // Policy 0 leaves port 9000 open in itself. It gets nothing here because whoever is kept out of
  // the service is also kept out when he sends from one of its ports.
  EQUAL(reached(), "");
}

TEST("rules become lines for iptables, each for its own kind of address") {
  PutTools();
  Shell("ip link add lbr0 type bridge");
  PutRules({{"SYS:ssh", "all", "all", 1, 0},
            {"SELF:22,80:src", "10.0.0.0/8", "ROUTER:", 3, 1},
            {"ALL", "2001:db8::/32", "2001:db8::5", 1, 0},
            {"ALL", "10.0.0.1", "2001:db8::5", 1, 0}},
           1);
  // Appends copies that are switched off and have ALL as their ports. Were enabled=0 overlooked,
  // lines without ports would turn up in the texts below.
  Shell(
      "sed 's/enabled=1/enabled=0/; s/=SYS.*/=ALL/' /etc/firewall/global.conf | sed -n 3,10p >> "
      "/etc/firewall/global.conf");
  const TEBO_FW_DUMP_FILES files = {"/tmp/v4", "/tmp/v6", 0};
  const auto lines = [](const char *file) { return Shell(Format("sed '1,/#global/d' %s | tr -s ' '", file)); };
  // Six fits the rules as they go to the two files: ssh in both, the second only in v4, the third
  // only in v6, and the policy in both, 2 + 1 + 1 + 2. The fourth mixes the two kinds of address
  // and goes nowhere.
  EQUAL(TEBOFwRulesDump("/etc/firewall", &files), 6);
  EQUAL(lines("/tmp/v4"),
        "-A FORWARD_FIREWALL -p tcp --dport 22 -j RETURN \n"
        "-A INPUT_FIREWALL -p tcp --dport 22 -j RETURN \n"
        "-A INPUT_FIREWALL -s 10.0.0.0/8 -p tcp -m multiport --sports 22,80 -j DROP \n"
        "-A INPUT_FIREWALL -s 10.0.0.0/8 -p udp -m multiport --sports 22,80 -j DROP \n"
        "-A INPUT_FIREWALL -j DROP \n-A FORWARD_FIREWALL -j RETURN \nCOMMIT\n");
  // ICMPv6 has to pass before the closing DROP, as IPv6 finds its neighbours and learns packet
  // sizes by it.
  EQUAL(lines("/tmp/v6"),
        "-A FORWARD_FIREWALL -p tcp --dport 22 -j RETURN \n"
        "-A INPUT_FIREWALL -p tcp --dport 22 -j RETURN \n"
        "-A FORWARD_FIREWALL -s 2001:db8::/32 -d 2001:db8::5 -j RETURN \n"
        "-A FORWARD_FIREWALL -p icmpv6 -j RETURN \n-A INPUT_FIREWALL -p icmpv6 -j RETURN \n"
        "-A INPUT_FIREWALL -j DROP \n-A FORWARD_FIREWALL -j DROP \nCOMMIT\n");
  // What this machine itself has asked for comes in, and it finds its neighbours.
  EQUAL(Shell("grep -c ESTABLISHED /tmp/v4; grep -c 'icmpv6-type\\|dport 546\\|ESTABLISHED' /tmp/v6"), "2\n19\n");
  Put("/usr/local/etc/services.d/vpn.sc",
      "[vpn_server_pptp]\ntitle=\"x\"\ndesc=\"x\"\ndst.ports=\"1723/tcp\"\n"
      "[vpn_server_ipsec]\ntitle=\"x\"\ndesc=\"x\"\ndst.ports=\"500,4500/udp\"\n");
  // A VPN needs more than its ports: PPTP carries its data in GRE, protocol 47, and IPsec in ESP
  // and AH, 50 and 51. Keeping out the services must shut these as well.
  PutRules({{"SYS:vpn_server_ipsec,vpn_server_pptp", "all", "ROUTER:", 1, 1}}, 0);
  EQUAL(TEBOFwRulesDump("/etc/firewall", &files), 4);
  for (const char *file : {"/tmp/v4", "/tmp/v6"})
    EQUAL(Shell(Format("tr -s ' ' < %s | grep -o -e '-p [0-9].*'", file)),
          "-p 47 -j DROP \n-p 50 -j DROP \n-p 51 -j DROP \n");
  // Without rules only policy 1 gives lines, one in each file.
  for (const auto &[policy, count] : {std::pair(1, 2), std::pair(0, 0), std::pair(2, 0)}) {
    PutRules({}, policy);
    EQUAL(TEBOFwRulesDump("/etc/firewall", &files), count);
  }
}

TEST("a country is known by its file, and a line has no more of them than iptables takes") {
  PutTools();
  Shell("ip link add lbr0 type bridge");
  // XX never gets a file. ZZ gets one of 27 bytes, which is no whole number of eight-byte entries.
  // Neither may reach the text, where it could have all of it refused.
  std::string source = "GEOIP:XX,ZZ";
  for (char letter = 'A'; letter <= 'P'; letter++) {
    PutCountries({std::string("A") + letter});
    source += std::string(",A") + letter;
  }
  Put("/usr/share/xt_geoip/ZZ.iv4", "cut off when it was written");
  // Policy 2 adds no closing DROP, so the DROP lines found below come from these two rules. The
  // range is written backwards and has to be turned round.
  PutRules({{"ALL", source.c_str(), "ROUTER:", 1, 1}, {"ALL", "10.0.0.9-10.0.0.1", "ROUTER:", 1, 1}}, 2);
  const TEBO_FW_DUMP_FILES files = {"/tmp/v4", "/tmp/v6", 1};
  // Rules are counted, not lines: 16 countries need two lines, 15 codes and then AP, yet they are
  // one rule.
  EQUAL(TEBOFwRulesDump("/etc/firewall", &files), 2);
  EQUAL(Shell("grep DROP /tmp/v4 | grep -v state | tr -s ' '"),
        "-A INPUT_FIREWALL -m geoip --src-cc AA,AB,AC,AD,AE,AF,AG,AH,AI,AJ,AK,AL,AM,AN,AO -j DROP \n"
        "-A INPUT_FIREWALL -m geoip --src-cc AP -j DROP \n"
        "-A INPUT_FIREWALL -m iprange --src-range 10.0.0.1-10.0.0.9 -j DROP \n");
  // The last member of files, 1 here and 0 in the other tests, asks for the IPv4 text alone.
  CHECK(access("/tmp/v6", F_OK) != 0);
}

TEST("whatever interrupts a change, the rules are the old or the new ones, and the next change succeeds") {
  PutTools();
  // Keeps a copy of the rules as the tool last saw them, so that they can be compared with those
  // on disk.
  PutTool("cat /etc/firewall/*.conf > /tmp/in-force");
  PutRules({{"SYS:ssh", "all", "all", 1, 0}}, 1);
  // With a second adapter a change has to alter two files, and a state in which only one of them
  // is new would be noticed.
  Shell("sed s/global/eth0/ /etc/firewall/global.conf > /etc/firewall/eth0.conf; mkdir /etc/tc");
  EQUAL(TEBOFwRuleHup(), 0);
  const std::string old = Shell("cat /etc/firewall/*.conf");
  // A null adapter stands for all of them.
  const auto edit = [] { return TEBOFwRuleServInsertByAdapter(nullptr, "afp", 1, 1, FW_PORTS_SERVICE) == 0; };
  for (const Fault fault : {kKilled, kRefused})
    SpoilEachWrite(
        fault, edit,
        [&](bool ended, bool result) {
          const std::string now = Shell("cat /etc/firewall/*.conf"), inForce = Text("/tmp/in-force");
          const bool isOld = now == old;
          CHECK(isOld || PortsOf("global") + PortsOf("eth0") == "1:SYS:afp 2:SYS:ssh 1:SYS:afp 2:SYS:ssh ");
          // Only work that came to its end has given an answer to hold it to. True goes with the
          // new rules and false with the old ones, and the tool must have seen the same. After a
          // kill the tool may lag behind.
          if (ended) CHECK(result == !isOld && inForce == now);
          // Shows that the next change succeeds after the fault, and also brings back the old
          // rules from which the next try starts.
          EQUAL(TEBOFwServRemoveByAdapter(nullptr, "afp", 1), 0);
          EQUAL(Text("/tmp/in-force"), old);
          EQUAL(Shell("ls /etc | grep firewall"), "firewall\n");
        },
        20);

  // Two at once: each builds on what the other one has done.
  const auto insertTen = [] {
    // The call stands before isDone, so one failure doesn't keep the rest from being tried.
    bool isDone = true;
    for (int i = 0; i < 10; i++)
      isDone = TEBOFwRuleServInsertByAdapter("global", "ipp", 1, 0, FW_PORTS_SERVICE) == 0 && isDone;
    return isDone;
  };
  const pid_t other = fork();
  if (other == 0) _exit(!insertTen());
  CHECK(insertTen());
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  // One rule for ssh and ten from each process. Had one of them written over the other's work,
  // there would be fewer.
  EQUAL(TEBOFwRuleCountGet("/etc/firewall", "global"), 21);
  PutRules(std::vector<Rule>(99, {"ALL", "all", "all", 1, 0}), 1);
  // This makes the hundredth rule, which is the last that fits; the next one is refused.
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ipp", 1, 0, FW_PORTS_SERVICE), 0);
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ipp", 1, 0, FW_PORTS_SERVICE), -1);
  EQUAL(TLIBCErrGet(), kErrPermission);

  TEBO_FW_TC_RULE rule = {};
  char ports[] = "ALL::src";
  rule.ports = ports;
  // Writes 99 rules and stops at the first failure, in which case the file is not put in place by
  // TEBOFwTcRuleClose.
  const auto write = [&] {
    FILE *file = TEBOFwTcRuleOpen("/etc/tc", "eth1");
    bool isWritten = file;
    for (rule.id = 1; isWritten && rule.id < 100; rule.id++) isWritten = TEBOFwTcRuleWrite(file, &rule) == 0;
    return isWritten && TEBOFwTcRuleClose("/etc/tc", file, "eth1") == 0;
  };
  for (const Fault fault : {kKilled, kRefused}) {
    Shell("rm -f /etc/tc/*");
    SpoilEachWrite(
        fault, write,
        [](bool ended, bool result) {
          TEBO_FW_TC_ADAPTER_RULES *rules;
          const int count = TEBOFwTcRuleGetByAdapter("/etc/tc", "eth1", &rules);
          TEBOFwTcRulesFreeByAdapter(rules);
          // All rules or none, never a part. None is wrong only if the work ended and claimed
          // success.
          CHECK(count == 99 || (count == 0 && !(ended && result)));
          // The next try must start without the file, or an old one would pass for its result.
          Shell("rm -f /etc/tc/eth1.conf");
        },
        1);
  }
}

TEST("rules for services join, part and go") {
  PutTools();
  // This tool agrees to everything, so from here on only the contents of the files matter.
  PutTool("exit 0");
  PutRules({{"SYS:ssh,ftp", "all", "all", 1, 0}}, 1);
  EQUAL(TLIBFwRuleReserveServInsert("global", "afp", 1, 0), 0);
  EQUAL(PortsOf(), "1:RESERVED:afp 2:SYS:ssh,ftp ");
  // Here afp is in the rule already, so only ipp is added to it.
  EQUAL(TLIBFwRuleReserveServInsert("global", "ipp,afp", 1, 0), 0);
  EQUAL(PortsOf(), "1:RESERVED:afp,ipp 2:SYS:ssh,ftp ");
  EQUAL(TLIBFwRuleReserveServInsert("global", "afp", 0, 0), 0);  // kept out now: it must not join those let in
  EQUAL(PortsOf(), "1:RESERVED:afp! 2:RESERVED:ipp 3:SYS:ssh,ftp ");
  EQUAL(TEBOFwRuleServInsertByAdapter(nullptr, "lpr", 1, 1, FW_PORTS_SERVICE), 0);
  EQUAL(TLIBFwServCheckExist("lpr"), 1);
  // Names are compared whole: the lpr rule doesn't count for lp.
  EQUAL(TLIBFwServCheckExist("lp"), 0);
  EQUAL(TLIBFwServRemoveRec("ipp"), 0);
  EQUAL(TLIBFwServRemoveRec("ssh"), 0);
  // Without ipp its rule is empty and goes, while ssh only leaves the rule that it shared with
  // ftp.
  EQUAL(PortsOf(), "1:SYS:lpr 2:RESERVED:afp! 3:SYS:ftp ");
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "nothing", 1, 0, FW_PORTS_SERVICE), -1);
  // Neither has a port now.
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ftp,http", 0, 0, FW_PORTS_SERVICE), -1);
  EQUAL(TLIBFwRuleReserveServInsert("global", "https", 0, 0), -1);
  // An adapter's name becomes part of a file name, so one that leads out of the folder is refused.
  EQUAL(TEBOFwRuleServInsertByAdapter("../x", "ftp", 1, 0, FW_PORTS_SERVICE), -1);

  // What has no definition at this moment, or can't be understood, keeps its place.
  const std::string rule3 = "[RULE_00003]\n\tports=SYS:chat\n", unknown = "[NEWS]\n\tkey=value\n";
  Put("/etc/firewall/eth0.conf",
      "[ADAPTER_eth0]\n\t policy=1 \n[RULE_00001]\n\tports=SYS:chat\n\tenabled=1\n"
      "\tsource=all\n\tprotocol=1\n\tallow=1\n" +
          unknown + rule3 +
          "[RULE_00004]\n\tports=RESERVED:chat,ftp\n"
          "\tenabled=1\n\tsource=all\n\tprotocol=1\n\tallow=0\n");
  // Lists the ports of the rules and the unknown section in the order of the file, so that a
  // change of place shows too.
  const auto kept = [] { return Shell("sed -n 's/^.ports=//p;/NEWS/,/key/p' /etc/firewall/eth0.conf | tr '\\n' ' '"); };
  EQUAL(TEBOFwRuleServInsertByAdapter("eth0", "lpr", 1, 0, FW_PORTS_SERVICE), 0);
  EQUAL(kept(), "SYS:lpr SYS:chat [NEWS] \tkey=value SYS:chat RESERVED:chat,ftp ");
  EQUAL(TLIBFwRuleReserveServInsert("eth0", "ipp", 1, 0), 0);
  EQUAL(TLIBFwRuleReserveServInsert("eth0", "afp", 1, 0), 0);
  EQUAL(kept(), "RESERVED:ipp,afp SYS:lpr SYS:chat [NEWS] \tkey=value SYS:chat RESERVED:chat,ftp ");
  // Two rules have been put before it, so rule 3 is now 5. Its missing settings have not been
  // filled in.
  EQUAL(Shell("grep -A1 RULE_00005 /etc/firewall/eth0.conf"), "[RULE_00005]\n\tports=SYS:chat\n");
  EQUAL(TEBOFwServRemoveByAdapter("eth0", "chat", 0), 0);
  // The whole rule for chat is gone and chat has left the one shared with ftp, but the rule that
  // can't be understood keeps its chat.
  EQUAL(kept(), "RESERVED:ipp,afp SYS:lpr [NEWS] \tkey=value SYS:chat RESERVED:ftp ");
  Shell("rm /etc/firewall/eth0.conf");

  // A rule for one host stays one for that host, and its name adds no rule.
  TEBO_FW_RULES rule = {};
  char ports[] = "ALL";
  rule.id = 9, rule.enabled = 1, rule.ports = ports, rule.protocol = 1;
  CopyText(rule.source, sizeof rule.source, "all");
  CopyText(rule.destination, sizeof rule.destination, "10.0.2.2");
  EQUAL(TEBOFwRuleInsertByAdapter("global", &rule, 0), 0);
  CHECK(Text("/etc/firewall/global.conf").find("destination=10.0.2.2") != std::string::npos);
  // Written as it is, the line break in this name would begin a new section in the file.
  CopyText(rule.name, sizeof rule.name, "a\n[RULE_00009]");
  EQUAL(TEBOFwRuleInsertByAdapter("global", &rule, 0), -1);
  *rule.name = '\0';
  // What could not be in force is no rule: whoever is to be kept out would still get in.
  for (const char *nowhere : {"10.0.1.02", "10.0.0.0/33", "2001:db8::1", "GEOIP:ZZ"}) {
    // In turn: an octet with a leading zero, a prefix longer than 32 bits, an IPv6 source for an
    // IPv4 destination, and a country without a file.
    CopyText(rule.source, sizeof rule.source, nowhere);
    EQUAL(TEBOFwRuleInsertByAdapter("global", &rule, 0), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
  CopyText(rule.source, sizeof rule.source, "all");
  // A new rule is refused for one bad port, even beside a good one such as 80. In a file that is
  // read, by contrast, bad ports are passed over.
  for (const char *none : {"SELF:99999:dst", "SELF:80,x:src", "SYS:"}) {
    std::string text = none;
    // The rule only points into text, which lives for one round of the loop.
    rule.ports = text.data();
    EQUAL(TEBOFwRuleInsertByAdapter("global", &rule, 0), -1);
  }
  EQUAL(TEBOFwChangeInterface("/etc/firewall", "global", "eth0.10"), 0);
  CHECK(Text("/etc/firewall/eth0.10.conf").starts_with("[ADAPTER_eth0.10]\n"));
  // The rule was inserted with number 9 but has become 4: numbers follow the order in the file.
  EQUAL(PortsOf("eth0.10"), "1:SYS:lpr 2:RESERVED:afp! 3:SYS:ftp 4:ALL ");
  EQUAL(access("/etc/firewall/global.conf", F_OK), -1);
}

TEST("a refused change of the firewall leaves the old rules in force") {
  PutTools();
  PutRules({{"SYS:ssh", "all", "all", 1, 0}}, 0);
  PutTool("exit 1");
  Shell("mkdir /etc/firewall.tmp; touch /etc/firewall.tmp/old.conf");
  const std::string old = Text("/etc/firewall/global.conf");
  EQUAL(TEBOFwReset(), -1);
  EQUAL(Text("/etc/firewall/global.conf"), old);
  // The leftover folder is gone as well, although the reset has failed.
  EQUAL(Shell("ls /etc | grep firewall"), "firewall\n");
  Shell("mv /etc/firewall /etc/firewall.tmp");  // an older version was cut off here
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "afp", 1, 0, FW_PORTS_SERVICE), 0);
  // The ssh rule is still there, so the rules were taken back from the folder left under the other
  // name.
  EQUAL(PortsOf(), "1:SYS:afp 2:SYS:ssh ");

  // The tool may fail when a part is in force, and the copy in which the rules change may be half a copy.
  PutTool("cat /etc/firewall/global.conf > /tmp/in-force; exit 1");
  const std::string both = Text("/etc/firewall/global.conf");
  EQUAL(TEBOFwReset(), -1);
  // The failing tool has already seen the changed rules, so it has to be run once more with the
  // old ones.
  EQUAL(Text("/tmp/in-force"), both);
  PutTool("exit 0");
  // This cp makes the target folder and then fails, which leaves a copy without any rules. It must
  // not replace the real folder.
  Shell("mv /bin/cp /tmp/cp; printf '#!/bin/sh\\nmkdir $3; exit 1\\n' > /bin/cp; chmod 755 /bin/cp");
  EQUAL(TEBOFwRuleServInsertByAdapter("global", "ftp", 1, 1, FW_PORTS_SERVICE), -1);
  EQUAL(Text("/etc/firewall/global.conf"), both);
  Shell("mv /tmp/cp /bin/cp");
  EQUAL(TEBOFwReset(), 0);
  // Three lines are the policy and the two rules: a reset keeps the rules but switches them off.
  EQUAL(Shell("grep -c 'policy=1\\|enabled=0' /etc/firewall/global.conf"), "3\n");
}

TEST("limits for the dialled connection hold for the one that is up, wherever their file is loaded") {
  PutTools();
  Put("/etc/teboinfo.conf", "");
  Put("/etc/ppp/tebo_pppoe.conf", "[2]\n\tpppoe_enable=yes\n[3]\n\tpppoe_enable=yes\n");
  // Both connections are enabled, but only number 3 is reported as up, on ppp7. The rules in
  // pppoe.conf must therefore name ppp7.
  Put("/usr/sbin/pppoe-status", "#!/bin/sh\n[ $1 = /etc/ppp/pppoe_3.conf ] && echo 'ppp7 Link encap:Point-to-Point'\n");
  Put("/etc/tc/pppoe.conf", "[RULE_00001]\n\tports=ALL::src\n\tenabled=1\n\tprotocol=1\n\tminrate=1\n\tmaxrate=500\n");
  Shell("chmod 755 /usr/sbin/pppoe-status; ip tuntap add dev ppp7 mode tun; ip link set ppp7 up");
  const TEBO_FW_TC_DUMP_FILES files = {"/tmp/v4", nullptr, "/tmp/script"};
  EQUAL(TEBOFwTcRulesDump("/etc/tc", &files), 1);
  EQUAL(
      Shell("grep -c 'tc class add dev ppp7' /tmp/script; iptables-restore /tmp/v4; iptables -t mangle -S POSTROUTING"),
      "2\n-P POSTROUTING ACCEPT\n-A POSTROUTING -j TC_POSTROUTING\n");
  EQUAL(Shell("iptables -t mangle -S TC_POSTROUTING | grep -c 'o ppp7.*MARK'"), "1\n");
}

KERNEL_TEST("traffic is limited as the rules say") {
  PutTools();
  Put("/etc/teboinfo.conf", "");
  Shell(
      "mkdir -p /etc/tc /run/netns; ip netns add other; ip link add eth1 type veth peer name peer netns other && "
      "ip addr add 10.0.0.1/24 dev eth1 && ip link set eth1 up && ip -n other addr add 10.0.0.9/24 dev peer && "
      "ip -n other link set peer up");
  FILE *file = TEBOFwTcRuleOpen("/etc/tc", "eth1");
  TEBO_FW_TC_RULE rule = {};
  // As the lines below show, a service with ":dest" is matched by source port on the way out,
  // while plain numbers with ":dest" are matched by destination port.
  const struct {
    const char *ports, *source;
    int minrate, maxrate;
  } rules[] = {{"SYS:cifs:dest", "all", 0, 1000},
               {"SELF:80,200-100:dest", "10.0.0.9", 5, 0},
               {"ALL::src", "2001:db8::1", 1, 500}};
  for (const auto &each : rules) {
    rule.id++;
    rule.enabled = 1;
    rule.ports = const_cast<char *>(each.ports);
    CopyText(rule.source, sizeof rule.source, each.source);
    rule.protocol = 1;
    rule.minrate = each.minrate;
    rule.maxrate = each.maxrate;
    EQUAL(TEBOFwTcRuleWrite(file, &rule), 0);
  }
  EQUAL(TEBOFwTcRuleClose("/etc/tc", file, "eth1"), 0);
  Shell("iptables -t mangle -A POSTROUTING -p tcp --dport 9 -j RETURN");  // another program's
  EQUAL(TEBOFwTcRuleHup(), 0);
  EQUAL(TEBOFwTcIsRun(), 1);
  // The mark is 100 plus the number of the rule: 0x65 is 101 and 0x66 is 102. The third rule has
  // an IPv6 address and so is missing here. RETURN after each mark keeps a later rule from
  // changing it.
  EQUAL(Shell("iptables -t mangle -S TC_POSTROUTING"),
        "-N TC_POSTROUTING\n"
        "-A TC_POSTROUTING -o eth1 -p tcp -m multiport --sports 137,138,139,445 -j MARK --set-xmark 0x65/0xffffffff\n"
        "-A TC_POSTROUTING -o eth1 -p tcp -m multiport --sports 137,138,139,445 -j RETURN\n"
        "-A TC_POSTROUTING -d 10.0.0.9/32 -o eth1 -p tcp -m multiport --dports 80,100:200 -j MARK --set-xmark "
        "0x66/0xffffffff\n"
        "-A TC_POSTROUTING -d 10.0.0.9/32 -o eth1 -p tcp -m multiport --dports 80,100:200 -j RETURN\n");
  EQUAL(Shell("iptables -t mangle -S POSTROUTING | grep -c 'dport 9'"), "1\n");
  EQUAL(Shell("ip6tables -t mangle -S TC_POSTROUTING | grep -c 2001:db8::1"), "2\n");
  EQUAL(Shell("tc class show dev eth1 | grep -c 'class htb 1[0-9]:10[123]'"), "3\n");
  Shell("(ip netns exec other nc -l 7000 > /dev/null &); sleep 1");
  const time_t start = time(nullptr);  // three megabytes at one a second
  // Sent from port 445, the data falls under the first rule and its limit. Two seconds are asked
  // for instead of three, as the clock counts whole seconds and a burst may go out at once.
  Shell("head -c 3M /dev/zero | nc -N -p 445 10.0.0.9 7000");
  CHECK(time(nullptr) - start >= 2);

  Shell("sed -i 's/maxrate=500/maxrate=4294000/' /etc/tc/eth1.conf");
  EQUAL(TEBOFwTcRuleHup(), -2);
  EQUAL(Shell("tc class show dev eth1 | grep -c 'class htb 1[0-9]:10[123]'"), "3\n");  // the old limits stay
  // Loading the rules again must not add a second jump to the chain.
  EQUAL(Shell("iptables -t mangle -S POSTROUTING | grep -c TC_"), "1\n");
  Shell("sed -i s/SYS:cifs/SYS:chat/ /etc/tc/eth1.conf");  // it has no definition now
  TEBOFwTcReset();
  EQUAL(TEBOFwTcIsRun(), 0);
  // All three are switched off, also the one whose service is not known.
  EQUAL(Shell("grep -c enabled=0 /etc/tc/eth1.conf"), "3\n");
}

TEST("a tool that never answers holds up no change of the firewall for long") {
  PutTools();
  PutTool("exec sleep 1000");
  Shell("mv /usr/bin/timeout /tmp");
  // The wrapper drops the caller's first two arguments and sets its own limits: a request to stop
  // after one second, and a kill one second later.
  Put("/usr/bin/timeout", "#!/bin/sh\nshift 2\nexec /tmp/timeout -k 1 1 \"$@\"\n");  // less patient
  PutRules({{"SYS:ssh", "all", "all", 1, 0}}, 1);
  EQUAL(TEBOFwReset(), -1);
}

TEST("rules that are written stay while others are edited") {
  PutTools();
  PutRules({{"SYS:ssh", "all", "all", 1, 0}}, 1);
  Shell("sed s/global/eth0/ /etc/firewall/global.conf > /etc/firewall/eth0.conf");
  // An editor has made its copy of the folder, and goes on when the rules are there.
  Shell("mv /bin/cp /tmp/cp");
  // Copies as usual, then reports it and waits a second. In that second the rules of "global" are
  // written anew.
  Put("/bin/cp", "#!/bin/sh\n/tmp/cp \"$@\"\ntouch /tmp/copied\nsleep 1\n");
  const pid_t other = fork();
  if (other == 0) _exit(TEBOFwServRemoveByAdapter("eth0", "ftp", 0) != 0);
  while (access("/tmp/copied", F_OK) != 0) usleep(1000);
  PutRules({{"SYS:afp", "all", "all", 1, 0}}, 1);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  // If the editor put back its whole copy of the folder, the older SYS:ssh would be here again.
  EQUAL(PortsOf(), "1:SYS:afp ");
}
