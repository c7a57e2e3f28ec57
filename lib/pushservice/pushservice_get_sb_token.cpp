#include "common/common.h"

#include "pushservice/pushservice_internal.h"

namespace {

constexpr size_t kTokenSize = 46;

int StoreSettings(std::initializer_list<std::pair<const char *, const char *>> set, PTLIBSZHASH gone = nullptr) {
  StringHash pairs;
  for (const auto &[key, value] : set)
    if (!pairs || !pairs.Set(key, value)) return RECORD(kErrNoMemory);
  return TLIBCFileSetKeys(kSettings, pairs.get, gone, nullptr) < 0 ? FAILED_BY("TLIBCINFOSetKeyValue failed.") : 0;
}

int RenewSbToken(char (&token)[kTokenSize], const char *serial) {
  char reply[4096];
  if (TEBOPushserviceUpdateSbToken(reply, sizeof reply) < 0) return FAILED("TEBOPushserviceUpdateSbToken failed.");
  if (TEBOPushserviceGetResponseValue(reply, "sb_token", token, sizeof token) < 1 || !*token)
    return FAIL(kErrMalformed, "TEBOPushserviceGetResponseValue failed, response: %s", reply);
  StoreSettings(
      {{kSbTokenKey, token}, {kSbSerialKey, serial}});  // on a full disk it serves once, for the alert of that
  return 0;
}

// The number may have been stored cut to one of the buffers that it was once read into.
bool IsSameSerial(std::string_view serial, std::string_view stored) {
  return serial == stored || ((stored.size() == 15 || stored.size() == 31) && serial.starts_with(stored));
}

// The disks are in another appliance: its owner may be somebody else.
int ForgetAccounts() {
  StringHash gone;
  if (!gone || !gone.Set(kSbTokenKey, "") || !gone.Set(kSbSerialKey, "")) return RECORD(kErrNoMemory);
  return StoreSettings({{"pushservice_mobile_enabled", "no"},
                        {"pushservice_msn_enabled", "no"},
                        {"pushservice_skype_enabled", "no"},
                        {"pushservice_mail_enabled", "no"},
                        {"pushservice_msn_account", ""},
                        {"pushservice_skype_account", ""},
                        {"pushservice_mail_account", ""},
                        {"pushservice_msn_bot", "--"},
                        {"pushservice_skype_bot", "--"}},
                       gone.get);
}

}  // namespace

int TEBOPushserviceGetSbToken(char *serial, size_t serialSize, char *token, size_t tokenSize) {
  const AsRoot root;
  char number[36], renewed[kTokenSize];
  if (INVALID(!serial || !token)) return -1;
  if (TEBOPushserviceGetSbSerial(number, sizeof number) < 0) return FAILED("GetSbSerial failed");
  CopyText(serial, serialSize, number);
  StringHash settings;
  if (TLIBCFileGetKeys(kSettings, nullptr, &settings.get, "=") < 0) return FAILED("TLIBCFileGetKeyValue failed");
  const auto stored = [&settings](const char *key) { return std::string(settings[key] ? settings[key] : ""); };
  const std::string storedToken = stored(kSbTokenKey), storedSerial = stored(kSbSerialKey);
  if (storedToken.empty() || storedSerial.empty()) {
    if (RenewSbToken(renewed, number) < 0) return FAILED("GenerateSbToken Failed");
    CopyText(token, tokenSize, renewed);
    return 0;
  }
  if (IsSameSerial(number, storedSerial)) {
    CopyText(token, tokenSize, storedToken);
    return 0;
  }
  ForgetAccounts();
  return FAIL(kErrMismatch, "Serial number has been changed");
}
