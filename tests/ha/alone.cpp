/*
 * These tests call the high-availability functions on a machine that has no package for them.
 * Questions about its state are answered with 0 and requests fail, while setting priorities and
 * the safe-mode file work without it.
 */
#include <limits.h>
#include <sys/resource.h>
#include <tebosdk/ha.h>

#include "tests/test.h"

TEST("without its package high availability does not run") {
  EQUAL(TEBOHAIsRunning(), 0);
  EQUAL(TEBOHAIsActive(), 0);
  char text[8];
  EQUAL(TEBOHAGetMacDL(text, sizeof text), -1);
  EQUAL(TEBOHAStop(), -1);
  PTLIBSZLIST partitions = TLIBCSzListAlloc(0);
  // The filter has nothing to judge by here, so it succeeds and leaves the list as it was.
  CHECK(TLIBCSzListPush(&partitions, "/dev/sda1") >= 0);
  EQUAL(TEBOHAFilterPartition(partitions), 0);
  EQUAL(partitions->count, 1);
  TLIBCSzListFree(partitions);
  EQUAL(TEBOHAFilterPartition(nullptr), -1);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

TEST("a data-scrubbing request needs a text and a flag of 0 or 1") {
  const struct {
    const char *text;
    int flag;
  } cases[] = {{"", 2}, {"", -1}, {nullptr, 0}};
  for (const auto &each : cases) {
    // The error is cleared before each call, or the code left by one case could pass for that of
    // the next.
    TLIBCErrSetEx(0, "", 0);
    EQUAL(TEBOHADataScrubbingReqDL(0, each.text, each.flag), -1);
    EQUAL(TLIBCErrGet(), kErrBadParameter);
  }
}

TEST("a process's priority is set and read back") {
  int nice, io, oomScore, oom = INT_MIN;
  EQUAL(TEBOHASetPriority(3, 5, 200, 1), 0);
  EQUAL(getpriority(PRIO_PROCESS, 0), 3);
  EQUAL(Text("/proc/self/oom_score_adj"), "200\n");
  // The last value keeps the INT_MIN it had before the call: the old scale isn't read back here.
  EQUAL(TEBOHAGetPriority(&nice, &io, &oomScore, &oom), 1);
  EQUAL(nice, 3);
  EQUAL(io, 0x4005);  // a level alone is one of the best-effort class
  EQUAL(oomScore, 200);
  EQUAL(oom, INT_MIN);
  EQUAL(TEBOHASetPriority(3, 5, INT_MIN, 15), 0);  // the old scale ends at 15, the present one at 1000
  EQUAL(Text("/proc/self/oom_score_adj"), "1000\n");
  // INT_MIN stands for a value not given; with neither scale given the call fails.
  EQUAL(TEBOHASetPriority(3, 5, INT_MIN, INT_MIN), -1);
  EQUAL(TLIBCErrGet(), kErrWrite);
  EQUAL(TEBOHAGetPriority(nullptr, &io, &oomScore, &oom), 0);
  EQUAL(TLIBCErrGet(), kErrBadParameter);
}

TEST("a file tells that the pair is in safe mode") {
  EQUAL(TEBOHAIsSafemode(), 0);
  Put("/var/lib/ha/ha.safemode.info", "");
  EQUAL(TEBOHAIsSafemode(), 1);
}
