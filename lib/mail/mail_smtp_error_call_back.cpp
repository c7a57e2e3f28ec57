#include "common/common.h"

#include <tebosdk/log.h>

#include "common/alerts/mail_texts.h"
#include "common/tmp_files.h"
#include "mail/mail_internal.h"

// Servers answer in the code page of their country; the file that a caller waits for has room for one line.
static std::string ReadableReason(const char *message) {
  std::string text = message;
  if (!TLIBCUnicodeIsUTF8(message)) {
    std::string converted(text.size() * 3 + 1, '\0');
    const int codePage = TLIBCCodepageValueParse(1, "chs");
    if (TLIBCUnicodeStrCPToUTF8(codePage, message, converted.data(), static_cast<int>(converted.size())) > 0 &&
        converted[0])
      text = converted.c_str();
  }
  return OneLine(text);
}

void TEBOMailSMTPErrorCallBack(const char *message) {
  const AsRoot root;
  if (INVALID(!message)) return;
  const std::string text = ReadableReason(message), file = Format("/tmp/tebosmtp_errmsg.%d", getpid());
  if (IsOwnFile(file.c_str()) && !SetOwnKeyValue(file.c_str(), "smtp_err_msg", text.c_str()))
    LOG(LOG_ERR, "Failed to write %s", file.c_str());
  TEBOLogSet1(1, 3, 0x11100800, text.c_str(), "", "", "");
  LOG(LOG_ERR, "Failed to send email. (%s)", text.c_str());
  RECORD(kErrMail);
}
