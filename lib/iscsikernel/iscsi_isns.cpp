// The iSNS server learns of targets through a client, which runs while the machine is connected.
#include "common/common.h"

#include <signal.h>
#include <tebosdk/net.h>

#include "common/time_limit.h"
#include "iscsikernel/iscsikernel_internal.h"

namespace {

constexpr char kIsnsSettings[] = "/usr/tebo/etc/isns.conf", kIsnsClient[] = "/usr/tebo/sbin/devovivu",
               kIsnsPid[] = "/var/run/devovivu.pid", kKeyLine[] = "%s=\"%s\"\n";

// What it makes of the request isn't known, only whether it was asked. The server may never answer, and the target is held.
int RunClient(const char *option, const char *argument, Place caller = Here()) {
  const AsRoot root;
  const Arguments command = {kIsnsClient, option, argument};
  if (Run(WithinSeconds(30, command), caller) >= 0) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to execute '%s'", CommandLine(command).c_str());
  return -1;
}

int SetKey(const char *key, const char *value, Place caller = Here()) {
  const AsRoot root;
  if (TLIBCFileSetKeyValue(kIsnsSettings, key, value, kKeyLine) > 0) return 0;
  LogLineWithRecord(LOG_ERR, caller.file, caller.line, "Failed to set key '%s' to '%s'", key, kIsnsSettings);
  return -1;
}

}  // namespace

int TEBOiSCSIiSNSConfGet(ISCSI_ISNS_CONF *conf) {
  if (!conf) return FAIL(kErrBadParameter, "Bad parameter");
  *conf = {};
  char enabled[16];
  const AsRoot root;
  if (access(kIsnsSettings, F_OK) != 0 && errno == ENOENT) return 0;
  // An empty address is there all the same; then only the other key can tell that the file was read.
  if (TLIBCFileGetKeyValue(kIsnsSettings, "address", conf->address, sizeof conf->address, 0) < 0 ||
      TLIBCFileGetKeyValue(kIsnsSettings, "enabled", enabled, sizeof enabled, 0) < 1)
    return -1;
  conf->enabled = strcmp(enabled, "yes") == 0;
  return 1;
}

int TEBOiSCSIiSNSConfSet(const ISCSI_ISNS_CONF *conf) {
  // A quote or a line break would write other settings.
  if (!conf || !memchr(conf->address, '\0', sizeof conf->address) || strpbrk(conf->address, "\"\\\r\n"))
    return FAIL(kErrBadParameter, "Bad parameter");
  if (SetKey("enabled", conf->enabled ? "yes" : "no") < 0 || SetKey("address", conf->address) < 0) return -1;
  if (!conf->enabled || (!BlTLIBIsIpAddr(conf->address) && !BlTLIBIsDomain(conf->address))) {
    TEBOiSCSIiSNSDisconnect();
    return 0;
  }
  if (TEBOiSCSIiSNSIsConnected()) {
    TEBOiSCSIiSNSDisconnect();
    Pause(1'000'000);
  }
  if (TEBOiSCSIiSNSConnect() < 0) return -1;
  Pause(4'000'000);  // it reaches the server, or gives up
  if (!TEBOiSCSIiSNSIsConnected()) return FAIL(kErrNotReady, "The iSNS client doesn't run");
  IscsiConf all({.flags = ISCSI_LOAD_TARGETS});
  if (!all) return FAILED("Failed to get config");
  for (const ISCSI_TARGET_STRUCT &target : all.Targets())
    if (target.enabled) TEBOiSCSIiSNSTargetRegister(&target);
  return 0;
}

int TEBOiSCSIiSNSConnect() {
  if (TEBOiSCSIiSNSIsConnected()) TEBOiSCSIiSNSDisconnect();
  ISCSI_ISNS_CONF conf;
  // The address may come from an edited file: only one of a server is none of the client's options.
  if (TEBOiSCSIiSNSConfGet(&conf) != 1 || !conf.enabled ||
      (!BlTLIBIsIpAddr(conf.address) && !BlTLIBIsDomain(conf.address)))
    return -1;
  return RunClient("-c", conf.address);
}

int TEBOiSCSIiSNSDisconnect() {
  const AsRoot root;
  const pid_t pid = TLIBCReadPidFile(kIsnsPid);
  return pid < 1 ? pid : kill(pid, SIGTERM);
}

int TEBOiSCSIiSNSIsConnected() {
  const AsRoot root;
  return TLIBCProcAliveByPidFile(kIsnsPid) == 1;
}

int TEBOiSCSIiSNSTargetRegister(const ISCSI_TARGET_STRUCT *target) {
  return target ? RunClient("-r", target->iqn) : FAIL(kErrBadParameter, "Bad parameters");
}

int TEBOiSCSIiSNSTargetDeregister(const ISCSI_TARGET_STRUCT *target) {
  return target ? RunClient("-d", target->iqn) : FAIL(kErrBadParameter, "Bad parameters");
}
