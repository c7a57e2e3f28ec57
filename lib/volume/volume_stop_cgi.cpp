#include "common/common.h"

#include <signal.h>
#include <tebosdk/iscsi.h>
#include <tebosdk/volume.h>

#include "common/folders.h"

// Ends the operation on a LUN when it is one from or to the volume.
static int Stop(int lid, std::string_view volume) {
  ISCSI_PROGRESS progress{};
  const int found = TEBOiSCSIProgressRead(lid, &progress);
  if (found < 0) return FAILED("failed to read iSCSI CGI progress file");
  if (found == 0 || (progress.org_path != volume && progress.new_path != volume)) return 0;
  constexpr int kFailed = 9;  // its process takes back what it has made
  if (progress.step == kFailed) return 0;
  // No process of its own works while the kernel does; 0 and 1 would be whole groups and the system.
  if (progress.pid < 2 || progress.pid == getpid()) return 0;
  if (kill(progress.pid, SIGTERM) == 0 || kill(progress.pid, SIGKILL) == 0) return 0;
  return FAIL(kErrFailure, "failed to kill iscsitrg.cgi for (lid: %d, pid: %d), errno=%m", progress.lid, progress.pid);
}

int TEBOVolStopCGI(const char *volumePath) {
  const AsRoot root;
  if (!volumePath) return FAIL(kErrBadParameter, "bad paramters");
  int result = 0;
  for (int lid = 1; lid <= ISCSI_MAX_LID; lid++)
    if (Stop(lid, WithoutSlash(volumePath)) < 0) result = -1;
  return result;
}
