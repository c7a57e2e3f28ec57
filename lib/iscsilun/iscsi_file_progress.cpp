#include "common/common.h"

#include "common/processes.h"
#include "common/tmp_files.h"
#include "iscsilun/iscsilun_internal.h"

namespace {

constexpr char kLine[] = "%s=%s\n", kDone[] = "done_bytes";

std::string ProgressOf(int lid) { return Format("/tmp/iscsitrg.progress_%d", lid); }
std::string CounterOf(int pid) { return Format("/tmp/iscsitrg.file.progress_%d", pid); }

int Count(const std::string &path, uint64_t bytes, Place caller = Here()) {
  const uint64_t before = ParseNumber<uint64_t>(OwnKeyValue(path.c_str(), kDone).value_or("")).value_or(0);
  if (MakeOwnFile(path.c_str()) &&
      TLIBCFileSetKeyValue(path.c_str(), kDone, std::to_string(before + bytes).c_str(), kLine) > 0)
    return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Error TLIBCFileSetKeyValue key=%s", kDone);
  return -1;
}

}  // namespace

void IscsiLunCountAnew(uint64_t total) {
  const std::string path = CounterOf(getpid());
  unlink(path.c_str());
  if (!MakeOwnFile(path.c_str()) ||
      TLIBCFileSetKeyValue(path.c_str(), "total_bytes", std::to_string(total).c_str(), kLine) <= 0)
    LOG(LOG_ERR, "Error TLIBCFileSetKeyValue key=total_bytes");
}

void IscsiLunBeginProgress(const ISCSI_LUN_STRUCT &lun, const ISCSI_LUN_STRUCT &old, int step) {
  ISCSI_PROGRESS progress{};
  progress.lid = lun.lid;
  progress.pid = getpid();
  progress.step = step;
  progress.total = lun.bytes;
  CopyText(progress.org_path, sizeof progress.org_path, old.rootpath);
  CopyText(progress.new_path, sizeof progress.new_path, lun.rootpath);
  CopyText(progress.name, sizeof progress.name, lun.name);
  TEBOiSCSIProgressFileBuildSet(&progress);  // the work goes on without
}

void IscsiLunForgetDeadProgress() {
  for (const char *folder : {"/tmp/", "/tmp/."}) RemoveLeft(Format("%siscsitrg.file.progress_", folder));
  for (const std::string &path : Glob("/tmp/iscsitrg.progress_*").value_or(std::vector<std::string>())) {
    const auto writer = ParseNumber(OwnKeyValue(path.c_str(), "pid").value_or(""));
    if (writer && !TLIBCProcAlive(*writer)) unlink(path.c_str());
  }
}

void IscsiLunEndProgress(int lid) {
  const std::string counter = CounterOf(getpid());
  for (const std::string &path :
       {std::string("/tmp/iscsitrg.progress"), ProgressOf(lid), counter, Format("%s_%d", counter.c_str(), lid)})
    unlink(path.c_str());
}

int TEBOiSCSI_FileProgressWrite(uint64_t bytes, uint64_t /*done*/) {
  const AsRoot root;
  return Count(CounterOf(getpid()), bytes);
}

int TEBOiSCSIFileProgressUpdate(uint64_t bytes, int lid) {
  const AsRoot root;
  return Count(Format("%s_%d", CounterOf(getpid()).c_str(), lid), bytes);
}

// Replaced as a whole: whoever reads it needs no lock.
int TEBOiSCSIProgressFileBuildSet(const ISCSI_PROGRESS *progress) {
  const AsRoot root;
  if (!progress || progress->lid < 1 || progress->lid > ISCSI_MAX_LID) return FAIL(kErrBadParameter, "Bad parameters");
  for (const char *text : {progress->org_path, progress->new_path, progress->name})
    if (strpbrk(text, "\r\n")) return FAIL(kErrBadParameter, "Bad parameters");
  const auto mapped = [progress](const char *kind) { return IscsiExtentCount(kind, progress->name, "MappedExtent"); };
  const uint64_t total =
      progress->use_mapped ? mapped("fileio_0").value_or(mapped("fileio_1").value_or(0)) : progress->total;
  const std::string text =
      Format("lid=%d\npid=%d\nstep=%d\ntotal_bytes=%llu\norg_path=%s\nnew_path=%s\nname=%s\npid_start=%s\n",
             progress->lid, progress->pid, progress->step, static_cast<unsigned long long>(total), progress->org_path,
             progress->new_path, progress->name, StartOfProcess(progress->pid).c_str());
  const int code = ReplaceFile(ProgressOf(progress->lid), text, 0644, Links::kReplace);
  return code ? FAIL(code, "failed to fopen /tmp/iscsitrg.progress, errno=%m") : 0;
}

int TEBOiSCSIProgressFileBuildUpdate(int lid, int step) {
  const AsRoot root;
  const std::string path = ProgressOf(lid);
  if (!IsOwnFile(path.c_str())) return RECORD(kErrNotFound);
  return TLIBCFileSetKeyValue(path.c_str(), "step", std::to_string(step).c_str(), kLine) > 0
             ? 0
             : FAILED_BY("failed to set key value");
}
