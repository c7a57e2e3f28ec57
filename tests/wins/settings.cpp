/*
 * Sets the WINS server, workgroup and other Samba keys through the library, then checks them in up
 * to three ways: the library's own getters, the exact text of the configuration file, and what
 * testparm takes from it. The tests put real files in place first, and the WINS test needs live
 * network links too. Steps within a test build on one another, because a call starts from the file
 * that the previous one left. Refused values are followed by a check that the old state still
 * holds.
 */
#include <sys/wait.h>
#include <tebosdk/domainjoin.h>
#include <tebosdk/wins.h>

#include "tests/faults.h"
#include "tests/wins/domain.h"

TEST("the WINS server is set by hand or follows DHCP") {
  // A veth end reports "up" only once both ends are up, and the kernel does this with a delay,
  // hence the wait loop.
  Shell(
      "mount -t sysfs sysfs /sys && ip link add lan1 type veth peer name lan2 && ip link set lan1 up && "
      "ip link set lan2 up && until grep up /sys/class/net/lan2/operstate; do sleep 0.01; done");
  const std::string scripts = "/etc/sysconfig/network-scripts/ifcfg-";
  Put(scripts + "lan1", "BOOTPROTO=static\n");
  Put(scripts + "lan2", "BOOTPROTO=dhcp\n");
  Put("/etc/dhcpc/dhcpcd-lan1.info", "WINSSERVERS=\"10.0.0.9\"\n");
  const auto offer = [](const char *servers) {
    Put("/etc/dhcpc/dhcpcd-lan2.info", std::string("WINSSERVERS=\"") + servers + "\"\n");
  };
  const auto state = [] {
    char server[64], source[16];
    EQUAL(TEBOWinsGet(server, sizeof server), 0);
    CHECK(TLIBCFileGetKeyValue(kSettings, "wins", source, sizeof source, 0) > 0);
    return std::string(source) + ' ' + server;
  };
  Put(kSamba, "[global]\n\t# old=1\n\tworkgroup=LAB\n[data]\n\tpath=/d\n");
  Put(kSettings, "wins=\"none\"\n");
  offer("10.0.0.1 10.0.0.2");
  // An empty server means follow DHCP, and the first of the two offered addresses is taken.
  EQUAL(TEBOWinsSet(""), 0);
  EQUAL(state(), "dhcp 10.0.0.1");
  // Typing in the very address that DHCP offers keeps the source at "dhcp", so a later offer can
  // still replace it.
  EQUAL(TEBOWinsSet("10.0.0.1"), 0);
  EQUAL(state(), "dhcp 10.0.0.1");
  offer("10.0.0.2");
  EQUAL(TEBOWinCheckWINS(), 0);
  EQUAL(state(), "dhcp 10.0.0.2");
  Shell("ip link set lan1 down; ip link set lan2 down");
  EQUAL(TEBOWinCheckWINS(), 0);  // no network: it may come back
  // The line break would start a second line in Samba's file and bring in a key of its own.
  EQUAL(TEBOWinsSet("10.0.0.7\n\troot preexec=x"), -1);
  EQUAL(TEBOWinsSet(std::string(256, '1').c_str()), -1);  // nobody could read it back
  EQUAL(state(), "dhcp 10.0.0.2");
  Shell("ip link set lan1 up; ip link set lan2 up");
  EQUAL(TEBOWinsSet("10.0.0.7"), 0);
  EQUAL(state(), "manual 10.0.0.7");
  EQUAL(TEBOWinCheckWINS(), 0);
  EQUAL(state(), "manual 10.0.0.7");
  offer("");
  EQUAL(TEBOWinsSet(""), 0);
  EQUAL(state(), "none ");
  // Taking the server away removes its whole line, so the file is back to its first text, byte for
  // byte.
  EQUAL(Text(kSamba), "[global]\n\t# old=1\n\tworkgroup=LAB\n[data]\n\tpath=/d\n");

  // After a spoiled try the next one succeeds, and the server stays.
  const struct {
    const char *server, *source, *wanted;
  } changes[] = {{"10.0.0.7", "dhcp", "manual 10.0.0.7"}, {"", "manual", "none "}};
  // Both cases rely on the empty offer made above: with an address in it, setting "" would end in
  // "dhcp" and not in "none".
  for (const auto &change : changes)
    for (const Fault fault : {kKilled, kRefused}) {
      // Runs before the first spoiled try and again after each recovery, so that a try doesn't
      // start from files the previous one has already changed.
      const auto begin = [&] {
        Put(kSamba, "[global]\n\twins server=10.0.0.1\n");
        Put(kSettings, Format("wins=\"%s\"\n", change.source));
      };
      begin();
      SpoilEachWrite(
          fault, [&] { return TEBOWinsSet(change.server) == 0; },
          [&](bool, bool) {
            EQUAL(TEBOWinsSet(change.server), 0);
            EQUAL(TEBOWinCheckWINS(), 0);
            EQUAL(state(), change.wanted);
            begin();
          },
          2);
    }
}

