#include "common/common.h"

#include <poll.h>
#include <signal.h>
#include <sys/socket.h>
#include <sys/un.h>
#include <time.h>

namespace {

// syslog() waits for good for a log daemon that is stopped, once its queue is full. What is no queue is left to it.
bool TakesLines() {
  const Fd fd(socket(AF_UNIX, SOCK_DGRAM | SOCK_CLOEXEC | SOCK_NONBLOCK, 0));
  const sockaddr_un daemon = {AF_UNIX, "/dev/log"};
  pollfd room = {.fd = fd.Get(), .events = POLLOUT};
  if (connect(fd.Get(), reinterpret_cast<const sockaddr *>(&daemon), sizeof daemon) != 0) return true;
  const timespec moment = {0, 100'000'000};
  sigset_t all;  // a signal would end the wait
  sigfillset(&all);
  return ppoll(&room, 1, &moment, &all) != 0;
}

// The format may hold "%m", and the caller may look at errno afterwards.
void Log(int priority, const char *file, int line, const char *format, const std::string &end, va_list arguments) {
  const int saved = errno;
  char *text = nullptr;
  if (vasprintf(&text, format, arguments) < 0) text = nullptr;
  const Heap<char> owner(text);
  const AsRoot root;  // the daemon may listen to nobody else
  tzset();            // syslog() writes the time of the zone that the process has begun in
  if (TakesLines()) syslog(priority, "%s:%d %s%s", file, line, text ? text : format, end.c_str());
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
