#include <fcntl.h>
#include <signal.h>
#include <stdlib.h>
#include <sys/wait.h>
#include <tebosdk/external.h>
#include <termios.h>

#include "tests/emulated.h"
#include "tests/machine/bios_device.h"

namespace {

// Makes /dev/ttyS1 a terminal whose other end the test holds.
int OpenPanel() {
  Put("/etc.defaults/teboinfo.conf", "supportuart2=\"yes\"\n");
  const int panel = posix_openpt(O_RDWR | O_NOCTTY);
  CHECK(panel >= 0 && grantpt(panel) == 0 && unlockpt(panel) == 0);
  const std::string line = ptsname(panel);
  Shell(
      "mkdir /tmp/dev && mount --rbind /dev /tmp/dev && mount -t tmpfs dev /dev && ln -s /tmp/dev/* /dev/ && "
      "ln -sfn /tmp" +
      line + " /dev/ttyS1");
  return panel;
}

std::string Received(int panel) {
  char bytes[16] = {};
  const ssize_t count = read(panel, bytes, sizeof bytes);
  return {bytes, static_cast<size_t>(std::max<ssize_t>(count, 0))};
}

}  // namespace

TEST("the front panel gets the bytes of each control code") {
  const int panel = OpenPanel();
  const struct {
    int code;
    std::string bytes;
  } cases[] = {{0x5205, "LA1"}, {0x4003, "5"}, {0x5101, "@"},
               {0x1108, ";"},   {0x0810, "8"}, {0x5108, std::string(1, '\0')}};
  for (const auto &each : cases) {
    EQUAL(TEBOHWExternalControl(each.code, 0, nullptr), 0);
    EQUAL(Received(panel), each.bytes);
  }
  EQUAL(TEBOHWExternalControl(0x4003, -1, "x"), 0);  // nothing is sent: the next byte is of the next code
  EQUAL(TEBOHWExternalControl(0x5400, 0, nullptr), 0);
  EQUAL(Received(panel), "1");
}

TEST("serial numbers and the hardware's version come from the kernel") {
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_serial", "1230ABC000001\n");
  Put("/proc/sys/kernel/tebo_custom_serial", std::string(40, 'x'));
  char text[40];
  EQUAL(TLIBGetSerialNumber(text, 14), 0);
  EQUAL(text, "1230ABC000001");
  EQUAL(TLIBGetOriginalSerialNumber(text, 13), -1);  // no room for its end
  EQUAL(TLIBCErrGet(), kErrBadParameter);
  EQUAL(text, "");
  EQUAL(TLIBGetCustomSerialNumber(text, sizeof text), 0);
  EQUAL(text, std::string(36, 'x'));
  EQUAL(TLIBGetOriginalCustomSerialNumber(text, sizeof text), 0);

  CHECK(TeboHWVersionGet(text, sizeof text) < 0 && TeboHWRevisionGet(text, sizeof text) < 0);
  Put("/proc/sys/kernel/tebo_hw_version", "ds1-v20-j\n");
  Put("/proc/sys/kernel/tebo_hw_revision", " r2 \n");
  EQUAL(TeboHWVersionGet(text, sizeof text), 0);
  EQUAL(text, "ds1-v20");
  EQUAL(TeboHWRevisionGet(text, sizeof text), 0);
  EQUAL(text, "r2");
  Put("/proc/sys/kernel/tebo_hw_revision", "");
  EQUAL(TeboHWRevisionGet(text, sizeof text), 0);
  EQUAL(text, "");
}

