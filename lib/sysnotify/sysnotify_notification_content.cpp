#include "common/common.h"

#include "base/change.h"
#include "common/alerts/mail_texts.h"
#include "common/lines.h"
#include "sysnotify/sysnotify_internal.h"

namespace {

// The name in a line such as "[DiskFailed]"; nothing when it can't be a section's first.
std::optional<std::string_view> HeaderName(std::string_view line) {
  const size_t end = line.rfind(']');
  if (!line.starts_with('[') || end == std::string_view::npos) return std::nullopt;
  return line.substr(1, end - 1);
}

// Whether an event's text begins before the next line in brackets.
bool BeginsText(std::string_view rest) {
  const size_t subject = rest.find("\nSubject:");
  return subject != std::string_view::npos && subject < rest.find("\n[");
}

// Texts were once written as they are: a line in brackets ends a section only when a text of its own follows, or the system
// has an event of that name.
std::string WithoutSection(std::string_view text, std::string_view tag) {
  const std::string known = Format("%senu/mails", kSystemTexts);
  std::string rest;
  bool isGone = false;
  ForEachLine(text, [&](std::string_view line) {
    const auto name = HeaderName(line);
    if (name == tag)
      isGone = true;
    else if (isGone && name &&
             (BeginsText(text.substr(line.data() + line.size() - 1 - text.data())) || MailSection(known, *name)))
      isGone = false;
    if (!isGone) rest += line;
  });
  return rest;
}

// A blank goes before lines that would begin another event's section.
std::string SectionOf(const char *tag, const char *subject, const char *body) {
  std::string section = Format("[%s]\nSubject: %s\n", tag, OneLine(subject).c_str());
  ForEachLine(std::string(body) + "\n",
              [&](std::string_view line) { section.append(HeaderName(line) ? " " : "").append(line); });
  return section;
}

int ChangeOwnTexts(const char *tag, const std::string &added, Place caller = Here()) {
  const auto change = [&](std::string &text) {
    text = WithoutSection(text, tag);
    if (!added.empty() && !text.empty() && !text.ends_with('\n')) text += '\n';
    text += added;
    return true;
  };
  const int code = ChangeFile(kOwnMails, change, {.create = true});
  return code ? FAIL_AT(caller, code, "Failed to write %s, errno=%m", kOwnMails) : 0;
}

bool IsTag(const char *tag) { return IsSet(tag) && !strpbrk(tag, "\r\n[]"); }

}  // namespace

int TEBOSysNotifyGetNotificationContent(const char *mailsFile, const char *tag, char *subject, int subjectSize,
                                        char *body, int bodySize) {
  const AsRoot root;
  if (!mailsFile || !tag) return FAIL(kErrBadParameter, "bad parameter.");
  constexpr std::string_view kSubject = "Subject:";
  std::optional<std::string> ownSubject;
  std::string text(body ? body : "");
  const std::string section = MailSection(mailsFile, tag).value_or("");
  ForEachLine(section, [&](std::string_view line) {
    if (ownSubject)
      text += line;
    else if (line.starts_with(kSubject))
      ownSubject = Trim(line.substr(kSubject.size()));
  });
  if (!ownSubject) return RECORD(kErrNotFound);
  if (subjectSize > 0) CopyText(subject, static_cast<size_t>(subjectSize), *ownSubject);
  if (bodySize > 0) CopyText(body, static_cast<size_t>(bodySize), text);
  return 0;
}

int TEBOSysNotifySetNotificationContent(const char *tag, const char *subject, const char *body) {
  const AsRoot root;
  if (INVALID(!IsTag(tag) || !subject || !body)) return -1;
  if (access(kOwnMailTexts, F_OK) != 0) Run({"/bin/mkdir", "-p", kOwnMailTexts});
  return ChangeOwnTexts(tag, SectionOf(tag, subject, body));
}

int TEBOSysNotifyDeleteNotificationContent(const char *tag) {
  const AsRoot root;
  if (INVALID(!IsTag(tag))) return -1;
  return access(kOwnMails, F_OK) == 0 ? ChangeOwnTexts(tag, "") : 0;
}