TEST("the workgroup is set, and bad names are known") {
  Put(kSamba, "[global]\n\tsecurity=user\n");
  char name[32];
  // A missing workgroup is no error: the call succeeds and gives an empty name.
  EQUAL(TEBOWorkgroupGet(name, sizeof name), 0);
  EQUAL(name, "");
  EQUAL(TEBOWorkgroupSet("MY LAB"), 0);
  EQUAL(TEBOWorkgroupGet(name, sizeof name), 0);
  EQUAL(name, "MY LAB");
  EQUAL(TEBOWorkgroupSet("A\n\troot preexec=x"), -1);
  EQUAL(Text(kSamba), "[global]\n\tsecurity=user\n\tworkgroup=MY LAB\n");
  // Spaces inside a name and UTF-8 bytes are fine; spaces at either end, control characters,
  // brackets, backslash and asterisk are not.
  for (const char *good : {"LAB", "MY LAB", "b\xc3\xbcro", "a.b-c_d!"}) EQUAL(BlTLIBIsWorkGroupName(good), 1);
  for (const char *bad : {"", " LAB", "LAB ", "L*B", "L\tB", "L\\B", "L\x7f", "[L]"})
    EQUAL(BlTLIBIsWorkGroupName(bad), 0);
}

TEST("what the domain is called, and other keys, are written where Samba reads them") {
  Put(kSamba, "[global]\n\t;security=share\n\tsecurity=user\n\tworkgroup=LAB\n[data]\n\tpath=/d\n");
  WIN_ADS_VALUES values{"ads", "LAB.TEST", ""};
  // No terminating zero is left in the field, so it must be read by its size: exactly 128 letters
  // are expected in the file.
  memset(values.workgroup, 'L', sizeof values.workgroup);  // filled to the brim
  EQUAL(WINIResetADSRelatedValues(0, &values), 0);
  EQUAL(TEBOWinsIsJoined(), 0);
  EQUAL(WINIResetADSRelatedValues(1, &values), 1);
  // The active security line is replaced where it stands, the one commented out stays, and the new
  // realm goes to the end of [global], before [data].
  EQUAL(Text(kSamba), "[global]\n\t;security=share\n\tsecurity=ads\n\tworkgroup=" + std::string(128, 'L') +
                          "\n\trealm=LAB.TEST\n[data]\n\tpath=/d\n");
  EQUAL(TEBOWinsSetSectionKey("global", "log level", "3"), 0);
  EQUAL(TEBOWinsSetSectionKey("global", "log level", "3\n\troot preexec=x"), -1);
  EQUAL(Shell("grep -c -e 'log level = 3' -e preexec /usr/tebo/etc/smb.conf"), "1\n");
}

TEST("the WINS server is set also when it was another one a moment ago") {
  Put(kSamba, "[global]\n\twins server=10.0.0.5\n");
  Put(kSettings, "wins=\"manual\"\n");
  constexpr unsigned kNames = 0x80;
  EQUAL(TLIBCFileLock(kNames | TLIBC_LOCK_EXCLUSIVE, 5), 0);
  const pid_t other = fork();
  if (other == 0) _exit(TEBOWinsSet("10.0.0.5") != 0);
  sleep(1);  // it waits for the lock
  Put(kSamba, "[global]\n\twins server=10.0.0.6\n");
  TLIBCFileUnlock(kNames);
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  char server[64];
  EQUAL(TEBOWinsGet(server, sizeof server), 0);
  EQUAL(server, "10.0.0.5");
}

