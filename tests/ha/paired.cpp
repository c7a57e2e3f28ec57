// The library never finds a high-availability package. Here its code runs once more, on a machine that has one: what a
// namespace declares hides the names outside. Each file stands after those that it calls.
#include "tests/test.h"

#include <glob.h>
#include <limits.h>
#include <signal.h>
#include <spawn.h>
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <sys/wait.h>
#include <tebosdk/disk.h>
#include <tebosdk/ha.h>

#include "common/common.h"

namespace paired {

std::string wanted;  // the entry that was looked up last
void (*entry)();     // what each resolves to
template <class Function>
void Provide(Function *function) {
  entry = reinterpret_cast<void (*)()>(function);
}

int TEBOHAIsRunning() { return 1; }
void TEBOHADlClose() {}
int TEBOHADlGetFP(const char *name, void (**function)()) {
  wanted = name;
  *function = entry;
  return 0;
}

#include "common/failure.cpp"
#include "common/files.cpp"
int Run(const Arguments &command, Place caller = Here());
#include "common/run.cpp"
#include "ha/ha_priority.cpp"

#include "ha/ha_filter_partition.cpp"
#include "ha/ha_hooks.cpp"
#include "ha/ha_stop.cpp"

std::string Priorities() {
  int nice, io, oomScore, oom;
  EQUAL(TEBOHAGetPriority(&nice, &io, &oomScore, &oom), 1);
  return Format("nice %d, io %#x, oom %d", nice, io, oomScore);
}

std::string Filter(std::initializer_list<const char *> partitions, int result) {
  StringList list;
  for (const char *partition : partitions) CHECK(list.Push(partition));
  EQUAL(paired::TEBOHAFilterPartition(list.get), result);
  std::string left;
  for (const char *partition : list) left += std::string(partition) + ' ';
  return left;
}

// A hook of this machine and the same one of the library.
#define HOOK(entry, absent, call)                                                                             \
  {                                                                                                           \
    entry, absent, [] { return static_cast<long long>(call); }, [] { return static_cast<long long>(::call); } \
  }

TEST("every hook looks up its entry of the package and is absent without it") {
  const struct {
    const char *entry;
    int absent;
    long long (*hook)(), (*libraryHook)();
  } cases[] = {
      HOOK("HACheckRemoteHdd", -1, TEBOHACheckRemoteHddDL(1, 2, 3)),
      HOOK("HACheckRemoteMemorySize", -1, TEBOHACheckRemoteMemorySizeDL(0)),
      HOOK("HACheckRemoteSpace", -1, TEBOHACheckRemoteSpaceDL(1, 2)),
      HOOK("TEBOHAChkPassiveSSDCache", -1, TEBOHAChkPassiveSSDCacheDL(1, 2, 3)),
      HOOK("HADataScrubbingReq", -1, TEBOHADataScrubbingReqDL(1, "", 1)),
      HOOK("TEBODrbdNameGet", -1, TEBODrbdNameGetDL(nullptr, nullptr, 0)),
      HOOK("TEBOHADrbdLoad", -1, TEBOHADrbdLoadDL(nullptr, "", nullptr, 0)),
      HOOK("TEBOHADrbdUnload", -1, TEBOHADrbdUnloadDL(nullptr)),
      HOOK("TEBOHADumpDiskConf", -1, TEBOHADumpDiskConfDL(nullptr)),
      HOOK("TEBOHADumpDiskConf", -1, TEBOHADumpDiskConfExDL(nullptr, "")),
      HOOK("TEBOHAFlashcacheCreate", -1, TEBOHAFlashcacheCreateDL(1, 2)),
      HOOK("TEBOHAFlashcacheRemove", -1, TEBOHAFlashcacheRemoveDL(1)),
      HOOK("TEBOHAFlashcacheRepair", -1, TEBOHAFlashcacheRepairDL(1)),
      HOOK("TEBOHAFlashcacheDoSysctlSet", -1, TEBOHAFlashcacheDoSysctlSetDL(1, 2, 3, 4)),
      HOOK("TEBOHAGetPartitionSize", 0, TEBOHAGetPartitionSizeDL("", 3)),
      HOOK("TEBOHAGetRemoteSSDCachePartOffset", 0, TEBOHAGetRemoteSSDCachePartOffsetDL("")),
      HOOK("TEBOHAIsHybrid", -1, TEBOHAIsHybridDL(1, 2)),
      HOOK("TEBOHASpaceCreate", -1, TEBOHASpaceCreateDL(nullptr, "")),
      HOOK("TEBOHASpaceDelete", -1, TEBOHASpaceDeleteDL(nullptr)),
      HOOK("TEBOHASpaceExpandAdddisk", -1, TEBOHASpaceExpandAdddiskDL(nullptr)),
      HOOK("TEBOHASpaceExpandResize", -1, TEBOHASpaceExpandResizeDL(nullptr, "")),
      HOOK("TEBOHASpaceExpandUnalloc", -1, TEBOHASpaceExpandUnallocDL(nullptr)),
      HOOK("TEBOHASpaceMetaSet", -1, TEBOHASpaceMetaSetDL(1)),
      HOOK("TEBOHASpaceRepair", -1, TEBOHASpaceRepairDL(nullptr)),
      HOOK("TEBOHASpaceRepairRes", -1, TEBOHASpaceRepairResDL(0)),
      HOOK("TEBOHASpaceUnusedUndeploy", -1, TEBOHASpaceUnusedUndeployDL(nullptr)),
      HOOK("TEBOHAUpgradeHandle", -1, TEBOHAUpgradeHandleDL(1)),
  };
  entry = nullptr;
  for (const auto &each : cases) {
    EQUAL(each.hook(), each.absent);
    EQUAL(wanted, each.entry);
    EQUAL(each.libraryHook(), each.absent);
  }
  TEBOHAGetOverviewStatusDL(1, 2);
  EQUAL(wanted, "HAGetOverviewStatus");
  ::TEBOHAGetOverviewStatusDL(1, 2);
  EQUAL(TLIBCErrGet(), 0);
}

TEST("a hook passes its arguments on to its entry and gives the result") {
  static const int space = 5;
  static char name[8];
  Provide(+[](const void *a, const char *b, char *c, size_t d) {
    EQUAL(a, &space);
    EQUAL(b, "/dev/md2");
    CHECK(CopyText(c, d, "drbd0"));
    return 7;
  });
  EQUAL(TEBOHADrbdLoadDL(&space, "/dev/md2", name, sizeof name), 7);
  EQUAL(name, "drbd0");
  EQUAL(wanted, "TEBOHADrbdLoad");
  Provide(+[](const char *disk, int partition) { return (uint64_t{1} << 40) + partition + strlen(disk); });
  EQUAL(TEBOHAGetPartitionSizeDL("/dev/sda", 3), (1LL << 40) + 11);
  Provide(+[](intptr_t a, intptr_t b) { return a == 9 && b == 0 ? 1 : 0; });
  EQUAL(TEBOHAFlashcacheRemoveDL(9), 1);
  entry = nullptr;
  EQUAL(TEBOHAFlashcacheRemoveDL(9), -1);
}

KERNEL_TEST("the hooks of storage web programs run at raised priority") {
  static std::string inside;
  Provide(+[](const void *) {
    inside = Priorities();
    return 0;
  });
  const std::string raised = "nice -15, io 0x2000, oom -900", normal = "nice 1, io 0x4006, oom 100";
  const struct {
    const char *program;
    const std::string &priorities;
  } cases[] = {{"iscsi.cgi", raised}, {"volumehandler.cgi", raised}, {"iscsi.cgix", normal}, {"bash", normal}};
  for (const auto &each : cases) {
    EQUAL(prctl(PR_SET_NAME, each.program), 0);
    EQUAL(TEBOHASetPriority(1, 0x4006, 100, INT_MIN), 0);
    EQUAL(TEBOHASpaceDeleteDL(nullptr), 0);
    EQUAL(each.program + (": " + inside), each.program + (": " + each.priorities));
    EQUAL(Priorities(), normal);
  }
}

KERNEL_TEST("only the partitions of disks in their recorded places stay in the list") {
  Put("/etc.defaults/teboinfo.conf", "internalportcfg=\"0x3f\"\nusbportcfg=\"0x40\"\n");
  Put("/var/lib/ha/disk_info", "[Other]\n\t0-2=DISK1\n[DiskSerial]\n\t0-1=DISK0 \n\t0-2=DISK3\n\t0-4=DISK3\n");
  EQUAL(Filter({"/dev/sdb1", "/dev/sda1", "/dev/sda2", "/dev/sdc1", "/dev/sdb2", "/dev/sdb3", "/dev/sdd5"}, 0),
        "/dev/sda1 /dev/sda2 /dev/sdd5 ");
  EQUAL(Filter({"/dev/sdb1", "/dev/sdz1", "/dev/sdb2"}, -1), "/dev/sdb1 /dev/sdz1 ");
}

TEST("without the record of its disks no partition is taken for a foreign one") {
  EQUAL(Filter({"/dev/sda1", "/dev/sdb1"}, -1), "/dev/sda1 /dev/sdb1 ");
  Put("/var/lib/ha/disk_info", "[Other]\n\t0-1=DISK0\n");
  EQUAL(Filter({"/dev/sda1", "/dev/sdb1"}, -1), "/dev/sda1 /dev/sdb1 ");
}

TEST("high availability is stopped by its own script") {
  Put("/usr/tebo/teboha/etc.defaults/rc.ha", "#!/bin/sh\necho $* > /tmp/rc.ha\nexit 4\n");
  EQUAL(TEBOHAStop(), 4);
  EQUAL(Text("/tmp/rc.ha"), "stop\n");
}

}  // namespace paired
