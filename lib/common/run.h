// Running tools: always from an argument vector, never through a shell. They get nothing of the caller's but its
// environment, folder and standing: no standard input, no open files, and not its language, as what they say is read. What a
// failed tool said last goes to the log in the caller's name, with its exit status.
#pragma once

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "base/system.h"
#include "common/failure.h"

using Arguments = std::vector<std::string>;  // the path first

// What is run, and how long it may take: a plain list of arguments has all the time that it wants, and WithinSeconds
// (common/time_limit.h) gives it a limit.
struct ToolCall {
  ToolCall(std::initializer_list<std::string> list) : arguments(list) {}
  ToolCall(Arguments list, int limit = 0) : arguments(std::move(list)), seconds(limit) {}
  Arguments arguments;
  int seconds = 0;
};

// The arguments joined with blanks, for a log line.
std::string CommandLine(const Arguments &command);

// The tool's exit status; negative, recorded, when it could not be started or was killed.
int Run(const ToolCall &call, Place caller = Here());

// The tool's standard output, read to its end before the exit status is taken.
struct ToolOutput {
  int status;  // as Run gives it
  std::string text;
  std::vector<std::string_view> Lines() const { return Split(text, "\n"); }  // without the empty ones
};
ToolOutput RunForOutput(const ToolCall &call, Place caller = Here());
ToolOutput RunForOutputAndErrors(const ToolCall &call, Place caller = Here());  // both in one text
