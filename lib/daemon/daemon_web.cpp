// Settings of the web server.
#include "common/common.h"

#include "common/port_ranges.h"
#include "daemon/daemon_internal.h"

static int SetFlag(const char *key, int on, Place caller = Here()) {
  return SetSetting(key, on ? "yes" : "no", caller);
}

static int SetPort(const char *key, const char *port, Place caller = Here()) {
  if (port && ParsePort(port)) return SetSetting(key, port, caller);
  return FAIL_AT(caller, kErrBadParameter, "illegal ports number, port=%s", port ? port : "");
}

int TEBOHttpConfigSet(int on) {
  const AsRoot root;
  return SetFlag("addport", on);
}
int TEBOHttpPortSet(const char *port) {
  const AsRoot root;
  return SetPort("httpport", port);
}
int TEBOHttpsPortSet(const char *port) {
  const AsRoot root;
  return SetPort("httpsport", port);
}
int TEBOHttpRedirectSet(int on) {
  const AsRoot root;
  return INVALID(on != 0 && on != 1) ? -1 : SetFlag("httpredirect", on);
}
int TEBOHTTPSRedirect(int on) {
  const AsRoot root;
  return INVALID(on != 0 && on != 1) ? -1 : SetFlag("redirectHTTPS", on);
}
int TEBOHTTPSSet() {
  const AsRoot root;
  return SetFlag("runHTTPS", 1);
}
int TEBOHTTPSWebSet() {
  const AsRoot root;
  return SetFlag("runWebHTTPS", 1);
}

int TEBOHttpRedirectCheckStatus() {
  const AsRoot root;
  const FileLock lock(LOCK_TEBOINFO | TLIBC_LOCK_SHARED, 5);
  return lock ? TLIBCFileCheckKeyValue(kSettings, "httpredirect", "yes", 1) == 1 : -1;
}

int TEBOServiceIsHttpDefaultConf() {
  const AsRoot root;
  constexpr char kPid[] = "/run/httpd/httpd-sys.pid";
  const int pid = TLIBCReadPidFile(kPid);
  if (pid < 1) return FAILED_BY("%s is not a valid pid file.", kPid), 0;
  const std::string command = ReadFile(Format("/proc/%d/cmdline", pid)).value_or("");
  const auto arguments = Split(std::string_view(command), std::string_view("\0", 1));
  if (arguments.empty() || arguments[0] != "/usr/bin/httpd")
    return FAIL(kErrMismatch, "%s contain a wrong pid.", kPid), 0;
  return std::find(arguments.begin(), arguments.end(), "/etc.defaults/httpd/conf/httpd.conf-sys") != arguments.end();
}
