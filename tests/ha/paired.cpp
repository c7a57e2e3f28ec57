/*
 * These tests put the package library from the folder of the test program where the hooks look for
 * it, and then watch what reaches it. Its entries write their name, arguments and priority to
 * files in /tmp, which the tests compare with what they passed in. The later tests cover the
 * choice of partitions by recorded disks, the stop script, and what happens to services after a
 * volume has crashed.
 */
#include <limits.h>
#include <sys/prctl.h>
#include <tebosdk/ha.h>
#include <tebosdk/volume.h>

#include "base/replace.h"
#include "tests/test.h"

namespace {

void InstallPackage() {
  // The link of the running process gives the program's real path; cut at its last slash, it is
  // the folder that must also hold libteboha.so.
  const std::string program = FollowLinks("/proc/self/exe");
  Shell("install -D " + program.substr(0, program.rfind('/')) + "/libteboha.so /usr/tebo/teboha/lib/libteboha.so");
}

// Returns what is left in the list, with a space after each name, also when the filter was
// expected to fail: the tests check what a failure leaves behind.
std::string Filter(std::initializer_list<const char *> partitions, int result) {
  PTLIBSZLIST list = TLIBCSzListAlloc(0);
  for (const char *partition : partitions) CHECK(TLIBCSzListPush(&list, partition) >= 0);
  EQUAL(TEBOHAFilterPartition(list), result);
  std::string left;
  for (int i = 0; i < list->count; i++) left += std::string(list->items[i]) + ' ';
  TLIBCSzListFree(list);
  return left;
}

}  // namespace

