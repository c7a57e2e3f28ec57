#include "common/common.h"

#include "common/alerts/mail_texts.h"
#include "mail/mail_internal.h"

namespace {

// Hands leave blanks around what they type.
std::string Typed(const char *text) { return std::string(Trim(text ? text : "")); }

bool IsAddress(const std::string &text) {
  const size_t at = text.find('@');
  return at != 0 && at < text.size() - 1 && text.find_first_of(" \t\r\n<>,;\"\\") == std::string::npos;
}

// Puts an address in front of a list. Without one, the node tells that there is none.
bool Add(TEBOSMTPADDRESS **list, const char *name, const std::string &address) {
  auto *node = static_cast<TEBOSMTPADDRESS *>(calloc(1, sizeof(TEBOSMTPADDRESS)));
  if (!node) return false;
  node->next = std::exchange(*list, node);
  return (!name || (node->name = strdup(name))) && (address.empty() || (node->address = strdup(address.c_str())));
}

}  // namespace

int TEBOMailFillSMTPStruct(TEBOSMTP *smtp, const TEBOMAIL *mail, const char *senderName, const char *recipient) {
  if (!smtp || !mail || !senderName) return FAIL(kErrBadParameter, "Bad parameter.");
  const std::string server = Typed(mail->server);
  if (server.empty()) return FAIL(kErrBadParameter, "SMTP server can't be empty.");
  smtp->port = mail->port;
  smtp->auth = mail->auth;
  smtp->ssl = mail->ssl;
  const auto copy = [](char **to, const char *text) { return !text || (*to = strdup(text)); };
  const std::string user = Typed(mail->user);
  if (!copy(&smtp->server, server.c_str()) || (mail->auth && (!copy(&smtp->user, mail->user ? user.c_str() : nullptr) ||
                                                              !copy(&smtp->password, mail->password))))
    return FAIL(kErrNoMemory, "Failed to copy the SMTP settings.");

  const std::string first = Typed(mail->mail1), second = Typed(mail->mail2), given = Typed(recipient);
  const std::string senders[] = {Typed(mail->senderAddress), first, given, second};
  const std::string *sender = std::find_if(std::begin(senders), std::end(senders), IsAddress);
  if (sender == std::end(senders)) sender = first.empty() ? &given : &first;  // it is told what is wrong with it
  if (!Add(&smtp->sender, senderName, *sender)) return FAIL(kErrNoMemory, "Failed to malloc pFrom.");
  if (!Add(&smtp->recipients, nullptr, given.empty() ? first : given) ||
      (given.empty() && !second.empty() && !Add(&smtp->recipients, nullptr, second)))
    return FAIL(kErrNoMemory, "Failed to malloc pTo.");
  return 0;
}
