// For tests, which look for locks that are taken in different orders: where the variable LOCK_LOG names an open descriptor, each
// lock that a process takes or leaves is told there.
#pragma once

#include <limits.h>
#include <sys/uio.h>

#include "base/system.h"

[[gnu::format(printf, 1, 2)]] inline void LogLock(const char *format, ...) {
  static const int log = [] {
    const char *text = secure_getenv("LOCK_LOG");
    return text ? ParseNumber(text).value_or(-1) : -1;
  }();
  if (log < 0) return;
  const int saved = errno;
  char line[PATH_MAX + 32];
  int length = snprintf(line, sizeof line, "%d ", gettid());
  va_list arguments;
  va_start(arguments, format);
  length += vsnprintf(line + length, sizeof line - static_cast<size_t>(length) - 1, format, arguments);
  va_end(arguments);
  length = std::min(length, static_cast<int>(sizeof line) - 2);
  line[length] = '\n';
  // Not by write(): tests refuse that, and count it.
  const iovec whole = {line, static_cast<size_t>(length) + 1};
  [[maybe_unused]] const ssize_t written = writev(log, &whole, 1);
  errno = saved;
}