// All hooks run first without the package and then with it, in one process, so a library that
// wasn't found must be looked for again at a later call.
TEST("every hook passes its arguments on to its entry of the package, and is absent without one") {
  // Record and name are static so that the lambdas, which must become plain function pointers, can
  // use them without a capture. The 5 is only passed along and shown, never followed.
  static const void *record = reinterpret_cast<const void *>(5);
  static char name[8];
  // The entry is the very line that the package writes. Each lambda adds 0LL to an int result,
  // because all of them have to return long long to fit the one pointer type. The hook without a
  // result counts as 0 in both rounds.
  const struct {
    const char *entry;
    long long absent, present;
    long long (*hook)();
  } cases[] = {
      {"HACheckRemoteHdd 1 2 3", -1, 7, [] { return 0LL + TEBOHACheckRemoteHddDL(1, 2, 3); }},
      {"HACheckRemoteMemorySize 1", -1, 7, [] { return 0LL + TEBOHACheckRemoteMemorySizeDL(1); }},
      {"HACheckRemoteSpace 1 2", -1, 7, [] { return 0LL + TEBOHACheckRemoteSpaceDL(1, 2); }},
      {"HADataScrubbingReq 5 text 1", -1, 7, [] { return 0LL + TEBOHADataScrubbingReqDL(5, "text", 1); }},
      {"TEBODrbdNameGet 5 8", -1, 7, [] { return 0LL + TEBODrbdNameGetDL(record, name, sizeof name); }},
      {"TEBOHAChkPassiveSSDCache 1 2 3", -1, 7, [] { return 0LL + TEBOHAChkPassiveSSDCacheDL(1, 2, 3); }},
      {"TEBOHADrbdLoad 5 /dev/md2 8", -1, 7,
       [] { return 0LL + TEBOHADrbdLoadDL(record, "/dev/md2", name, sizeof name); }},
      {"TEBOHADrbdUnload 5", -1, 7, [] { return 0LL + TEBOHADrbdUnloadDL(record); }},
      {"TEBOHADumpDiskConf 5 0", -1, 7, [] { return 0LL + TEBOHADumpDiskConfDL(record); }},
      {"TEBOHADumpDiskConf 0 5", -1, 7, [] { return 0LL + TEBOHADumpDiskConfExDL(nullptr, record); }},
      {"TEBOHAFlashcacheCreate 1 2", -1, 7, [] { return 0LL + TEBOHAFlashcacheCreateDL(1, 2); }},
      {"TEBOHAFlashcacheDoSysctlSet 1 2 3 4", -1, 7, [] { return 0LL + TEBOHAFlashcacheDoSysctlSetDL(1, 2, 3, 4); }},
      {"TEBOHAFlashcacheRemove 1 0", -1, 7, [] { return 0LL + TEBOHAFlashcacheRemoveDL(1); }},
      {"TEBOHAFlashcacheRepair 1", -1, 7, [] { return 0LL + TEBOHAFlashcacheRepairDL(1); }},
      {"TEBOHAGetPartitionSize /dev/sda 3", 0, (1LL << 40) + 7,
       [] { return static_cast<long long>(TEBOHAGetPartitionSizeDL("/dev/sda", 3)); }},
      {"TEBOHAGetRemoteSSDCachePartOffset /dev/sda", 0, (1LL << 40) + 7,
       [] { return static_cast<long long>(TEBOHAGetRemoteSSDCachePartOffsetDL("/dev/sda")); }},
      {"TEBOHAIsHybrid 1 2", -1, 7, [] { return 0LL + TEBOHAIsHybridDL(1, 2); }},
      {"TEBOHASpaceCreate 5 /dev/md2", -1, 7, [] { return 0LL + TEBOHASpaceCreateDL(record, "/dev/md2"); }},
      {"TEBOHASpaceDelete 5", -1, 7, [] { return 0LL + TEBOHASpaceDeleteDL(record); }},
      {"TEBOHASpaceExpandAdddisk 5", -1, 7, [] { return 0LL + TEBOHASpaceExpandAdddiskDL(record); }},
      {"TEBOHASpaceExpandResize 5 /dev/md2", -1, 7, [] { return 0LL + TEBOHASpaceExpandResizeDL(record, "/dev/md2"); }},
      {"TEBOHASpaceExpandUnalloc 5", -1, 7, [] { return 0LL + TEBOHASpaceExpandUnallocDL(record); }},
      {"TEBOHASpaceMetaSet 1", -1, 7, [] { return 0LL + TEBOHASpaceMetaSetDL(1); }},
      {"TEBOHASpaceRepair 5", -1, 7, [] { return 0LL + TEBOHASpaceRepairDL(record); }},
      {"TEBOHASpaceRepairRes -1", -1, 7, [] { return 0LL + TEBOHASpaceRepairResDL(-1); }},
      {"TEBOHASpaceUnusedUndeploy 5", -1, 7, [] { return 0LL + TEBOHASpaceUnusedUndeployDL(record); }},
      {"TEBOHAUpgradeHandle 1", -1, 7, [] { return 0LL + TEBOHAUpgradeHandleDL(1); }},
      {"HAGetOverviewStatus 1 2", 0, 0, [] { return TEBOHAGetOverviewStatusDL(1, 2), 0LL; }},
  };
  for (const auto &each : cases) EQUAL(each.hook(), each.absent);
  // A missing package is a normal state: the hooks return their failure value but set no error.
  EQUAL(TLIBCErrGet(), 0);
  InstallPackage();
  for (const auto &each : cases) {
    EQUAL(each.hook(), each.present);
    EQUAL(Text("/tmp/entry"), each.entry);
  }
  EQUAL(name, "drbd0");
  void (*function)() = nullptr;
  // An entry that the package doesn't have is a failure even when the package is there.
  EQUAL(TEBOHADlGetFP("NoSuchEntry", &function), -1);
}

KERNEL_TEST("the hooks of storage web programs run at raised priority") {
  InstallPackage();
  // An io value holds the class above bit 13 and the level below it: 0x2000 is class 1, real-time,
  // at level 0, and 0x4006 is class 2, best-effort, at level 6.
  const std::string raised = "nice -15, io 0x2000, oom -900", normal = "nice 1, io 0x4006, oom 100";
  const struct {
    const char *program;
    const std::string &priorities;
  } cases[] = {{"iscsi.cgi", raised}, {"volumehandler.cgi", raised}, {"iscsi.cgix", normal}, {"bash", normal}};
  for (const auto &each : cases) {
    // The kernel keeps 15 characters of a process name, so volumehandler.cgi with its 17 is seen
    // as "volumehandler.c". The name iscsi.cgix makes sure that a mere beginning isn't enough.
    EQUAL(prctl(PR_SET_NAME, each.program), 0);
    EQUAL(TEBOHASetPriority(1, 0x4006, 100, INT_MIN), 0);
    EQUAL(TEBOHASpaceDeleteDL(nullptr), 7);
    // The program's name stands on both sides so that a failed comparison tells which case it was.
    EQUAL(each.program + (": " + Text("/tmp/priority")), each.program + (": " + each.priorities));
    int nice, io, oomScore, oom;
    // After the hook the process has its former priorities again; the raised ones last only for
    // the call.
    EQUAL(TEBOHAGetPriority(&nice, &io, &oomScore, &oom), 1);
    EQUAL(Format("nice %d, io %#x, oom %d", nice, io, oomScore), normal);
  }
}

