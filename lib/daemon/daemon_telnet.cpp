#include "common/common.h"

#include "base/change.h"
#include "base/deadline.h"
#include "common/lines.h"
#include "common/turn.h"
#include "daemon/daemon_internal.h"

namespace {

constexpr char kInetd[] = "/etc/inetd.conf", kPid[] = "/var/run/inetd.pid";

bool IsTelnet(std::string_view line) {
  const auto words = Split(line);
  return !words.empty() && words[0] == "telnet";
}

int Store(const TEBO_SERVICE_INFO &service, bool on) {
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_EXCLUSIVE, 5);
  if (!lock) return FAIL(kErrLock, "lock %s failed", "LOCK_TEBOINFO");
  const auto change = [&](std::string &text) {
    text = WithLine(text, IsTelnet, on ? "telnet\tstream\ttcp\tnowait\troot\t/usr/sbin/telnetd\ttelnetd" : nullptr);
    return true;
  };
  if (const int code = ChangeFile(kInetd, change, {.create = true}))
    return FAIL(code, "Failed to change %s, errno=%m", kInetd);
  return SetSetting(service.runkey, on ? "yes" : "no");
}

// The settings are free again when the daemon starts, which may take long.
int Apply(const TEBO_SERVICE_INFO &service, bool on) {
  if (Store(service, on) < 0) return -1;
  const int restarted = RunDaemonScript(service.script, "restart");
  if (!on) TLIBCKill("telnetd", 1);  // when no more of them can begin
  // An inetd that has nothing to serve may not start; one that runs on serves what it did.
  if (restarted < 0 && (on || TLIBCProcAliveByPidFile(kPid) == 1)) return -1;
  for (Deadline end(10); on && TLIBCProcAliveByPidFile(kPid) != 1;)
    if (!end.Sleep()) return FAIL(kErrJobNotRunning, "inetd doesn't run");
  return 0;
}

int Switch(const TEBO_SERVICE_INFO &service, bool on) {
  constexpr int kSeconds = 60;
  const Turn turn(kInetd + std::string(".restart"), kSeconds);  // else one would answer for what the other does
  if (!turn) return -1;
  const bool wasOn = TEBONetServiceEnable(service.runkey) == 1;
  if (Apply(service, on) == 0) return 0;
  const KeepRecord record;
  if (on && !wasOn) Apply(service, false);  // or the next start of inetd would open it
  return -1;
}

}  // namespace

int TEBOServiceTelnet(const TEBO_SERVICE_INFO *service, int action) {
  const AsRoot root;
  if (INVALID(!service || !service->script || !service->runkey || action < LEGACY_START || action > LEGACY_RESTART))
    return -1;
  return action == LEGACY_RESTART ? TEBOServiceSTDAction(service, action) : Switch(*service, action == LEGACY_START);
}

int TEBOServiceTelnetStatus() {
  const AsRoot root;
  const std::string text = ReadFile(kInetd).value_or("");
  const auto lines = Split(std::string_view(text), "\n");
  return std::any_of(lines.begin(), lines.end(), IsTelnet) && TLIBCProcAliveByPidFile(kPid) == 1 &&
         TEBONetServiceEnable("runtelnet") == 1;
}
