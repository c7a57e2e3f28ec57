#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/ha.h>
#include <tebosdk/system.h>

#include "common/tmp_files.h"

namespace {

constexpr char kUpsFlag[] = "/tmp/ups_safe_shutdown";
constexpr int kGoingDown = 5;

// The tool goes on by itself: the caller may be one of the processes that it ends.
void Start(const char *tool, const char *argument = nullptr) {
  const pid_t pid = TLIBCProcForkChildNoWait();
  if (pid == 0) {
    TLIBCExecl(tool, TLIBC_EXEC_REPLACE, argument, nullptr);
    _exit(127);
  }
  if (pid < 0) LOG(LOG_ERR, "Failed to start %s, errno=%m", tool);
}

void ShutDownForUps(int mode) {
  TLIBSystemSafeShutdownSet(0);
  if (mode == TLIB_SYS_FAST_REBOOT) return LOG(LOG_ERR, "unknown option");
  const char *runlevel = mode == TLIB_SYS_POWEROFF ? "0" : "6";
  Start("/sbin/telinit", runlevel);
  LOG(LOG_ERR, "System is on safe mode, change runlevel to %s", runlevel);
}

}  // namespace

void TLIBSysInit(int mode) {
  const AsRoot root;
  if (INVALID(mode < TLIB_SYS_POWEROFF || mode > TLIB_SYS_FAST_REBOOT)) return;
  const char *request = mode == TLIB_SYS_REBOOT ? "reboot" : "poweroff";
  TEBOHWExternalControl(0x4003, 0, nullptr);
  if (TLIBSystemIsSafeShutdown()) return ShutDownForUps(mode);
  if (TEBOSystemGetBootStep() == kGoingDown) return LOG(LOG_ERR, "System is shutting down, skip %s request.", request);
  const Fd lock(TLIBSysUpgradeLock());
  if (!lock) return LOG(LOG_ERR, "Failed to get lock, skip %s request.", request);
  if (fcntl(lock.Get(), F_SETFD, FD_CLOEXEC) < 0)
    return LOG(LOG_ERR, "Failed set fd colexec, skip %s request.", request);
  if (TEBOHAIsRunning()) TEBOHAStop();
  if (mode == TLIB_SYS_FAST_REBOOT && !MakeOwnFile("/tmp/.KexecReboot"))
    LOG(LOG_ERR, "Failed to touch %s", "/tmp/.KexecReboot");
  Start(mode == TLIB_SYS_POWEROFF ? "/sbin/poweroff" : "/sbin/reboot");
}

int TLIBSystemSafeShutdownSet(int on) {
  const AsRoot root;
  if (!on) return unlink(kUpsFlag);
  return MakeOwnFile(kUpsFlag) ? 0 : FAIL(kErrOpen, "Failed to create %s, errno=%m", kUpsFlag);
}

int TLIBSystemIsSafeShutdown() {
  const AsRoot root;
  return TEBOSystemGetBootStep() == kGoingDown && IsOwnFile(kUpsFlag);
}
