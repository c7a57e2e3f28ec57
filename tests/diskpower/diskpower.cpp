#include <sys/resource.h>
#include <tebosdk/diskpower.h>

#include "tests/machine/disks.h"
#include "tests/machine/played_disk.h"
#include "tests/test.h"

namespace {

std::string Setting(const char *key) {
  char value[64] = "";
  TLIBCFileGetKeyValue("/etc/teboinfo.conf", key, value, sizeof value, 0);
  return value;
}

}  // namespace

TEST("timers are kept, and the hardware daemon hears of changes alone") {
  Shell("mkdir -p /usr/tebo/bin");
  Put("/etc/teboinfo.conf", "");
  Put("/usr/tebo/bin/tebo_hwevd_connector", "#!/bin/sh\necho $2 >> /tmp/heard\n");
  Shell("chmod 755 /usr/tebo/bin/tebo_hwevd_connector");
  int value;
  EQUAL(TEBODiskGetStandbyTimer(&value, DISK_TIMER_INTERNAL), 0);
  EQUAL(value, 0);
  EQUAL(TEBODiskSetStandbyTimer(20), 0);
  EQUAL(TEBODiskSetStandbyTimer(20), 0);
  EQUAL(TEBODiskSetSleepTimer(30, DISK_TIMER_SATA_DEEP_SLEEP), 0);
  EQUAL(TEBODiskSetSleepTimer(40, DISK_TIMER_EUNIT_DEEP_SLEEP), 0);
  EQUAL(TEBODiskSetAutoPoweroffTimer(50), 0);
  EQUAL(TEBODiskSetSleepTimer(1000, DISK_TIMER_INTERNAL), -1);
  EQUAL(TEBODiskSetSleepTimer(1, 4), -1);
  EQUAL(Text("/tmp/heard"), "43\n51\n52\n63\n");
  EQUAL(TEBODiskGetStandbyTimer(&value, DISK_TIMER_INTERNAL), 0);
  EQUAL(value, 20);
  EQUAL(Setting("eunitdeepsleeptimer"), "40");
  // One that the daemon hasn't heard of isn't set, and a second try tells it.
  const std::string connector = Text("/usr/tebo/bin/tebo_hwevd_connector");
  for (const bool works : {false, true}) {
    Put("/usr/tebo/bin/tebo_hwevd_connector", works ? connector : "#!/bin/sh\nexit 1\n");
    EQUAL(TEBODiskSetStandbyTimer(21), works ? 0 : -1);
    EQUAL(TEBODiskSetAutoPoweroffTimer(51), works ? 0 : -1);
    EQUAL(Setting("standbytimer") + " " + Setting("auto_poweroff_timer"), works ? "21 51" : "20 50");
  }
  CHECK(Text("/tmp/heard").ends_with("63\n43\n63\n"));

  Put("/tmp/victim", "whole\n");  // anybody may have put a link there
  Shell("ln -s /tmp/victim /tmp/standbytime");
  EQUAL(TEBODiskSetUSBStandbyTimer(1440), 0);
  EQUAL(Text("/tmp/standbytime"), "time=1440\n");
  EQUAL(Text("/tmp/victim"), "whole\n");
  EQUAL(TEBODiskSetUSBStandbyTimer(1441), -1);
  EQUAL(TEBODiskGetUSBStandbyTimer(&value), 0);
  EQUAL(value, 1440);

  EQUAL(TEBOSetRCPowerConfig(1), 0);
  EQUAL(Setting("enableRCPower"), "yes");
  EQUAL(TEBOSetRCPowerConfig(2), -1);
  EQUAL(TEBODiskGetFileWCSetting(), 0);
  EQUAL(TEBODiskSetFileWCSetting(1), 0);
  EQUAL(TEBODiskGetFileWCSetting(), 1);
  EQUAL(TEBODiskSetFileWCSetting(0), 0);
  EQUAL(TEBODiskGetFileWCSetting(), 0);
}

