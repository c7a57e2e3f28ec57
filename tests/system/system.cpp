#include <signal.h>
#include <sys/time.h>
#include <sys/wait.h>
#include <tebosdk/system.h>

#include "base/deadline.h"
#include "tests/emulated.h"
#include "tests/machine/bios_device.h"

static void PutRunlevel(const char *runlevel) { Put("/sbin/runlevel", Format("#!/bin/sh\necho 'N %s'\n", runlevel)); }

TEST("the boot step follows the start-up and the runlevel") {
  PutRunlevel("2");
  EQUAL(TEBOSystemGetBootStep(), 4);
  EQUAL(TEBOSystemSetBootStep(2), 0);
  EQUAL(TEBOSystemGetBootStep(), 2);
  Put("/var/tmp/startapple", "");
  EQUAL(TEBOSystemGetBootStep(), 1);
  PutRunlevel("6");
  EQUAL(TEBOSystemGetBootStep(), 5);
  CHECK(TEBOSystemSetBootStep(5) < 0);
  Put("/tmp/boot_seq.tmp", "STEP=\"9\"\n");
  PutRunlevel("S");
  EQUAL(TEBOSystemGetBootStep(), 3);
  // What others put there first is neither believed nor followed.
  Shell("cp /etc/passwd /tmp/passwd; ln -sf /etc/passwd /tmp/boot_seq.tmp; ln -s /etc/new /tmp/ups_safe_shutdown");
  EQUAL(TEBOSystemSetBootStep(2), 0);
  EQUAL(TEBOSystemGetBootStep(), 1);
  EQUAL(TLIBSystemSafeShutdownSet(1), 0);
  Shell("cmp /etc/passwd /tmp/passwd; [ ! -e /etc/new ]");
  Shell("chown nobody /tmp/boot_seq.tmp");
  EQUAL(TEBOSystemGetBootStep(), 3);
}

TEST("a power-off runs its tool once, unless the system upgrades or goes down already") {
  for (const char *tool : {"poweroff", "reboot", "telinit"})
    Put(Format("/sbin/%s.new", tool), Format("#!/bin/sh\necho %s \"$@\" >> /tmp/done\nsleep 9\n", tool));
  Shell("cd /sbin && for t in poweroff reboot telinit; do rm -f $t; mv $t.new $t; done; touch /tmp/done");
  const auto run = [](int mode, bool isDone = true) {
    TLIBSysInit(mode);
    for (Deadline end(isDone ? 30 : 1); Text("/tmp/done").empty() && end.Sleep();) continue;
    const std::string done = Text("/tmp/done");
    Shell(": > /tmp/done");
    return done;
  };
  PutRunlevel("2");
  EQUAL(run(TLIB_SYS_POWEROFF), "poweroff\n");
  EQUAL(run(TLIB_SYS_FAST_REBOOT), "reboot\n");
  EQUAL(access("/tmp/.KexecReboot", F_OK), 0);
  EQUAL(run(3, false), "");
  const int upgrade = TLIBSysUpgradeLock();
  CHECK(upgrade >= 0);
  if (fork() == 0) _exit(TLIBSysIsUpgrade() == 1 ? 0 : 1);
  int status = 1;
  wait(&status);
  EQUAL(status, 0);
  EQUAL(run(TLIB_SYS_REBOOT, false), "");
  EQUAL(TLIBSysUpgradeUnlock(upgrade), 1);
  EQUAL(TLIBSysIsUpgrade(), 0);
  PutRunlevel("6");
  EQUAL(run(TLIB_SYS_REBOOT, false), "");
  TLIBSystemSafeShutdownSet(1);  // the UPS asks for it: now the runlevel is changed
  EQUAL(run(TLIB_SYS_POWEROFF), "telinit 0\n");
  EQUAL(TLIBSystemIsSafeShutdown(), 0);
}

