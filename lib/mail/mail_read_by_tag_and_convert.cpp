#include "common/common.h"

#include "common/alerts/mail_texts.h"
#include "mail/mail_internal.h"

namespace {

struct MailText {
  std::string subject, body;
};

// Split before its places are filled: a value may hold anything.
std::optional<MailText> SplitSection(const std::string &section) {
  constexpr std::string_view kSubject = "Subject:";
  const size_t subject = section.find(kSubject), end = section.find('\n', subject);
  if (subject == std::string::npos || end == std::string::npos) return std::nullopt;
  size_t start = subject + kSubject.size();
  if (section[start] == ' ') start++;
  const size_t body = std::min(section.find_first_not_of("\n\r ", end), section.size());
  const size_t lead = std::min(section.find("Category:"), subject);  // text before the two lines belongs to the body
  return MailText{section.substr(start, end - start), section.substr(0, lead) + section.substr(body)};
}

}  // namespace

int TEBOMailReadByTagAndConvertRealEx(const char *language, const char *tag, char *subject, int subjectSize,
                                      char **body, PTLIBSZHASH *values, const char *textFolder) {
  const AsRoot root;
  if (!subject || !body || subjectSize <= 0) return FAIL(kErrBadParameter, "Bad parameter.");
  const std::string folder = textFolder ? textFolder : "", spoken = MailLanguage(language ? language : "");
  const auto section = tag ? EventSection(folder, spoken, tag) : std::nullopt;
  if (!section) {
    TEBOMailSMTPErrorCallBack("Failed to found mail tag");
    return FAILED("Failed to read mail tag [%s] of %s.", tag ? tag : "", MailsFile(folder, spoken).c_str());
  }
  auto text = SplitSection(*section);
  if (!text) return FAIL(kErrMalformed, "Bad email format.\n%s", section->c_str());
  StringHash own;
  if (!own) return FAILED("Failed to alloc memory for hash.");
  if (MailTemplateConvert(&text->subject, &text->body, values && *values ? values : &own.get, language) < 0) {
    TEBOMailSMTPErrorCallBack("Failed to convert mail content.");
    return FAILED("Failed to convert mail.");
  }
  char *copy = strdup(text->body.c_str());
  if (!copy) return FAIL(kErrNoMemory, "Failed to malloc(%zu).", text->body.size());
  CopyText(subject, static_cast<size_t>(subjectSize), text->subject);
  free(std::exchange(*body, copy));
  return 0;
}

int TEBOMailReadByTagAndConvertReal(const char *language, const char *tag, char *subject, int subjectSize, char *body,
                                    int bodySize, PTLIBSZHASH *values, const char *textFolder) {
  if (INVALID(!body || bodySize <= 0)) return -1;
  char *text = nullptr;
  if (TEBOMailReadByTagAndConvertRealEx(language, tag, subject, subjectSize, &text, values, textFolder) < 0) return -1;
  CopyText(body, static_cast<size_t>(bodySize), text);
  free(text);
  return 0;
}

int TEBOMailReadByTagAndConvert(const char *language, const char *tag, char *subject, int subjectSize, char *body,
                                int bodySize, PTLIBSZHASH *values) {
  return TEBOMailReadByTagAndConvertReal(language, tag, subject, subjectSize, body, bodySize, values, nullptr);
}

int TEBOMailReadValueByTagAndKey(const char *tag, const char *key, char *value, int valueSize, const char *textFolder,
                                 const char *language) {
  const AsRoot root;
  if (!tag || !key || !value || valueSize <= 0) return FAIL(kErrBadParameter, "bad parameter.");
  const std::string_view folder = textFolder ? textFolder : "";
  const bool isFile = folder.size() > 4 && folder.ends_with("mails");
  const std::string spoken = MailLanguage(std::string_view(language ? language : "").substr(0, 3));
  const std::string file = isFile ? std::string(folder) : MailsFile(folder, spoken);
  const auto section = MailSection(file, tag);
  if (!section) return FAIL(kErrNotFound, "Failed to read mail tag [%s] of %s.", tag, file.c_str());
  for (const std::string_view line : Split(*section, "\n")) {
    const size_t colon = line.find(':');
    if (colon == std::string_view::npos || line.substr(0, colon) != key) continue;
    std::string_view text = line.substr(colon + 1);
    text = text.substr(0, text.find(':'));
    if (text.starts_with(' ')) text.remove_prefix(1);
    CopyText(value, static_cast<size_t>(valueSize), text);
    return 0;
  }
  return RECORD(kErrNotFound);
}

void TEBOMailTrimTail(char *text) {
  if (INVALID(!text)) return;
  text[WithoutTail(text).size()] = '\0';
}
