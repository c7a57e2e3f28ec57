// The texts of notifications: files with a section for each event, whose places such as "%DEVICE_NAME%" are to be filled.
//
//   [DeviceEjectedImproperly]
//   Category: USB
//   Subject: %DEVICE_NAME% was not ejected properly
//
//   Dear user, ...
#pragma once

#include <tebocore.h>

#include <optional>
#include <string>
#include <string_view>

// What administrators have written themselves, in a file "mails" without a folder for each language.
inline constexpr char kOwnMailTexts[] = "/usr/tebo/etc/notification/";
inline constexpr char kOwnMails[] = "/usr/tebo/etc/notification/mails";
inline constexpr char kSystemTexts[] = "/usr/tebo/teboman/webman/texts/";

inline bool IsSet(const char *text) { return text && *text; }

// For headers and settings, which end with their line.
inline std::string OneLine(std::string text) {
  std::replace_if(
      text.begin(), text.end(), [](char letter) { return letter == '\n' || letter == '\r'; }, ' ');
  return text;
}

// The language whose texts are to be read: English where none is chosen.
inline std::string MailLanguage(std::string_view setting) {
  const bool isNone = setting.empty() || setting == "def" || setting.find('/') != std::string_view::npos;
  return std::string(isNone ? "enu" : setting);
}

inline std::string_view WithoutTail(std::string_view line) {
  return line.substr(0, line.find_last_not_of("\t\n\r ") + 1);
}

// The lines of an event's section, without what is blank at their ends; nothing when there is no such section. The file is
// read line by line: to hold it whole would take most of a notification's time.
inline std::optional<std::string> MailSection(const std::string &path, std::string_view event) {
  const File file(fopen(path.c_str(), "re"));
  std::optional<std::string> section;
  char *buffer = nullptr;
  size_t size = 0;
  for (ssize_t length; file && (length = getline(&buffer, &size, file.get())) > 0;) {
    const std::string_view line(buffer, static_cast<size_t>(length));
    const size_t end = line.starts_with('[') ? line.rfind(']') : std::string_view::npos;
    const bool isHeader = line.size() >= 3 && end != std::string_view::npos;
    if (section && isHeader && end + 2 >= line.size()) break;  // text may follow a word in brackets: it is no header
    if (section)
      section->append(WithoutTail(line)) += '\n';
    else if (isHeader && line.substr(1, end - 1) == event)
      section.emplace();
  }
  free(buffer);
  return section;
}

// The file with a folder's texts in a language. Without a folder they are the system's.
inline std::string MailsFile(std::string_view folder, const std::string &language) {
  if (folder == kOwnMailTexts) return kOwnMails;
  return std::string(folder.empty() ? kSystemTexts : folder) + language + "/mails";
}

inline bool HasSubject(const std::optional<std::string> &section) {
  return section && section->find("Subject:") != std::string::npos;
}

// An event's section in a language, or in English where the language has no text for it: else nobody would hear of it.
inline std::optional<std::string> EventSection(std::string_view folder, const std::string &language,
                                               std::string_view event) {
  const auto section = MailSection(MailsFile(folder, language), event);
  if (HasSubject(section)) return section;
  return MailSection(MailsFile(folder, "enu"), event);
}

// Whether administrators have written a text of their own for an event. A section without a subject is none.
inline bool HasOwnMailText(std::string_view event) { return HasSubject(MailSection(kOwnMails, event)); }

// Puts the values in their places, in one pass: a value is no text with places of its own.
inline std::string FillPlaces(std::string_view text, PTLIBSZHASH values) {
  std::string filled;
  while (!text.empty()) {
    const size_t start = text.find('%'), end = start == std::string_view::npos ? start : text.find('%', start + 1);
    if (end == std::string_view::npos) break;
    const std::string place(text.substr(start, end + 1 - start));
    const char *value = values ? TLIBCSzHashGetValue(values, place.c_str()) : nullptr;
    filled.append(text.substr(0, value ? start : end)).append(value ? value : "");
    text.remove_prefix(value ? end + 1 : end);
  }
  return filled.append(text);
}