TEST("who asks whether the system upgrades keeps nobody from a power-off") {
  PutRunlevel("2");
  Shell("rm -f /sbin/poweroff");
  Put("/sbin/poweroff", "#!/bin/sh\necho >> /tmp/done\n");
  Put("/tmp/done", "");
  EQUAL(TLIBSysUpgradeUnlock(TLIBSysUpgradeLock()), 1);
  const pid_t asker = fork();
  if (asker == 0)
    for (;;) TLIBSysIsUpgrade();
  constexpr int kTimes = 50;
  for (int i = 0; i < kTimes; i++) EQUAL(TLIBSysIsUpgrade(), 0);
  for (int i = 0; i < kTimes; i++) TLIBSysInit(TLIB_SYS_POWEROFF);
  for (int i = 0; i < 1000 && Text("/tmp/done").size() < kTimes; i++) usleep(10'000);
  kill(asker, SIGKILL);
  EQUAL(Text("/tmp/done").size(), kTimes);
}

TEST("what speaks against a power-off is told") {
  EQUAL(TEBOSystemCheckPoweroffFeasibility(), 0);
  Put("/tmp/enc.share.lock", "");
  EQUAL(TEBOSystemCheckPoweroffFeasibility(), -1);
  EQUAL(TLIBCErrGet(), kErrEncryptedShare);
  Put("/tmp/diskerasingpid", Format("/dev/sda=%d\n", getpid()));
  unlink("/tmp/enc.share.lock");
  EQUAL(TLIBSysCheckSpaceBusy(), 1);
  EQUAL(TLIBCErrGet(), kErrSecureErase);
  // A task of a living process counts, unless it is harmless; one of a dead process is forgotten.
  Put("/tmp/space/space_building_999999_1", "build_task=1\n");
  Put(Format("/tmp/space/space_building_%d_1", getpid()), "build_task=4\n");
  TLIBSysCheckSpaceBusy();
  EQUAL(TLIBCErrGet(), kErrSecureErase);
  EQUAL(access("/tmp/space/space_building_999999_1", F_OK), -1);
  Shell("chown nobody /tmp/diskerasingpid; touch /tmp/enc.share.lock; chown nobody /tmp/enc.share.lock");
  EQUAL(TLIBSysCheckSpaceBusy(), 0);  // anybody's word
  Put(Format("/tmp/space/space_building_%d_2", getpid()), "build_task=1\n");
  EQUAL(TLIBSysCheckSpaceBusy(), 1);
  EQUAL(TLIBCErrGet(), kErrSpaceBuilding);
}

TEST("running tasks are listed before a soft power-off") {
  for (const char *script : {"BackupPowerOff.sh", "LunBackupPowerOff.sh"})
    Put(Format("/usr/libexec/power_off/%s", script), "#!/bin/sh\n");
  PTLIBSZLIST running = TLIBCSzListAlloc(4);
  TLIBCSzListPush(&running, "mine");
  EQUAL(TEBOSystemCheckSoftPoweroffFeasibility(&running), 1);
  Put("/usr/libexec/power_off/LunBackupPowerOff.sh", "#!/bin/sh\nexit 1\n");
  Put("/tmp/.UpgradePGSQLDatabase", "");
  EQUAL(TEBOSystemCheckSoftPoweroffFeasibility(&running), 3);
  EQUAL(running->items[1], "service:pgsql_upgrade:Database Upgrade Task");
  EQUAL(running->items[2], "service:backup_task:Backup Task");
  // Another one who asks at the same time is no task.
  TLIBCSzListRemoveAll(running);
  unlink("/tmp/.UpgradePGSQLDatabase");
  Put("/usr/libexec/power_off/LunBackupPowerOff.sh",
      "#!/bin/sh\nmkdir /tmp/asked || exit 0\nuntil [ -e /tmp/told ]; do sleep 0.1; done\n");
  const pid_t other = fork();
  if (other == 0) _exit(TEBOSystemCheckSoftPoweroffFeasibility(&running));
  while (access("/tmp/asked", F_OK) != 0) usleep(1000);
  EQUAL(TEBOSystemCheckSoftPoweroffFeasibility(&running), 0);
  Put("/tmp/told", "");
  int status;
  EQUAL(waitpid(other, &status, 0), other);
  EQUAL(status, 0);
  TLIBCSzListFree(running);
}

TEST("a component's word names its failed units") {
  uint32_t word = 5;
  EQUAL(TEBOSysStatusAdd(&word, 5, 1, 3), 0);
  EQUAL(word, 0x885);
  EQUAL(TEBOSysStatusAdd(&word, 5, 1, 1), 0);
  EQUAL(TEBOSysStatusAdd(&word, 5, 0, 3), 0);
  EQUAL(word, 0x285);
  uint8_t units[32];
  EQUAL(TEBOSysStatusBitOnGet(units, 32, word), 0);
  EQUAL(units[1], 1);
  EQUAL(units[3], 0);
  EQUAL(TEBOSysStatusAdd(&word, 5, 0, 1), 0);
  EQUAL(word, 5);
  const uint32_t words[] = {0x12, 0x885, 0, 0, 0, 0};
  EQUAL(TEBOIsComponentFail(words, 5, &word), 1);
  EQUAL(TEBOIsComponentFail(words, 0x12, &word), 0);
  EQUAL(TEBOIsComponentFail(words, 7, &word), -1);
}

KERNEL_TEST("the BIOS keeps the components' words") {
  StartBiosDevice();
  EQUAL(TEBOCheckModule("cuse"), 1);  // by which this test plays the device
  EQUAL(TEBOCheckModule("cus"), 0);
  uint32_t word = 0, read[6];
  EQUAL(TEBOSysStatusCompLookUp(nullptr, 5, &word), -1);  // the BIOS does not answer
  const uint32_t words[] = {0x12, 0x885, 0, 0, 0, 0};
  PutBiosAnswer(28, words);
  EQUAL(TEBOSysStatusGet(read), 0);
  CHECK(memcmp(read, words, sizeof read) == 0);
  EQUAL(TEBOSysStatusCompLookUp(nullptr, 5, &word), 0);
  EQUAL(word, 0x885);
  word = 0;
  EQUAL(TEBOSysStatusAdd(&word, 0x33, 1, 0), -1);
  EQUAL(TEBOSysStatusAdd(&word, 5, 1, 0), 0);  // joins what the BIOS knows
  EQUAL(word, 0x985);
  PutBiosAnswer(29, word);
  EQUAL(TEBOSysStatusCommit(&word), 0);
  EQUAL(Text("/tmp/bios/29.sent"), std::string("\x85\x09\0\0", 4));
}

KERNEL_TEST("a block device reads ahead as far as told") {
  EQUAL(TEBOSysBlkDevReadAheadSet("/dev/sda", 512), 0);
  EQUAL(Text("/sys/block/sda/queue/read_ahead_kb"), "256\n");
  EQUAL(TEBOSysBlkDevReadAheadSet("/dev/sda", 256), 0);
  EQUAL(TEBOSysBlkDevReadAheadSet("/dev/none", 512), -1);
}

TEST("memory and kernel are what the kernel says") {
  TEBO_MEM_INFO memory = {};
  EQUAL(TEBOSysMemInfoGet(&memory), 0);
  EQUAL(memory.total, atoll(Shell("awk '/^MemTotal/ { print $2 }' /proc/meminfo").c_str()));
  CHECK(memory.free > 0 && memory.cached > 0 && memory.total > memory.cached);
  // The emulator cuts this machine's memory to 32 bits.
  CHECK(TLIBSystemPhysMemSizeGet() >= memory.total || IsEmulated());
  TEBO_KERNEL_INFO kernel;
  EQUAL(TEBOKernelInfoGet(&kernel), 0);
  CHECK(Shell("uname -r").starts_with(Format("%d.%d.%d", kernel.major, kernel.minor, kernel.patch)));
  EQUAL(TEBOKernelVersionCheck(kernel.major, kernel.minor, kernel.patch), 1);
  EQUAL(TEBOKernelVersionCheck(kernel.major, kernel.minor + 1, 0), 0);
  EQUAL(TEBOKernelVersionCheck(kernel.major - 1, 99, 99), 1);
}

TEST("an image's information wins over its platform's name") {
  Put("/image/.system_info/bits", "64\n");
  Put("/image/.system_info/endian", "middle\n");
  EQUAL(TEBOSysBitGet("/image", "88f6281"), 64);
  EQUAL(TEBOSysBitGet("/none", "88f6281"), 32);
  EQUAL(TEBOSysBitGet("/none", nullptr), -1);
  EQUAL(TEBOSysEndianGet("/image", "ppc853x"), 1);
  EQUAL(TEBOSysEndianGet(nullptr, nullptr), 2);
  EQUAL(TEBOSysMaxAlignGet(nullptr, "x86_64"), 4);
  EQUAL(TEBOSysMaxAlignGet(nullptr, "88f6281"), 8);
  Put("/etc.defaults/teboinfo.conf", "unique=\"maker_88f6281_ds1\"\n");
  char platform[16];
  EQUAL(TEBOSysPlatformGet("/etc.defaults/teboinfo.conf", platform, sizeof platform), 0);
  EQUAL(platform, "88f6281");
  EQUAL(TEBOSysPlatformGet("/etc.defaults/teboinfo.conf", platform, 7), -1);  // it would come back cut
  EQUAL(TLIBIsJuniorInstallModel(), 0);
  Put("/etc.defaults/teboinfo.conf", "unique=\"maker_ppc824x_ds1\"\n");
  EQUAL(TLIBIsJuniorInstallModel(), 1);
  Put("/etc.defaults/teboinfo.conf", "unique=\"maker_88f6281\"\n");
  EQUAL(TEBOSysPlatformGet("/etc.defaults/teboinfo.conf", platform, sizeof platform), -1);
}

TEST("the first vendor address has six bytes") {
  uint8_t mac[6];
  EQUAL(TLIBSystemFirstVenderMacAddrGet(mac), -1);
  EQUAL(TLIBCErrGet(), kErrOpen);
  Shell("mount -t tmpfs kernel /proc/sys/kernel");
  Put("/proc/sys/kernel/tebo_mac_address1", "001132fe0Ac9\n");
  EQUAL(TLIBSystemFirstVenderMacAddrGet(mac), 0);
  EQUAL(std::string(mac, mac + 6), std::string("\x00\x11\x32\xFE\x0A\xC9", 6));
  Put("/proc/sys/kernel/tebo_mac_address1", "001132\n");
  EQUAL(TLIBSystemFirstVenderMacAddrGet(mac), -1);
  EQUAL(TLIBCErrGet(), kErrMalformed);
}

TEST("a sleep begins again after some interruptions") {
  struct sigaction action = {};
  action.sa_handler = [](int) {};
  sigaction(SIGALRM, &action, nullptr);
  const itimerval once = {{}, {0, 200'000}}, always = {{0, 50'000}, {0, 50'000}};
  timespec start, end;
  clock_gettime(CLOCK_MONOTONIC, &start);
  setitimer(ITIMER_REAL, &once, nullptr);
  EQUAL(TEBOSystemNanoSleep(1, 0.4), 0);
  clock_gettime(CLOCK_MONOTONIC, &end);
  CHECK((end.tv_sec - start.tv_sec) * 1000 + (end.tv_nsec - start.tv_nsec) / 1'000'000 >= 599);
  setitimer(ITIMER_REAL, &always, nullptr);
  EQUAL(TEBOSystemNanoSleep(2, 0.4), -1);
  EQUAL(TEBOSystemNanoSleep(2, 0), -1);
}

TEST("salt characters cover the whole alphabet") {
  EQUAL(TLIBSystemTimeToSeed(-1), '1');
  EQUAL(TLIBSystemTimeToSeed(10), 'A');
  EQUAL(TLIBSystemTimeToSeed(63), '/');
  EQUAL(TLIBSystemTimeToSeed(INT32_MIN), '0');
}
