/*
 * Holds the one wrapper around quotactl that the quota code shares, with the user lookup, the sync
 * and the format query beside it. Errors of the kernel become the library's codes, recorded at the
 * caller's place in the source.
 */
#include "common/common.h"

#include <pwd.h>
#include <sys/quota.h>
#include <tebosdk/user.h>

#include "quota/quota_internal.h"

int QuotaControl(int command, const char *device, uint32_t id, void *data, Place caller) {
  if (quotactl(command, device, static_cast<int>(id), static_cast<char *>(data)) == 0) return 0;
  // GetState of a QuotaVolume depends on kErrQuotaOff: it takes that code for "off" and other
  // failures for "unknown".
  const int code = errno == ESRCH    ? kErrQuotaOff
                   : errno == EINVAL ? kErrQuotaArgument
                   : errno == ENOENT ? kErrVanished
                                     : kErrQuery;
  TLIBCErrSetEx(code, caller.file, caller.line);
  return -1;
}

std::optional<uint32_t> UserNumber(const char *name, Place caller) {
  uint32_t uid;
  if (TEBOUserGetUGID(name, &uid, nullptr) == 0) return uid;
  passwd entry, *found = nullptr;  // an account that only the system itself knows
  std::string buffer(16384, '\0');
  // An unknown name is no error to getpwnam_r: it returns 0 and leaves found null, so both need a
  // test.
  if (getpwnam_r(name, &entry, buffer.data(), buffer.size(), &found) == 0 && found) return found->pw_uid;
  return FAIL_AT(caller, kErrNoSuchUser, "No user %s", name);
}

int TEBOQuotaSync(int group, const char *device) {
  const AsRoot root;
  if (!device) return RECORD(kErrBadParameter);
  return QuotaControl(QCMD(Q_SYNC, group ? GRPQUOTA : USRQUOTA), device, 0, nullptr);
}

int TEBOQuotaFmtGet(const char *device) {
  const AsRoot root;
  if (!device) return RECORD(kErrBadParameter);
  uint32_t format = 0;
  return QuotaControl(QCMD(Q_GETFMT, USRQUOTA), device, 0, &format) < 0 ? -1 : static_cast<int>(format);
}
