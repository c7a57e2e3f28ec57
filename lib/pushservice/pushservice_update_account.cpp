/*
 * Sends the server this device's own details and its mail, MSN and Skype accounts. The public
 * functions check their arguments, build a list of parameters and end in Update, which makes the
 * request, reads the reply and keeps a yes/no flag for each subject in the settings. MSN and Skype
 * go through UpdateMessenger, since they differ only by name. A null account turns an update into
 * a cancellation. The reply buffer is the caller's, and keeps the answer for it after a failure
 * too.
 */
#include "common/common.h"

#include "pushservice/pushservice_internal.h"

namespace {

// Tells the server something, and the settings whether it knows. 0 or -1.
int Update(const char *flag, const char *what, const char *page, const QpdParameters &parameters, char *reply,
           size_t size, Place caller = Here()) {
  // The flag falls before the request goes out, so a failure or a power cut in between leaves "no"
  // and not an outdated "yes". When it can't be lowered nothing is sent.
  if (KeyValue(kSettings, flag) == "yes" && SetSetting(flag, "no", caller) < 0) return -1;
  if (SendQpdParameters(page, parameters, reply, size, nullptr, caller) < 0) return -1;
  // A request that got an answer is not yet a success: without a confirmation in the reply the
  // flag is not raised and the call fails.
  if (IsConfirmed(reply)) {
    // On a full disk the server is told again next time.
    static_cast<void>(SetSetting(flag, "yes", caller));
    return 0;
  }
  return FAIL_AT(caller, kErrMalformed, "Failed to update %s to QPD server, response: %s", what, reply);
}

// The name goes into the action, the flag and the log text: "skype" with an account gives
// "update_skype_account", without one "cancel_skype_account". Both use the flag
// "pushservice_skype_account_updated", so "yes" can also mean that the server knows of the
// cancellation.
int UpdateMessenger(const std::string &name, const char *account, const char *category, char *reply, size_t size,
                    Place caller = Here()) {
  QpdParameters parameters = {{"action", (account ? "update_" : "cancel_") + name + "_account", ""}};
  if (account) parameters.push_back({"bot_name", "true", ""});
  parameters.push_back({"event_category", category, ""});
  if (account) parameters.push_back({"account", account, ""});
  parameters.push_back({"sb_token", SbToken(), "Failed to get sb token."});
  return Update(("pushservice_" + name + "_account_updated").c_str(), (name + " account").c_str(), "im.php", parameters,
                reply, size, caller);
}

}  // namespace

int TEBOPushserviceUpdateSbInfo(char *reply, size_t size) {
  const AsRoot root;
  // The reply is emptied next because DropRefusedToken reads it after any failure, also one that
  // came before the request was sent.
  if (INVALID(!reply || size == 0)) return -1;
  *reply = '\0';
  std::string serial;
  // The same call fetches the serial, so it must come before the list that uses both. The token is
  // kept because DropRefusedToken needs the very one that was sent.
  const auto token = SbToken(&serial);
  const QpdParameters parameters = {{"action", "sb_info", ""},
                                    {"model", KeyValue(kSettings, "unique"), "Cant get model name"},
                                    {"sb_version", SbVersion(), "Cant get build version"},
                                    {"sb_token", token, "Failed to get sb token."},
                                    {"sb_sn", serial, ""},
                                    {"hostname", SbHostName(), "TEBOLnxGetHostname failed."},
                                    {"lan", SbLanguage(), ""}};
  const int result = Update(kSbInfoFlag, "sb info", "register.php", parameters, reply, size);
  if (result < 0) DropRefusedToken(reply, token);
  return result;
}

int TEBOPushserviceUpdateMailAccount(const char *account, const char *category, int resend, char *reply, size_t size) {
  const AsRoot root;
  // The account is not tested here, as null asks for a cancellation. An empty text is not null and
  // counts as an update.
  if (!category || !reply || size == 0)
    return FAIL(kErrBadParameter, "TEBOPushserviceUpdateMailAccount failed: wrong parameter");
  QpdParameters parameters = {{"target_type", "mail", ""},
                              {"action", account ? "update_account" : "cancel_account", ""}};
  if (account) parameters.push_back({"account", account, ""});
  parameters.push_back({"event_category", category, ""});
  if (resend) parameters.push_back({"resend_verify", "true", ""});
  parameters.push_back({"sb_token", SbToken(), "Failed to get sb token."});
  parameters.push_back({"lan", SbLanguage(), ""});
  parameters.push_back({"hostname", SbHostName(), "Can't get hostname"});
  return Update("pushservice_mail_account_updated", "mail account", "connect.php", parameters, reply, size);
}

int TEBOPushserviceUpdateMsnAccount(const char *account, const char *category, char *reply, size_t size) {
  const AsRoot root;
  if (!category || !reply || size == 0)
    return FAIL(kErrBadParameter, "TEBOPushserviceUpdateMsnAccount failed: wrong parameter");
  return UpdateMessenger("msn", account, category, reply, size);
}

int TEBOPushserviceUpdateSkypeAccount(const char *account, const char *category, char *reply, size_t size) {
  const AsRoot root;
  if (!category || !reply || size == 0)
    return FAIL(kErrBadParameter, "TEBOPushserviceUpdateSkypeAccount failed: wrong parameter");
  return UpdateMessenger("skype", account, category, reply, size);
}