TEST("disks that can't be listed are not none") {
  rlimit usual;
  getrlimit(RLIMIT_NOFILE, &usual);
  const rlimit few{32, usual.rlim_max};
  setrlimit(RLIMIT_NOFILE, &few);
  EQUAL(TEBODiskFlushBufferAll(), 0);  // none is the library's here: the machine has no bays
  while (open("/dev/null", O_RDONLY) >= 0) continue;
  EQUAL(TEBODiskFlushBufferAll(), -1);
  EQUAL(TEBODiskSetStandby(), -1);
  EQUAL(TEBODCacheEnableWrite(0), -1);
  EQUAL(TEBODCacheIsWriteEnabled(), 0);
  setrlimit(RLIMIT_NOFILE, &usual);
}

KERNEL_TEST("disks write out what they cache, and rest") {
  PrepareDisks();
  uint8_t state = 0;
  EQUAL(TEBOIDiskCheckPower("/dev/sda", &state), 0);
  EQUAL(state, 0xFF);
  std::string sent;
  PlayDisk([&sent](const uint8_t *registers, uint8_t *) {
    sent += Format("%x %x\n", registers[0], registers[1]);
    return true;
  });
  EQUAL(TEBODiskSetStandbySeconds(6), 0);
  EQUAL(sent, Shell("yes 'e3 2' | head -7"));  // each disk counts by five seconds
  PlayDisk(nullptr);
  EQUAL(TEBODiskSetStandbySeconds(1200), 0);
  EQUAL(TEBODiskSetStandbySeconds(1201), -1);
  EQUAL(TEBODCacheEnableWrite(0), 0);
  EQUAL(TEBODiskWriteCacheGet("/dev/sdb"), 0);
  EQUAL(TEBODCacheIsWriteEnabled(), 0);
  EQUAL(Shell("smartctl -g wcache /dev/sdb | grep -c Disabled"), "1\n");
  EQUAL(TEBODCacheEnableWrite(1), 0);
  EQUAL(TEBODCacheIsWriteEnabled(), 1);
  EQUAL(Setting("diskcache"), "on");
  EQUAL(TEBOIDiskSetDiskStandby("/dev/sda"), 0);
  EQUAL(TEBOIDiskEnterSleep("/dev/sdb"), 0);
  EQUAL(TEBODiskFlushBufferAll(), 0);
  EQUAL(TEBOIDiskFlushBuffer("/dev/null"), -1);

  // The appliance's kernel has more files beside each disk.
  Shell("mount -t tmpfs block /sys/block && mkdir -p /sys/block/sda/device /sys/block/sdb/device");
  Put("/sys/block/sda/device/tebo_spindown", "0\n");
  Put("/sys/block/sdb/device/tebo_spindown", "1\n");
  Put("/sys/block/sda/device/tebo_idle_time", "700\n");
  Put("/sys/block/sdb/device/tebo_idle_time", "3000000000\n");
  Put("/sys/block/sda/device/tebo_deep_sleep_support", "1\n");
  Put("/sys/block/sda/device/tebo_deep_sleep_ctrl", "0\n");
  Put("/sys/block/sdb/device/tebo_deep_sleep_support", "0\n");
  uint32_t idle;
  EQUAL(TEBODiskAllIdleTimerGet(&idle), 0);
  EQUAL(idle, 700);
  EQUAL(TEBODiskIsSpindown("/dev/sdb"), 1);
  EQUAL(TEBODiskIsSpindown("sdc"), -1);
  EQUAL(TEBODiskSetDeepSleep(), 0);
  EQUAL(Text("/sys/block/sda/device/tebo_deep_sleep_ctrl"), "1\n");
  EQUAL(TEBODiskSetStandby(), 0);
}

KERNEL_TEST("a USB disk keeps the machine from deep sleep while a volume of it is in use") {
  PrepareDisks();
  EQUAL(TEBOCheckDeepSleep(), 1);
  Shell("mkdir -p /volumeUSB1 && mount -t tmpfs usb /volumeUSB1");
  EQUAL(TEBOCheckDeepSleep(), 0);
  Shell("umount /volumeUSB1");
}