TEST("one power schedule is replaced and the other kept") {
  const SCHEDULE_ENTRY on[] = {{1, 0x3E, 7, 30}, {0, 0x41, 9, 0}}, off[] = {{1, 0x7F, 23, 15}};
  SCHEDULE_ENTRY read[4];
  EQUAL(TEBOAutoPowerConfGet(0, 4, read), 0);  // no schedule at all
  EQUAL(TEBOAutoPowerConfSet(1, 1, off), 1);
  EQUAL(TEBOAutoPowerConfSet(0, 2, on), 3);
  EQUAL(Text("/etc/power_sched.conf"), "[Power On schedule]\n20842270\n4262144\n[Power Off schedule]\n25106191\n");
  EQUAL(TEBOAutoPowerConfGet(1, 4, read), 1);
  CHECK(memcmp(read, off, sizeof off) == 0);
  EQUAL(TEBOAutoPowerConfGet(0, 1, read), 1);
  CHECK(memcmp(read, on, sizeof *on) == 0);
}

TEST("a power schedule that can't be read or written leaves the old one") {
  const SCHEDULE_ENTRY entry = {1, 1, 1, 1};
  if (getenv("FAULT")) {
    printf("%d", TEBOAutoPowerConfSet(1, 1, &entry));
    return;
  }
  EQUAL(TEBOAutoPowerConfSet(0, 1, &entry), 1);
  const std::string old = Text("/etc/power_sched.conf");
  if (!IsEmulated())  // which traces no processes
    EQUAL(Shell("FAULT=1 ASAN_OPTIONS=detect_leaks=0 strace -o /dev/null -P /etc/power_sched.conf -e "
                "inject=read:error=EIO " +
                CaseCommand() +
                " \"external/hardware: a power schedule that can't be read or written leaves the old one\""),
          "-1");
  EQUAL(Text("/etc/power_sched.conf"), old);
  Shell("mount --bind /etc /etc && mount -o remount,ro,bind /etc");
  CHECK(TEBOAutoPowerConfSet(0, 0, nullptr) < 0);
  EQUAL(Text("/etc/power_sched.conf"), old);
}

TEST("buzzer bits are set and cleared, and the daemon is told") {
  Put("/etc/teboinfo.conf", "buzzeroffcfg=\"0x6\"\n");
  Put("/usr/tebo/bin/tebo_hwevd_connector", "#!/bin/sh\necho \"$@\" > /tmp/told\n");
  EQUAL(TEBOBuzzerOffConfigSet(0x4, 0), 0);
  EQUAL(Text("/etc/teboinfo.conf"), "buzzeroffcfg=\"0x2\"\n");
  EQUAL(Text("/tmp/told"), "-signal 49\n");
  EQUAL(TEBOBuzzerOffConfigGet(), 2);
  EQUAL(TEBOBuzzerOffConfigSet(-1, 1), 0);
  EQUAL(TEBOBuzzerOffConfigGet(), -1);
  EQUAL(TEBOBuzzerOffConfigSet(~0x12, 0), 0);
  EQUAL(TEBOBuzzerOffConfigGet(), 0x12);
  EQUAL(TLIBChangeHwevdLight(7), 0);
  EQUAL(Text("/tmp/told"), "-signal 7\n");
  Put("/etc.defaults/teboinfo.conf", "buzzeroffen=\"0x1f\"\n");
  EQUAL(TEBOBuzzerOffEnableBitGet(), 0x1F);
  EQUAL(TEBOBuzzerCurrentBitmapGet(), 0);
  Put("/tmp/buzzerCurrentBitMap", "buzzerCurrentBitMap=\"10\"\n");
  EQUAL(TEBOBuzzerCurrentBitmapGet(), 0x10);
}

TEST("who waits for the hardware daemon keeps nobody from changing a setting") {
  Put("/usr/tebo/bin/tebo_hwevd_connector",
      "#!/bin/sh\ntouch /tmp/asked\nfor i in $(seq 500); do [ -e /tmp/go ] && exit; sleep 0.1; done\nexit 1\n");
  const pid_t waiting = fork();
  if (waiting == 0) _exit(TEBOBuzzerOffConfigSet(1, 1) != 0);
  while (access("/tmp/asked", F_OK) != 0 && waitpid(waiting, nullptr, WNOHANG) == 0) usleep(10000);
  CHECK(TLIBCFileSetKeyValue("/etc/teboinfo.conf", "other", "yes", "%s=\"%s\"\n") > 0);
  Put("/tmp/go", "");
  int status = -1;
  waitpid(waiting, &status, 0);
  EQUAL(status, 0);
}