KERNEL_TEST("only the partitions of disks in their recorded places stay in the list") {
  InstallPackage();
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x3f\"\nusbportcfg=\"0x40\"\n");
  // Only the section DiskSerial counts, and the space behind DISK0 doesn't matter. The serial
  // DISK3 is recorded for two places, 0-2 and 0-4.
  Put("/var/lib/ha/disk_info", "[Other]\n\t0-2=DISK1\n[DiskSerial]\n\t0-1=DISK0 \n\t0-2=DISK3\n\t0-4=DISK3\n");
  // The disks sda and sdd are in their places 0-1 and 0-4. All of sdb goes, as 0-2 is recorded for
  // another serial, and sdc goes because 0-3 has no entry.
  EQUAL(Filter({"/dev/sdb1", "/dev/sda1", "/dev/sda2", "/dev/sdc1", "/dev/sdb2", "/dev/sdb3", "/dev/sdd5"}, 0),
        "/dev/sda1 /dev/sda2 /dev/sdd5 ");
  // The list is worked through from its end: sdb2 is already removed when sdz1, which can't be
  // judged, stops the filter, and sdb1 before it is never reached.
  EQUAL(Filter({"/dev/sdb1", "/dev/sdz1", "/dev/sdb2"}, -1), "/dev/sdb1 /dev/sdz1 ");
}

TEST("without the record of its disks no partition is taken for a foreign one") {
  InstallPackage();
  // The first round has no record at all. The Put at its end gives the second one a file that
  // lacks the section, which is a different error, but the list stays whole in both.
  for (const int expected : {kErrNotFound, kErrSectionAbsent}) {
    TLIBCErrSetEx(0, "", 0);
    EQUAL(Filter({"/dev/sda1", "/dev/sdb1"}, -1), "/dev/sda1 /dev/sdb1 ");
    EQUAL(TLIBCErrGet(), expected);
    Put("/var/lib/ha/disk_info", "[Other]\n\t0-1=DISK0\n");
  }
}

TEST("high availability is stopped by its own script") {
  InstallPackage();
  Put("/usr/tebo/teboha/etc.defaults/rc.ha", "#!/bin/sh\necho $* > /tmp/rc.ha\nexit 4\n");
  // The exit code of the script is the result of the call.
  EQUAL(TEBOHAStop(), 4);
  EQUAL(Text("/tmp/rc.ha"), "stop\n");
}

TEST("after a crash services start again on the active node of a pair alone") {
  InstallPackage();
  // In place of the package tool this notes the command it is given, so the file shows the order
  // of stops and starts over both calls.
  Put("/usr/tebo/bin/tebopkg", "#!/bin/sh\necho $2 >> /tmp/done\n");
  Shell("mkdir /volume1 && mount -t tmpfs none /volume1");
  SPACE_INFO space = {};
  CopyText(space.reference, sizeof space.reference, "/volume1");
  space.referenceType = SPACE_REF_VOLUME;
  EQUAL(TEBOVolCrashedHandler(&space, 0), 0);
  EQUAL(Text("/tmp/done"), "stop\nstart\n");
  Put("/tmp/passive", "");
  EQUAL(TEBOVolCrashedHandler(&space, 0), 0);
  // The second call adds a stop and no start, because the node has become passive in between.
  EQUAL(Text("/tmp/done"), "stop\nstart\nstop\n");
}
