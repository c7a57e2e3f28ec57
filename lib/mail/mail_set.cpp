#include "common/common.h"

#include <tebosdk/crypt.h>

#include "mail/mail_internal.h"

int TEBOMailSet(const TEBOMAIL *mail) {
  const AsRoot root;
  if (!mail) return FAIL(kErrBadParameter, "Bad parameter.");
  StringHash settings;
  bool isWhole = static_cast<bool>(settings);
  const auto set = [&](const char *key, const char *value) {
    if (value) isWhole = isWhole && settings.Set(key, value);
  };
  set("eventsmtp", mail->server);
  set("eventport", std::to_string(mail->port == 0 ? 25 : mail->port).c_str());
  set("eventauth", mail->auth == 2 ? "google_oauth" : mail->auth ? "yes" : "no");
  set("eventuser", mail->user);
  if (mail->password && mail->auth != 2) {
    std::string secret((strlen(mail->password) + 2) / 3 * 4 + 1, '\0');
    if (!TLIBCryptSzEncrypt(mail->password, secret.data(), static_cast<int>(secret.size())))
      return FAILED_BY("TLIBCryptSzEncrypt failed");
    set("eventpasscrypted", secret.c_str());
  }
  set("eventusessl", mail->ssl ? "yes" : "no");
  set("eventmail1", mail->mail1);
  set("eventmail2", mail->mail2);
  set("eventsubjectprefix", mail->subjectPrefix);
  set("smtp_from_name", mail->senderName);
  set("smtp_from_mail", mail->senderAddress);
  if (!isWhole) return FAIL(kErrNoMemory, "Failed to save SMTP settings.");

  // At once: a new server must never be sent the old one's password.
  PrepareMailSettings();
  if (!Open(kMailSettings, O_WRONLY | O_CREAT, 0600))
    return FAIL(kErrOpen, "Failed to open %s, errno=%m", kMailSettings);
  if (TLIBCFileSetKeys(kMailSettings, settings.get, nullptr, "%s=\"%s\"\n") < 0)
    return FAILED_BY("Failed to save SMTP settings.");
  return 0;
}