TEST("whom an administrator has shut out by hand stays out, whatever else is set in Samba's configuration") {
  // Compares what Samba understands, not the text. The two names set below are filtered out
  // because they are meant to change.
  const auto meaning = [] {
    return Shell("testparm -s /usr/tebo/etc/smb.conf 2> /dev/null | sed '1d; /workgroup\\|netbios name/d'");
  };
  Put("/etc/one.conf", "hosts deny = 10.1.\n");
  Put("/etc/two.conf", "server string = box\n");
  // These spellings are easy to misread line by line. In the last one, [x] continues the hosts
  // deny value and opens no section, [ Globals ] is [global] again, and the missing final line
  // break must not glue a new key to "Bad User".
  for (const char *lines :
       {"\tinvalid users = \"john smith\" \"eve adams\"\n", "\thosts deny = 10.1. \\\n\t\t10.2.\n",
        "\tinclude = /etc/one.conf\n\tinclude = /etc/two.conf\n", "\t# no \\\n\tHosts  Deny=10.1. \\\n",
        "\thosts deny = 10.1.\n\t\\\n[printers]\n\tpath = /tmp\n",
        "\thosts deny = 10.1. \\\n[x]\n[ Globals ]\n\tmap to guest = Bad User"}) {
    // Samba ignores case and spaces in key names, so both lines set the workgroup and the later
    // one counts. Changing just the first would leave OLDER in force.
    Put(kSamba, std::string("[Global]\n\tWork Group = OLD\n\tworkgroup = OLDER\n") + lines);
    const std::string before = meaning();
    EQUAL(TEBOWorkgroupSet("NEW"), 0);
    EQUAL(TEBOWinsSetSectionKey("global", "netbios name", "BOX"), 0);
    EQUAL(TEBOWinsSetSectionKey("global", "netbios name", "BOX\\"), -1);  // would go on in the next line
    EQUAL(meaning(), before);
    for (const char *key : {"workgroup", "netbios name"})
      EQUAL(Shell(Format("testparm -s --parameter-name='%s' %s 2> /dev/null", key, kSamba)),
            strcmp(key, "workgroup") == 0 ? "NEW\n" : "BOX\n");
    char name[32];
    EQUAL(TEBOWorkgroupGet(name, sizeof name), 0);
    EQUAL(name, "NEW");
  }
}

TEST("what is set is in force behind a file that an administrator has included, and nothing else comes into force") {
  const auto inForce = [](const char *key) {
    return Shell(Format("testparm -s --parameter-name='%s' %s 2> /dev/null", key, kSamba));
  };
  Put(kSettings, "wins=\"none\"\n");
  Put("/etc/own.conf", "[own]\n\tpath = /tmp\n");
  // The included file ends inside [own], so "guest ok" after it belongs to [own], although it
  // seems to stand in [global]. A key added there would land in [own] too.
  Put(kSamba, "[global]\n\tworkgroup = LAB\n\tinclude = /etc/own.conf\n\tguest ok = yes\n\n# Homes\n[home]\n");
  EQUAL(TEBOWorkgroupSet("NEW"), 0);
  // The second round must replace the keys that the first one added, not add them again.
  for (const char *server : {"10.0.0.1", "10.0.0.2"}) {
    EQUAL(TEBOWinsSet(server), 0);
    EQUAL(TEBOWinsSetSectionKey("global", "hosts deny", "10.1."), 0);
    EQUAL(inForce("workgroup") + inForce("wins server") + inForce("hosts deny") + inForce("guest ok"),
          Format("NEW\n%s\n10.1.\nNo\n", server));
  }
  // The workgroup stands before the include and is changed in place. The new keys need a reopened
  // [global], placed after "guest ok" so that this line doesn't become global.
  EQUAL(Text(kSamba),
        "[global]\n\tworkgroup=NEW\n\tinclude = /etc/own.conf\n\tguest ok = yes\n[global]\n\twins server=10.0.0.2\n"
        "\thosts deny = 10.1.\n\n# Homes\n[home]\n");
  EQUAL(TEBOWinsSetSectionKey("global", "security", "DOMAIN"), 0);
  EQUAL(TEBOWinsIsJoined(), 1);
  WIN_JOIN_INFO info{};
  info.user = info.password = "admin";
  EQUAL(TEBOWinDelMachineAcc(&info, kSamba), 1);  // who leaves the domain finds that it was one
  // Now there is no workgroup line to replace, so a new one has to take effect despite the
  // include.
  Put(kSamba, "[global]\n\tinclude = /etc/own.conf\n[home]\n");
  EQUAL(TEBOWorkgroupSet("NEW"), 0);
  EQUAL(inForce("workgroup"), "NEW\n");
}
