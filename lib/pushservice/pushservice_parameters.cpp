#include "common/common.h"

#include <tebosdk/net.h>

#include "base/change.h"
#include "pushservice/pushservice_internal.h"

int SendQpdParameters(const char *page, const QpdParameters &parameters, char *reply, size_t size, PTLIBSZHASH *files,
                      Place caller) {
  StringHash pairs;
  for (const auto &[name, value, missing] : parameters) {
    if (!value) return FAIL_AT(caller, kErrKeyAbsent, "%s", missing);
    if (!pairs || !pairs.Set(name, value->c_str())) return FAIL_AT(caller, kErrNoMemory, "%s", missing);
  }
  if (TEBOSendQpdRequest(page, pairs.get, files, reply, size) == 0) return 0;
  LogLine(LOG_ERR, caller.file, caller.line, "TEBOSendQpdRequest failed.");
  return -1;
}

bool DropRefusedToken(const char *reply, const std::optional<std::string> &token) {
  if (!strstr(reply, "\"message\":\"ERR_UNAUTHORIZED\"")) return false;
  LOG(LOG_ERR, "SB token is invalid, delete current token ...");
  const ChangeLock lock(FollowLinks(kSettings), 10);
  if (lock.Code() || KeyValue(kSettings, kSbTokenKey) != token) return true;
  return SetSetting(kSbTokenKey, std::nullopt) == 0 && SetSetting(kSbSerialKey, std::nullopt) == 0;
}

std::optional<std::string> SbHostName() {
  char name[64];
  if (TEBOLnxGetHostname(name) <= 0) return std::nullopt;
  return name;
}

std::optional<std::string> SbToken(std::string *serial) {
  char number[36], token[46];
  if (TEBOPushserviceGetSbToken(number, sizeof number, token, sizeof token) < 0) return std::nullopt;
  if (serial) *serial = number;
  return token;
}

std::string SbLanguage() { return KeyValue(kSettings, "maillang").value_or("enu"); }
