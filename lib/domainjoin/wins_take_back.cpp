// An operation on the domain that fails, or is killed, is taken back: what it changes is kept beside until it has ended.
#include "common/common.h"

#include <tebosdk/service.h>
#include <tebosdk/servicecfg.h>

#include "common/directory/name_switch.h"
#include "domainjoin/domainjoin_internal.h"

namespace {

constexpr struct {
  const char *file, *copy;
} kKept[] = {{kSambaConf, "/usr/tebo/etc/smb.conf.bak"},
             {kWorkgroupFile, "/usr/tebo/etc/private/workgroup.bak"},
             {kControllerFile, "/usr/tebo/etc/private/pdc_ip.bak"},
             {kControllersFile, "/usr/tebo/etc/private/kdc_ip.bak"},
             {kKerberosConf, "/usr/tebo/etc/private/krb5.conf.bak"}};

constexpr char kPaused[] = "paused";

int Copy(const char *from, const char *to, mode_t mode) {
  const auto text = ReadFile(from);
  if (!text && errno != ENOENT) return FAIL(kErrRead, "Failed to read %s, errno=%m", from);
  if (!text) return unlink(to) == 0 || errno == ENOENT ? 0 : FAIL(kErrUnlink, "Failed to remove %s, errno=%m", to);
  const int code = ReplaceFile(to, *text, mode);
  return code ? FAIL(code, "Failed to write %s, errno=%m", to) : 0;
}

// Only the domain's keys: others may have changed the rest meanwhile.
int TakeBackSamba() {
  const auto old = ReadSambaGlobal(kKept[0].copy);
  if (!old) return FAILED_BY("Failed to read %s", kKept[0].copy);
  return ChangeSambaGlobal([&](SambaSection &global) {
    for (const char *key : kDomainKeys)
      if (const auto value = (*old)[key]; !value)
        global.Remove(key);
      else if (!global.Set(key, *value))
        return false;
    return true;
  });
}

bool LooksUpDomain() {
  const std::string text = ReadFile("/etc/nsswitch.conf").value_or("");
  return WithService(text, "passwd", "winbind", true) == text;
}

// Whether the machine's other programs, and its next start, take it for a member or not, as Samba does.
bool IsKnownAs(bool joined) {
  int runKey;
  return (KeyValue(kSettings, "domainjoined") == "yes") == joined &&
         TLIBServicecfgRunKeyGet("winbindd", &runKey) == 0 && (runKey != TLIB_SERVICE_RUNKEY_DISABLE) == joined;
}

}  // namespace

int BeginToChange() {
  for (const auto &[file, copy] : kKept)
    if (Copy(file, copy, 0600) < 0) return -1;
  const int code = ReplaceFile(kUnfinished, "");
  return code ? FAIL(code, "Failed to write %s, errno=%m", kUnfinished) : 0;
}

int EndChange() {
  return unlink(kUnfinished) == 0 || errno == ENOENT ? 0
                                                     : FAIL(kErrUnlink, "Failed to remove %s, errno=%m", kUnfinished);
}

int TakeBack() {
  if (access(kUnfinished, F_OK) != 0) return errno == ENOENT ? 0 : RECORD(kErrOpen);
  LOG(LOG_ERR, "Restore");
  unlink(kJoinConf);
  // What could not be put back is tried again by the next operation.
  int result = TakeBackSamba();
  if (result == 0) {
    const bool joined = TEBOWinsIsJoined();
    if (LooksUpDomain() != joined) result = TEBOWinWinbindd(joined);
    if (!IsKnownAs(joined) && TEBOSetDomainConfig(joined) < 0) result = -1;
  }
  for (const auto &[file, copy] : kKept)
    if (file != kKept[0].file && Copy(copy, file, 0644) < 0) result = -1;
  if (ResumeSamba() < 0 || result < 0) return FAILED("The machine is not as it was before");
  return EndChange();
}

int PauseSamba() {
  // Noted before, since a service whose reason to pause has gone may still have to be started.
  if (const int code = ReplaceFile(kUnfinished, kPaused))
    return FAIL(code, "Failed to write %s, errno=%m", kUnfinished);
  for (const char *service : kSambaServices)
    if (TLIBServicePauseByReason(service, kPauseReason) < 0)
      return FAILED_BY("win network error: failed to pause %s", service);
  return 0;
}

int ResumeSamba() {
  if (ReadFile(kUnfinished) != kPaused) return 0;
  int result = 0;
  for (const char *service : kSambaServices)
    if (TLIBServiceResumeByReason(service, kPauseReason) < 0) result = FAILED_BY("Resume %s failed", service);
  return result;
}
