#include "common/common.h"

namespace {

// The format may hold "%m", and the caller may look at errno afterwards.
void Log(int priority, const char *file, int line, const char *format, const std::string &end, va_list arguments) {
  const int saved = errno;
  char *text = nullptr;
  if (vasprintf(&text, format, arguments) < 0) text = nullptr;
  const Heap<char> owner(text);
  syslog(priority, "%s:%d %s%s", file, line, text ? text : format, end.c_str());
  errno = saved;
}

}  // namespace

void LogLine(int priority, const char *file, int line, const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  Log(priority, file, line, format, "", arguments);
  va_end(arguments);
}

void LogLineWithRecord(int priority, const char *file, int line, const char *format, ...) {
  va_list arguments;
  va_start(arguments, format);
  const std::string record = Format("[0x%04X %s:%d]", TLIBCErrGet(), TLIBCErrorGetFile(), TLIBCErrorGetLine());
  Log(priority, file, line, format, record, arguments);
  va_end(arguments);
}

void LogInvalid(const char *condition, const char *file, int line) {
  LogLine(LOG_ERR, file, line, "Invaild Argument (%s)=[%d]\n", condition, 1);
  TLIBCErrSetEx(kErrBadParameter, file, line);
}
