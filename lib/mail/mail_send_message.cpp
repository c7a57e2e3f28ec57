#include "common/common.h"

#include <dlfcn.h>

#include "common/alerts/mail_texts.h"
#include "common/alerts/system_values.h"
#include "common/background.h"
#include "common/spare_descriptors.h"
#include "mail/mail_internal.h"

namespace {

// The library that sends mails, open as long as there is one to send.
class SmtpLibrary {
 public:
  SmtpLibrary() : library_(dlopen("libtebosmtp.so", RTLD_NOW | RTLD_GLOBAL)) {
    if (!library_) {
      LOG(LOG_ERR, "dlopen failed. (%s)", dlerror());
      return;
    }
    isWhole_ =
        Find("TEBOSMTPSendEmail", &send) && Find("TEBOSMTPFreeTEBOSMTP", &release) && Find("SzBase64Encode", &encode);
  }
  explicit operator bool() const { return isWhole_; }

  decltype(&TEBOSMTPSendEmail) send = nullptr;
  decltype(&TEBOSMTPFreeTEBOSMTP) release = nullptr;
  decltype(&SzBase64Encode) encode = nullptr;

 private:
  template <class Function>
  bool Find(const char *name, Function *function) {
    *function = reinterpret_cast<Function>(dlsym(library_.get(), name));
    if (!*function) LOG(LOG_ERR, "dlsym failed. (%s)", dlerror());
    return *function;
  }

  Owned<void, dlclose> library_;
  bool isWhole_ = false;
};

// The settings, with the administrators' own text of this event if there is one.
int ReadSettings(const char *tag, TEBOMAIL *mail) {
  if (TEBOMailGet(mail) < 0) return FAILED("Failed to get mail setting.");
  return HasOwnMailText(tag) ? TEBOMailSetTextDir(mail, kOwnMailTexts) : 0;
}

std::string SenderName(const char *tag, const TEBOMAIL &mail) {
  char name[256] = "";
  if (strcmp(tag, "krl_relaying_tag") == 0 &&  // the central management's mails, which the system passes on
      TLIBCFileGetSectionValue("/var/packages/KRL/target/ui/texts/enu/strings", "app", "displayname", name,
                               sizeof name) == 0)
    return name;
  if (IsSet(mail.senderName)) return mail.senderName;
  return ShortHostName() + " - " + KeyValue(kSettings, "mailfrom").value_or("StorBrick");
}

std::string WithPrefix(const char *prefix, const char *subject) {
  if (!IsSet(prefix)) return subject;
  if (strlen(prefix) + strlen(subject) <= 511) return std::string(prefix) + subject;
  LOG(LOG_NOTICE, "subject with prefix is too long (>511 char).");
  return subject;
}

void Send(const char *tag, PTLIBSZHASH *values, const char *recipient, const TEBOMAIL &mail) {
  const std::string language = KeyValue(kSettings, "maillang").value_or("enu");
  char subject[512];
  char *text = nullptr;
  const int result =
      TEBOMailReadByTagAndConvertRealEx(language.c_str(), tag, subject, sizeof subject, &text, values, mail.textFolder);
  Heap<char> body(text);
  if (result < 0) return LOG(LOG_ERR, "Failed to get mail content.");
  const auto enabled = KeyValue(kSettings, "smtp_mail_enabled");
  if (!enabled) return LOG(LOG_ERR, "Failed to get mail enabled.");
  if (enabled != "yes" || !IsSet(mail.server) || !IsSet(mail.mail1)) return;

  const SmtpLibrary library;
  if (!library) return;
  TEBOSMTP smtp{};
  const std::unique_ptr<TEBOSMTP, decltype(library.release)> release(&smtp, library.release);
  if (TEBOMailFillSMTPStruct(&smtp, &mail, SenderName(tag, mail).c_str(), recipient) < 0)
    return LOG(LOG_ERR, "Failed to fill SMTP struct.");
  const std::string whole = WithPrefix(mail.subjectPrefix, subject);
  const Heap<char> encoded(library.encode(whole.c_str(), static_cast<int>(whole.size())));
  if (!encoded) return LOG(LOG_ERR, "Failed to do base64 encode on subject.");
  smtp.subject = strdup(Format("=?UTF-8?B?%s?=", encoded.get()).c_str());
  smtp.headers = strdup("Content-Type: text/plain; charset=utf-8\nContent-Transfer-Encoding: 8bit\n");
  smtp.body = body.release();
  library.send(&smtp, TEBOMailSMTPErrorCallBack);
}

}  // namespace

void TEBOMailSendMessage(const char *tag, PTLIBSZHASH *values, const char *recipient, const TEBOMAIL *mail) {
  const AsRoot root;
  if (!IsSet(tag)) return;
  const SpareDescriptors spare;
  if (mail) return Send(tag, values, recipient, *mail);
  TEBOMAIL settings{};
  if (ReadSettings(tag, &settings) == 0) Send(tag, values, recipient, settings);
  TEBOMailFree(&settings);
}

void TEBOMailSendMessageWithoutBlock(const char *tag, PTLIBSZHASH *values, const char *recipient,
                                     const TEBOMAIL *mail) {
  const AsRoot root;
  if (!IsSet(tag)) return;
  const SpareDescriptors spare;
  InBackground([=] { TEBOMailSendMessage(tag, values, recipient, mail); });
}
