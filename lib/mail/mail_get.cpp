#include "common/common.h"

#include <strings.h>
#include <tebosdk/crypt.h>

#include "base/change.h"
#include "common/time_limit.h"
#include "common/tmp_files.h"
#include "mail/mail_internal.h"

namespace {

// Empty when there is none: a server that refuses the login says so when a mail is sent.
std::string NewAccessToken() {
  if (Run(WithinSeconds(60, {"/usr/tebo/bin/notification_refresh_token"})) != 0) {
    LOG(LOG_ERR, "Failed to exec update access token command.");
    return {};
  }
  const auto token = OwnKeyValue("/tmp/tebosmtpoauth.conf", "smtp_access_token");
  if (!token) LOG(LOG_ERR, "Failed to get access token.");
  return token.value_or("");
}

char *Decipher(const std::string &secret) {
  std::string plain((secret.size() + 3) / 4 * 3 + 1, '\0');
  return TLIBCryptSzDecrypt(secret.c_str(), plain.data(), static_cast<int>(plain.size())) ? strdup(plain.c_str())
                                                                                          : nullptr;
}

}  // namespace

void PrepareMailSettings() {
  struct stat file;
  if (stat(kMailSettings, &file) == 0) {
    if (file.st_mode & 077) chmod(kMailSettings, 0600);
    return;
  }
  const auto defaults = ReadFile("/usr/tebo/etc.defaults/tebosmtp.conf");
  const auto fill = [&](std::string &text) {
    if (!defaults || access(kMailSettings, F_OK) == 0) return false;  // another process has just made them
    text = *defaults;
    return true;
  };
  if (ChangeFile(kMailSettings, fill, {.create = true, .mode = 0600}) != 0)
    LOG(LOG_ERR, "Failed to create %s, errno=%m", kMailSettings);
}

int TEBOMailGet(TEBOMAIL *mail) {
  const AsRoot root;
  if (!mail) return FAIL(kErrBadParameter, "Bad parameter.");
  *mail = {};
  PrepareMailSettings();
  StringHash settings;  // read at once: never half of what another process writes
  if (!settings || TLIBCFileGetKeys(kMailSettings, nullptr, &settings.get, "=") < 0)
    return FAILED_BY("Failed to get SMTP settings.");
  const auto value = [&](const char *key) {
    const char *text = settings[key];
    return text ? text : "";
  };
  const auto is = [&](const char *key, const char *expected) { return strcasecmp(value(key), expected) == 0; };

  const int port = atoi(value("eventport"));
  mail->port = port == 0 ? 25 : port;
  mail->auth = is("eventauth", "google_oauth") ? 2 : is("eventauth", "yes") ? 1 : 0;
  mail->ssl = is("eventusessl", "yes");
  mail->password = Decipher(mail->auth == 2 ? NewAccessToken() : value("eventpasscrypted"));
  if (!mail->password && mail->auth) return TEBOMailFree(mail), FAILED_BY("TLIBCryptSzDecrypt failed");
  if (!mail->password) mail->password = strdup("");  // which nobody asks for
  const std::pair<char **, const char *> texts[] = {
      {&mail->server, "eventsmtp"},
      {&mail->user, "eventuser"},
      {&mail->mail1, "eventmail1"},
      {&mail->mail2, "eventmail2"},
      {&mail->subjectPrefix, "eventsubjectprefix"},
      {&mail->senderName, "smtp_from_name"},
      {&mail->senderAddress, "smtp_from_mail"},
  };
  for (const auto &[text, key] : texts)
    if (!(*text = strdup(value(key)))) return TEBOMailFree(mail), FAIL(kErrNoMemory, "Failed to get %s.", key);
  return 0;
}

void TEBOMailFree(TEBOMAIL *mail) {
  if (!mail) return;
  for (char **text : {&mail->server, &mail->user, &mail->password, &mail->mail1, &mail->mail2, &mail->subjectPrefix,
                      &mail->textFolder, &mail->senderName, &mail->senderAddress})
    free(std::exchange(*text, nullptr));
}

int TEBOMailSetTextDir(TEBOMAIL *mail, const char *folder) {
  if (INVALID(!mail || !folder)) return -1;
  char *copy = strdup(folder);
  if (!copy) return RECORD(kErrNoMemory);
  free(std::exchange(mail->textFolder, copy));
  return 0;
}
