// For tests: which locks a process takes while it holds others. Where LOCK_LOG names an open descriptor, each one is told there.
#pragma once

#include "base/system.h"

inline void LogLock(const char *event, std::string_view name) {
  static const int log = [] {
    const char *text = secure_getenv("LOCK_LOG");
    return text ? ParseNumber(text).value_or(-1) : -1;
  }();
  if (log < 0) return;
  const int saved = errno;
  const std::string line = Format("%d %s %.*s\n", gettid(), event, static_cast<int>(name.size()), name.data());
  if (write(log, line.data(), line.size()) < 0) errno = saved;
}
