#include "common/common.h"

#include <tebosdk/sysnotify.h>

#include "common/fields.h"
#include "common/mail_texts.h"

namespace {

std::optional<std::string> ReadSubject(const std::string &path, const char *event) {
  constexpr std::string_view kSubject = "Subject:";
  const std::string section = MailSection(path, event).value_or("");
  for (const std::string_view line : Fields(section, '\n'))
    if (line.starts_with(kSubject)) return std::string(Trim(line.substr(kSubject.size())));
  return std::nullopt;
}

// What administrators have written themselves comes first.
std::optional<std::string> FindSubject(const char *event) {
  const auto own = ReadSubject(kOwnMails, event);
  const std::string language = MailLanguage(KeyValue(kSettings, "maillang").value_or(""));
  return own ? own : ReadSubject(kSystemTexts + language + "/mails", event);
}

}  // namespace

int TEBOSysNotifySendNotifiction(const char *event, PTLIBSZHASH *values) {
  if (!event) return FAIL(kErrBadParameter, "Wrong parameters");
  const auto subject = FindSubject(event);
  if (!subject) return FAIL(kErrNotFound, "Failed to get mail content of %s.", event);
  constexpr char kDesktop[] = "/usr/tebo/bin/tebopxmnotify";
  if (access(kDesktop, X_OK) == 0)
    Run({kDesktop, "@administrators", "pxmnotify:system_event", FillPlaces(*subject, values ? *values : nullptr)});
  return 0;
}
