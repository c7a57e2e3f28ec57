#include <sys/wait.h>
#include <tebosdk/afputil.h>

#include "tests/service/services.h"

TEST("the server for Macs is told its networks and its zone, and nothing else of it changes") {
  PutInit();
  PutService("atalk");
  EQUAL(TLIBServiceStart("atalk", 0), 0);
  Done();
  const std::string host(Trim(Shell("hostname | cut -d. -f1")));
  const std::string rest = " -uamlist uams_dhx2.so -nouservol -port 5548\nTwo -tcp -noddp -uamlist x -nouservol\n";
  Put("/usr/tebo/etc/afpd.conf", "# NAS0 -tcp -ddp -uamlist x -nouservol\nNAS1:AFPServer@Office -tcp -noddp" + rest);
  char zone[36];
  EQUAL(TEBOAppleGetZoneValue(zone, sizeof zone), 0);
  EQUAL(zone, "Office");
  EQUAL(TEBOAppleQueryNetwork(), APPLE_NETWORK_TCP);
  EQUAL(ErrTEBOAppleISetProtocol(APPLE_NETWORK_DDP, APPLE_NETWORK_DDP, 0), 0);
  EQUAL(TEBOAppleQueryNetwork(), APPLE_NETWORK_TCP | APPLE_NETWORK_DDP);
  EQUAL(TEBOAppleNetwork(0), 0);
  EQUAL(Done(), "-atalk ");
  EQUAL(TLIBServiceStart("atalk", 0), 0);
  const std::string init = Text("/sbin/initctl");
  Put("/sbin/initctl", "#!/bin/sh\n[ $1 != stop ] || exit 1\n" + init);
  EQUAL(TEBOAppleNetwork(0), -1);  // it goes on
  EQUAL(TEBOAppleQueryNetwork(), 0);
  Put("/sbin/initctl", init);
  EQUAL(TEBOAppleSetZoneValue("Lab -tcp"), -1);
  EQUAL(TEBOAppleSetZoneValue("Lab"), 0);
  EQUAL(Text("/usr/tebo/etc/afpd.conf"),
        "# NAS0 -tcp -ddp -uamlist x -nouservol\n" + host + ":AFPServer@Lab -notcp -noddp" + rest);
  EQUAL(TEBOAppleClearZoneValue(), 0);
  EQUAL(Text("/usr/tebo/etc/afpd.conf"), "# NAS0 -tcp -ddp -uamlist x -nouservol\n" + host + " -notcp -noddp" + rest);
}

TEST("the zones of the machine's interfaces are listed once each, and compared with the network's") {
  Shell(
      "mount -t sysfs sysfs /sys && ip link add lan1 type veth peer name lan2 && ip link set lan1 up && "
      "ip link set lan2 up");
  Put("/usr/tebo/etc/afpd.conf", "NAS1:AFPServer@Lab -tcp -ddp -uamlist x -nouservol\n");
  Put("/usr/tebo/etc/atalkd.conf", "lan1 -phase 2 -zone \"Office\" -zone Lab\nlan2 -zone Lab -zone\neth7 -zone Far\n");
  Put("/usr/tebo/bin/getzones", "#!/bin/sh\nprintf 'Lab\\nOffice\\n'\n");
  TEBO_APPLE_ZONE *zones = nullptr;
  EQUAL(TEBOAppleZoneGet(nullptr, &zones), 0);
  std::string text;
  for (const TEBO_APPLE_ZONE *zone = zones; zone; zone = zone->next) text += Format("%s=%u ", zone->name, zone->flags);
  TEBOAppleZoneFree(zones);
  EQUAL(text, "Office=4 Lab=1 ");
  EQUAL(TLIBAppleICheck(), 1);
  Put("/usr/tebo/bin/getzones", "#!/bin/sh\necho Office\n");
  Put("/usr/tebo/etc/rc.atalk", "touch /tmp/anew\n");
  EQUAL(TLIBAppleICheck(), 0);
  EQUAL(access("/tmp/anew", F_OK), 0);
}

TEST("a network that doesn't tell its zones changes none, and locks no settings") {
  const std::string server = "NAS1:AFPServer@Lab -tcp -ddp -uamlist x -nouservol\n";
  Put("/usr/tebo/etc/afpd.conf", server);
  Put("/usr/tebo/bin/getzones", "#!/bin/sh\ntouch /tmp/asked\nsleep 1000\n");
  const pid_t asking = fork();
  if (asking == 0) _exit(TLIBAppleICheck() != -1);
  while (access("/tmp/asked", F_OK) != 0 && waitpid(asking, nullptr, WNOHANG) == 0) usleep(10000);
  EQUAL(TLIBCFileLock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 0), 0);
  TLIBCFileUnlock(LOCK_TEBOINFO);
  int status = -1;
  waitpid(asking, &status, 0);
  EQUAL(status, 0);
  EQUAL(Text("/usr/tebo/etc/afpd.conf"), server);
}

TEST("the share for Macs' backups changes only when it is the one that was meant") {
  PutInit();
  PutService("avahi");
  EQUAL(TLIBServiceStart("avahi", 0), 0);
  Done();
  Put("/etc/teboinfo.conf", "");
  char share[64];
  EQUAL(TEBOAFPTimeMachineGet(share, sizeof share), 0);
  EQUAL(TEBOUISetAFP(1, "Backup"), 0);
  EQUAL(TEBOUISetAFP(1, "Backup"), 0);
  // What couldn't be announced isn't set, and a second try does everything.
  const std::string settings = Text("/etc/teboinfo.conf"), init = Text("/sbin/initctl");
  Put("/sbin/initctl", "#!/bin/sh\nexit 1\n");
  EQUAL(TEBOUISetAFP(1, "New"), -1);
  EQUAL(TEBOAFPTimeMachineDel("Backup"), -1);
  EQUAL(Text("/etc/teboinfo.conf"), settings);
  Put("/sbin/initctl", init);
  EQUAL(TEBOAFPTimeMachineSet("Other", "New"), 0);
  EQUAL(TEBOAFPTimeMachineDel("Other"), 0);
  EQUAL(TEBOAFPTimeMachineGet(share, sizeof share), 1);
  EQUAL(share, "Backup");
  CHECK(Text("/etc/teboinfo.conf").find("time_machine_share_map=\"Backup\"") != std::string::npos);
  EQUAL(TEBOAFPTimeMachineDel("BACKUP"), 0);
  EQUAL(TEBOAFPTimeMachineGet(share, sizeof share), 0);
  EQUAL(Done(), "-avahi +avahi -avahi +avahi ");
}
