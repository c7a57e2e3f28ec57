#include "common/common.h"

#include "common/mail_texts.h"
#include "mail/mail_internal.h"

namespace {

// Puts an address in front of a list. Without one, the node tells that there is none.
bool Add(TEBOSMTPADDRESS **list, const char *name, const char *address) {
  auto *node = static_cast<TEBOSMTPADDRESS *>(calloc(1, sizeof(TEBOSMTPADDRESS)));
  if (!node) return false;
  node->next = std::exchange(*list, node);
  return (!name || (node->name = strdup(name))) && (!IsSet(address) || (node->address = strdup(address)));
}

}  // namespace

int TEBOMailFillSMTPStruct(TEBOSMTP *smtp, const TEBOMAIL *mail, const char *senderName, const char *recipient) {
  if (!smtp || !mail || !senderName) return FAIL(kErrBadParameter, "Bad parameter.");
  if (!IsSet(mail->server)) return FAIL(kErrBadParameter, "SMTP server can't be empty.");
  smtp->port = mail->port;
  smtp->auth = mail->auth;
  smtp->ssl = mail->ssl;
  const auto copy = [](char **to, const char *text) { return !text || (*to = strdup(text)); };
  if (!copy(&smtp->server, mail->server) ||
      (mail->auth && (!copy(&smtp->user, mail->user) || !copy(&smtp->password, mail->password))))
    return FAIL(kErrNoMemory, "Failed to copy the SMTP settings.");

  const char *sender = IsSet(mail->senderAddress) ? mail->senderAddress : IsSet(mail->mail1) ? mail->mail1 : recipient;
  if (!Add(&smtp->sender, senderName, sender)) return FAIL(kErrNoMemory, "Failed to malloc pFrom.");
  const bool isGiven = IsSet(recipient);
  if (!Add(&smtp->recipients, nullptr, isGiven ? recipient : mail->mail1) ||
      (!isGiven && IsSet(mail->mail2) && !Add(&smtp->recipients, nullptr, mail->mail2)))
    return FAIL(kErrNoMemory, "Failed to malloc pTo.");
  return 0;
}
