#include "common/common.h"

#include <tebosdk/log.h>

namespace {

int Priority(const SYSLOG_MSG *message) { return message->facility * 8 + message->severity; }

// Cuts between characters, never within one.
int Fill(char *buffer, size_t size, std::string_view text) {
  size_t length = std::min(text.size(), size - 1);
  while (length > 0 && length < text.size() && (text[length] & 0xC0) == 0x80) length--;
  CopyText(buffer, size, text.substr(0, length));
  return 0;
}

}  // namespace

int BSDLogBufCompose(const SYSLOG_MSG *message, char *buffer, size_t size) {
  if (INVALID(!message || !buffer || size == 0)) return -1;
  return Fill(buffer, size,
              Format("<%i>%s %s %s", Priority(message), message->timestamp, message->application, message->message));
}

int IETFLogBufCompose(const SYSLOG_MSG *message, char *buffer, size_t size) {
  if (INVALID(!message || !buffer || size == 0)) return -1;
  const auto compose = [&](const char *data) {
    return Format("<%i>1 %s %s %s - - %s \xEF\xBB\xBF%s", Priority(message), message->timestamp, message->hostName,
                  message->application, data, message->message);
  };
  const std::string whole = compose(message->structuredData ? message->structuredData : "-");
  // Data that is cut would make the message unreadable, and they only repeat it.
  return Fill(buffer, size, whole.size() < size ? whole : compose("-"));
}
