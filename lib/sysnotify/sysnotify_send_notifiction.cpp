#include "common/common.h"

#include <tebosdk/sysnotify.h>

#include "common/fields.h"

namespace {

// The subject of an event's section:
//
//   [DeviceEjectedImproperly]
//   Subject: %DEVICE_NAME% was not ejected properly
std::optional<std::string> ReadSubject(const std::string &path, const char *event) {
  constexpr std::string_view kSubject = "Subject:";
  const std::string text = ReadFile(path).value_or("");
  bool isInside = false;
  for (const std::string_view line : Fields(text, '\n')) {
    const size_t end = line.rfind(']');
    if (line.starts_with('[') && end != std::string_view::npos) isInside = line.substr(1, end - 1) == event;
    if (isInside && line.starts_with(kSubject)) return std::string(Trim(line.substr(kSubject.size())));
  }
  return std::nullopt;
}

// What administrators have written themselves comes first.
std::optional<std::string> FindSubject(const char *event) {
  const std::string setting = KeyValue(kSettings, "maillang").value_or("def");
  const std::string language = setting == "def" || setting.find('/') != std::string::npos ? "enu" : setting;
  const auto own = ReadSubject("/usr/tebo/etc/notification/mails", event);
  return own ? own : ReadSubject("/usr/tebo/teboman/webman/texts/" + language + "/mails", event);
}

// Puts the values in their places, in one pass: a value is no text with places of its own.
std::string Fill(std::string_view text, const PTLIBSZHASH values) {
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

}  // namespace

int TEBOSysNotifySendNotifiction(const char *event, PTLIBSZHASH *values) {
  if (!event) return FAIL(kErrBadParameter, "Wrong parameters");
  const auto subject = FindSubject(event);
  if (!subject) return FAIL(kErrNotFound, "Failed to get mail content of %s.", event);
  constexpr char kDesktop[] = "/usr/tebo/bin/tebopxmnotify";
  if (access(kDesktop, X_OK) == 0)
    Run({kDesktop, "@administrators", "pxmnotify:system_event", Fill(*subject, values ? *values : nullptr)});
  return 0;
}
