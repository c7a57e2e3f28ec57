#include "common/common.h"

#include <tebosdk/external.h>
#include <tebosdk/mail.h>

#include "common/alerts/mail_texts.h"
#include "common/alerts/system_values.h"
#include "common/utf8.h"
#include "sms/sms_internal.h"

namespace {

std::string SerialNumber() {
  const KeepRecord keep;
  char serial[256] = "";
  return TLIBGetOriginalSerialNumber(serial, sizeof serial) == 0 ? serial : "Unknown SN";
}

// What each message may name. Only the system's own names are the caller's to change.
int AddOwnSmsValues(PTLIBSZHASH *values) {
  auto own = SystemValues(OwnAddresses("8000"));
  if (!own) return -1;
  own->emplace_back("%HOST_SN%", SerialNumber());
  for (const auto &[place, value] : *own) {
    const std::string_view name = place;
    const bool isCallers = name == "%OSNAME%" || name == "%STORBRICK%" || name == "%HOST_SN%";
    if (isCallers && TLIBCSzHashGetValue(*values, place)) continue;
    if (TLIBCSzHashSetValue(values, place, value.c_str()) < 0) return FAILED_BY("Failed to set %s", place);
  }
  return 0;
}

}  // namespace

int TEBOSmsReadByTagAndConvert(const char *language, const char *tag, const char *sepChar, char *text, int textSize,
                               PTLIBSZHASH *values, const char *textFolder) {
  const AsRoot root;
  if (!language || !tag || !sepChar || !text || textSize <= 0) return FAIL(kErrBadParameter, "Bad parameter.");
  const std::string folder = textFolder ? textFolder : "", spoken = folder.empty() ? MailLanguage(language) : "enu";
  const auto section = EventSection(folder, spoken, tag);
  if (!section)
    return FAIL(kErrNotFound, "Failed to read SMS message tag [%s] of %s.", tag, MailsFile(folder, spoken).c_str());
  std::string subject;
  for (const std::string_view line : Split(*section, "\n")) {
    constexpr std::string_view kSubject = "Subject: ";
    const size_t start = line.find(kSubject);
    if (start != std::string_view::npos) subject += line.substr(start + kSubject.size());
  }
  if (subject.empty()) return FAIL(kErrMalformed, "SMS message tag [%s] has no subject.", tag);
  StringHash own;
  if (!own) return FAIL(kErrNoMemory, "Failed to alloc memory for hash.");
  if (!values || !*values) values = &own.get;
  if (AddOwnSmsValues(values) < 0) return FAILED("Failed to convert SMS message.");
  TEBOMailConvertToL10NString(values, language);  // a value that can't be translated stays
  std::string message;
  for (const char letter : FillPlaces(subject, *values))
    if (letter == ' ')
      message += sepChar;
    else if (letter != '\n')
      message += letter;
  CopyText(text, static_cast<size_t>(textSize), CutUtf8(message, static_cast<size_t>(textSize) - 1));
  return 0;
}