TEST("the hardware event daemon takes some numbers as signals") {
  EQUAL(TLIBHwevdNotify(15), 0);  // no daemon runs
  static volatile sig_atomic_t received = 0;
  signal(SIGTERM, [](int number) { received = number; });
  Put("/var/run/hwevd.pid", std::to_string(getpid()));
  EQUAL(TLIBHwevdNotify(15), 0);
  EQUAL(received, 15);
}

KERNEL_TEST("the BIOS keeps the power-on schedule in its own time") {
  StartBiosDevice();
  PutBiosAnswer(19, AUTO_POWERON_RECORD{});
  PutBiosAnswer(1, 0);
  setenv("TZ", "IST-5:30", 1);
  const AUTO_POWERON_RECORD local = {1, 1, {{30, 0, 1}}};
  EQUAL(TEBOAutoPoweronHWSet(&local), 0);
  const std::string sent = Text("/tmp/bios/19.sent");
  EQUAL(sent.size(), 308);
  EQUAL(sent.substr(8, 3), std::string("\x00\x13\x40", 3));  // 19:00 on the day before

  Put("/tmp/bios/18", sent);
  AUTO_POWERON_RECORD read;
  EQUAL(TEBOAutoPoweronHWGet(&read), 0);
  CHECK(memcmp(&read, &local, sizeof read) == 0);

  PutBiosAnswer(18, AUTO_POWERON_RECORD{101, 1, {}});  // claims more than it holds
  CHECK(TEBOAutoPoweronHWGet(&read) < 0);

  // The stored schedule: what is not enabled stays out, and the panel hears whether anything is.
  const SCHEDULE_ENTRY stored[] = {{0, 1, 1, 1}, {1, 2, 12, 45}};
  EQUAL(TEBOAutoPowerConfSet(0, 2, stored), 2);
  EQUAL(TEBOAutoPoweronSet(), 0);
  EQUAL(Text("/tmp/bios/19.sent").substr(0, 11), std::string("\1\0\0\0\1\0\0\0\x0F\7\2", 11));
  EQUAL(Text("/tmp/bios/1.sent").substr(0, 2), std::string("\x00\x57", 2));
  EQUAL(TEBOAutoPowerConfSet(0, 1, stored), 1);
  EQUAL(TEBOAutoPoweronSet(), 0);
  EQUAL(Text("/tmp/bios/19.sent"), std::string(308, '\0'));
  EQUAL(Text("/tmp/bios/1.sent").substr(0, 2), "\x01\x57");

  // Whichever process is the last to set it, the BIOS has what is stored.
  for (uint8_t round = 0; round < 6; round++) {
    pid_t setters[2];
    for (uint8_t who = 0; who < 2; who++) {
      setters[who] = fork();
      if (setters[who] != 0) continue;
      const SCHEDULE_ENTRY own = {1, 1, who, round};
      _exit(TEBOAutoPowerConfSet(0, 1, &own) != 1 || TEBOAutoPoweronSet() != 0);
    }
    for (const pid_t setter : setters) {  // the played device is a child, too
      int status = -1;
      waitpid(setter, &status, 0);
      EQUAL(status, 0);
    }
    SCHEDULE_ENTRY last;
    EQUAL(TEBOAutoPowerConfGet(0, 1, &last), 1);
    PutBiosAnswer(18, AUTO_POWERON_RECORD{});
    Shell("cp /tmp/bios/19.sent /tmp/bios/18");
    EQUAL(TEBOAutoPoweronHWGet(&read), 0);
    EQUAL(read.entries[0].hour, last.hour);
  }
}

