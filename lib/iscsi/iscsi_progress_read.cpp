/*
 * Tells how far a long job on a LUN has come, from key files in /tmp and, for some steps, from the
 * kernel's own extent counts. TEBOiSCSIProgressRead goes through the matching files and stops at
 * the first that gives an answer: 1 with progress filled in, or -1 for a failure. It returns 0 if
 * no file has a job to tell of. Reading also tidies up, as a file whose process has ended is
 * deleted unless its step is one that the kernel carries on.
 */
#include "common/common.h"

#include <tebosdk/iscsi.h>

#include "common/iscsi/iscsi_conf.h"
#include "common/iscsi/iscsi_lun_files.h"
#include "common/processes.h"
#include "common/tmp_files.h"

namespace {

constexpr char kProgress[] = "/tmp/iscsitrg.progress_";

// A missing key and a value that is no number both give unknown. The callers pass 1 for a total
// and 0 for what is done, which reads as not begun.
uint64_t Bytes(const std::string &path, const char *key, uint64_t unknown) {
  return ParseNumber<uint64_t>(OwnKeyValue(path.c_str(), key).value_or("")).value_or(unknown);
}

constexpr int kRemoving = 4, kSyncingLast = 6;

// How far the kernel has come with a LUN that lies in an extent pool.
int CountExtents(ISCSI_PROGRESS *progress) {
  IscsiConf conf({.flags = ISCSI_LOAD_LUNS | ISCSI_BY_LID, .lid = progress->lid});
  if (!conf) return FAILED("Failed to get config");
  const ISCSI_LUN_STRUCT *lun = conf.Lun();
  // A LUN that has left the settings is no failure: the counts stay as the files gave them.
  if (!lun) return 0;
  if (progress->step != kRemoving) {
    progress->total = IscsiExtentCount("fileio_0", lun->name, "ParentTotalExtent").value_or(1);
    progress->done = IscsiExtentCount("fileio_0", lun->name, "SyncExtent").value_or(0);
  } else if (lun->vaai) {
    // Removing counts down: of a total of 100 with 30 still mapped, 70 are done. The minimum keeps
    // done from going below zero if 120 are mapped, and an unknown count gives 0 done.
    const auto left = IscsiExtentCount("fileio_1", lun->name, "MappedExtent");
    progress->done = progress->total - std::min(progress->total, left.value_or(progress->total));
  }
  return 0;
}

// Another process may have got the number of one that was killed. Files of other programs may not tell when theirs began.
bool IsStillAtWork(const std::string &path, int pid) {
  const std::string start = OwnKeyValue(path.c_str(), "pid_start").value_or("");
  return pid > 1 && TLIBCProcAlive(pid) && (start.empty() || start == StartOfProcess(pid));
}

int Read(const std::string &path, ISCSI_PROGRESS *progress, Place caller = Here()) {
  const auto number = [&path](const char *key) { return ParseNumber(OwnKeyValue(path.c_str(), key).value_or("")); };
  const auto lid = number("lid"), pid = number("pid"), step = number("step");
  if (!lid || !pid || !step) return FAIL_AT(caller, kErrMalformed, "failed to read '%s'", path.c_str());
  *progress = {.lid = *lid, .step = *step, .total = 1};
  // For steps 5 to 8 the process may be gone while the job goes on, so it is not looked for and
  // pid stays 0.
  if (*step < 5 || *step > 8) {  // else the kernel works on
    // The 0 lets the caller go on to the next file.
    if (!IsStillAtWork(path, *pid)) return unlink(path.c_str()), 0;
    progress->pid = *pid;
  }
  if (*step >= 1 && *step <= 4) {
    progress->total = Bytes(path, "total_bytes", 1);
    // Step 4 has a file for each LUN: process 812 and lid 3 give progress_812_3, while steps 1 to
    // 3 give progress_812.
    progress->done =
        Bytes(Format("/tmp/iscsitrg.file.progress_%d%s", *pid, *step == 4 ? Format("_%d", *lid).c_str() : ""),
              "done_bytes", 0);
  }
  // Step 4 lies in both ranges: it has its total from the file already, and CountExtents may
  // replace what is done.
  if (*step >= kRemoving && *step <= kSyncingLast && CountExtents(progress) < 0) return -1;
  CopyText(progress->org_path, sizeof progress->org_path, OwnKeyValue(path.c_str(), "org_path").value_or(""));
  CopyText(progress->new_path, sizeof progress->new_path, OwnKeyValue(path.c_str(), "new_path").value_or(""));
  CopyText(progress->name, sizeof progress->name, OwnKeyValue(path.c_str(), "name").value_or(""));
  return 1;
}

}  // namespace

int TEBOiSCSIProgressRead(int lid, ISCSI_PROGRESS *progress) {
  const AsRoot root;
  constexpr int kLast = 1024;
  // -1 asks for any LUN, and 1 to 1024 for a certain one.
  if (!progress || lid == 0 || lid < -1 || lid > kLast) return FAIL(kErrBadParameter, "BAD parameters");
  const auto files = Glob(kProgress + (lid < 0 ? "*" : std::to_string(lid)));
  if (!files) return -1;
  for (const std::string &path : *files) {
    // Any program can put a file into /tmp, so one that is not our own is skipped before it is
    // read or deleted as root.
    const int result = IsOwnFile(path.c_str()) ? Read(path, progress) : 0;
    if (result != 0) return result;
  }
  return 0;
}
