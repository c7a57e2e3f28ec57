// Failures in one line: each logs with the file and line it stands on, leaves a code in the error record, and is the
// function's result. RECORD(code), from the platform, is for one that is ordinary enough to stay out of the log.
#pragma once

#include <syslog.h>
#include <tebocore.h>

#include <string>
#include <string_view>

#include "base/failure.h"

// A failure found here.
#define FAIL(code, ...) (LogLine(LOG_ERR, __FILE_NAME__, __LINE__, __VA_ARGS__), RECORD(code))
// A failure that a helper reports in its caller's name: the helper's last parameter is Place caller = Here().
#define FAIL_AT(place, code, ...)                                                                              \
  (LogLine(LOG_ERR, (place).file, (place).line, __VA_ARGS__), TLIBCErrSetEx(code, (place).file, (place).line), \
   Failure())
// A failure of something that was called and has recorded why: the record stays.
#define FAILED(...) (LogLine(LOG_ERR, __FILE_NAME__, __LINE__, __VA_ARGS__), Failure())
// The same, and the line ends with the recorded failure: "[0x0900 file:line]".
#define FAILED_BY(...) (LogLineWithRecord(LOG_ERR, __FILE_NAME__, __LINE__, __VA_ARGS__), Failure())
// A line that is no failure, or not the end of one.
#define LOG(priority, ...) LogLine(priority, __FILE_NAME__, __LINE__, __VA_ARGS__)

// Checks arguments: if (INVALID(!path || size < 1)) return -1;
#define INVALID(condition) ((condition) && (LogInvalid(#condition, __FILE_NAME__, __LINE__), true))

struct Place {
  const char *file;
  int line;
};
constexpr Place Here(const char *file = __builtin_FILE(), int line = __builtin_LINE()) {
  return {file + std::string_view(file).rfind('/') + 1, line};
}

[[gnu::format(printf, 4, 5)]] void LogLine(int priority, const char *file, int line, const char *format, ...);
[[gnu::format(printf, 4, 5)]] void LogLineWithRecord(int priority, const char *file, int line, const char *format, ...);
void LogInvalid(const char *condition, const char *file, int line);  // records 0x0D00

// Keeps the caller's error record whatever happens in its scope.
class KeepRecord {
 public:
  KeepRecord() : code_(TLIBCErrGet()), line_(TLIBCErrorGetLine()), file_(TLIBCErrorGetFile()) {}
  ~KeepRecord() { TLIBCErrSetEx(code_, file_.c_str(), line_); }
  KeepRecord(const KeepRecord &) = delete;
  KeepRecord &operator=(const KeepRecord &) = delete;

 private:
  int code_, line_;
  std::string file_;
};