KERNEL_TEST("BIOS requests carry their records") {
  StartBiosDevice();
  int event = 0;
  EQUAL(TEBOHWGetEvent(&event, 0), 1);
  PutBiosAnswer(2, int32_t{0x1234});
  EQUAL(TEBOHWGetEvent(&event, 5), 0);
  EQUAL(event, 0x1234);

  const int32_t capability[] = {3, 1};
  PutBiosAnswer(23, capability);
  EQUAL(TEBOHWCapabilityGet(3), 1);
  EQUAL(TEBOAutoPoweronSupportGet(), 0);  // the model must offer it, too
  Put("/etc.defaults/teboinfo.conf", "support_auto_poweron=\"yes\"\n");
  EQUAL(TEBOAutoPoweronSupportGet(), 1);
  EQUAL(Text("/tmp/bios/23.sent"), std::string("\3\0\0\0\0\0\0\0", 8));

  PutBiosAnswer(1, 0);
  EQUAL(TEBOHWExternalControl(0x5108, 200, std::string(200, 'x').c_str()), 0);
  EQUAL(Text("/tmp/bios/1.sent").substr(8), std::string(127, 'x') + '\0');

  EQUAL(ExternalIsFindMeSupport(), 0);  // the device refuses to tell the model
  PutBiosAnswer(13, int32_t{7});
  EQUAL(ExternalIsFindMeSupport(), 0);
  PutBiosAnswer(13, int32_t{42});
  EQUAL(ExternalIsFindMeSupport(), 1);
}

KERNEL_TEST("redundant power supplies report their state") {
  StartBiosDevice();
  int first, second;
  const uint8_t single[12] = {0, 0, 1}, redundant[12] = {0, 0, 2};
  const int32_t supplies[] = {0, 5};
  PutBiosAnswer(25, supplies);
  PutBiosAnswer(30, single);
  EQUAL(TEBORedundantPowerStatusGet(&first, &second), -1);
  PutBiosAnswer(30, redundant);
  EQUAL(TEBORedundantPowerStatusGet(&first, &second), 0);
  EQUAL(first, 1);
  EQUAL(second, 0);
}

KERNEL_TEST("the EuP mode is off only while something is to wake the machine") {
  const struct {
    const char *state, *settings, *schedule;
    int value;  // of the register, which begins as 0x81; below 0: not written
  } cases[] = {
      {"2", "eth0_wol_options=\"g\"\n", "", -1},
      {"1", "eth0_wol_options=\"g\"\n", "", 0x81},
      {"1", "eth0_wol_options=\"d\"\n", "[Power On schedule]\n", 0x93},
      {"1", "", "[Power On schedule]\n16777216\n", 0x81},
      {"0", "", "[Power On schedule]\n16777216\n", 0x93},
  };
  StartBiosDevice();
  Put("/etc.defaults/teboinfo.conf", "support_wol=\"yes\"\n");
  const uint8_t eup[] = {4, 0xFA, 0x81};
  PutBiosAnswer(216, eup);
  PutBiosAnswer(217, eup);
  const auto written = [] {
    const auto sent = ReadFile("/tmp/bios/217.sent");
    unlink("/tmp/bios/217.sent");
    return sent ? static_cast<uint8_t>(sent->back()) : -1;
  };
  for (const auto &each : cases) {
    Put("/tmp/bios/218.result", each.state);
    Put("/etc/teboinfo.conf", each.settings);
    Put("/etc/power_sched.conf", each.schedule);
    EQUAL(TEBOModifyEUPStatus(), 0);
    EQUAL(written(), each.value);
  }
  // After a change of wake-on-LAN the same holds, but it is switched off for it in any state.
  EQUAL(TEBOSuperioCheckAllWakeOnLanEnabled(), 0);
  EQUAL(written(), 0x93);
  Put("/tmp/bios/218.result", "2");
  EQUAL(TEBOSuperioCheckAllWakeOnLanEnabled(), 0);
  EQUAL(written(), -1);
  Put("/etc/teboinfo.conf", "eth0_wol_options=\"g\"\n");
  EQUAL(TEBOSuperioCheckAllWakeOnLanEnabled(), 0);
  EQUAL(written(), 0x81);
}
