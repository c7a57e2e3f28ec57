/*
 * Reads and sets the CPU, I/O and out-of-memory priorities of the calling process, and tells
 * whether that process is one of a few storage programs while the package runs. The getter and the
 * setter work on the same four values. For the out-of-memory one they try the newer kernel file
 * and turn to the older only when that fails.
 */
#include "common/common.h"

#include <limits.h>
#include <sys/resource.h>
#include <sys/syscall.h>
#include <tebosdk/ha.h>

namespace {

// <linux/ioprio.h> is no C++: the class of an I/O priority is in bits 13 and up, the level below.
constexpr int kWhoProcess = 1, kBestEffort = 2 << 13, kFirstClass = 1 << 13;

// The two files have different scales, -1000 to 1000 and -17 to 15, so each needs a value of its
// own.
constexpr char kOomScore[] = "/proc/self/oom_score_adj", kOom[] = "/proc/self/oom_adj";

// When the file can't be read or holds no number, the caller's value stays as it was.
bool ReadAdjustment(const char *path, int *value) {
  const auto number = ParseNumber(ReadFirstLine(path).value_or(""));
  if (number) *value = *number;
  return number.has_value();
}

bool WriteAdjustment(const char *path, int value) {
  // INT_MIN can't be written: the setter then goes on to the other file.
  if (value == INT_MIN) return RECORD(kErrBadParameter), false;
  return WriteInto(path, Format("%d\n", value));
}

}  // namespace

// The full names are compared by their beginning, because the kernel keeps 15 bytes:
// "storagehandler.cgi" is seen as "storagehandler.".
int TEBOHAChkIfChangePriority() {
  if (!TEBOHAIsRunning()) return 0;
  const Heap<TLIBCPROC> process(TLIBCProcGetByPid(getpid()));
  if (!process) return 0;
  // The kernel shortens a process's name.
  for (const std::string_view program : {"iscsi.cgi", "iscsihandler.cgi", "poolhandler.cgi", "sparehandler.cgi",
                                         "storagehandler.cgi", "volumehandler.cgi"})
    if (program.starts_with(process->name)) return 1;
  return 0;
}

int TEBOHAGetPriority(int *nice, int *ioPriority, int *oomScoreAdjustment, int *oomAdjustment) {
  const AsRoot root;
  if (INVALID(!nice || !ioPriority || !oomScoreAdjustment || !oomAdjustment)) return 0;
  *nice = getpriority(PRIO_PROCESS, 0);
  *ioPriority = static_cast<int>(syscall(SYS_ioprio_get, kWhoProcess, 0));
  // One of the two is enough. If the second gave the number, the first value is still what the
  // caller had put there.
  if (ReadAdjustment(kOomScore, oomScoreAdjustment) || ReadAdjustment(kOom, oomAdjustment)) return 1;
  return RECORD(kErrRead), 0;
}

int TEBOHASetPriority(int nice, int ioPriority, int oomScoreAdjustment, int oomAdjustment) {
  const AsRoot root;
  setpriority(PRIO_PROCESS, 0, nice);
  // The kernel refuses a level without a class.
  if (ioPriority < kFirstClass) ioPriority |= kBestEffort;
  // A bare level 4 has become 16388 by now, which is 2 << 13 with 4 below. Neither this call nor
  // setpriority affects the result.
  syscall(SYS_ioprio_set, kWhoProcess, 0, ioPriority);
  if (WriteAdjustment(kOomScore, oomScoreAdjustment) || WriteAdjustment(kOom, oomAdjustment)) return 0;
  return RECORD(kErrWrite);
}
