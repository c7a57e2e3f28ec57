// Running tools: always from an argument vector, never through a shell.
#pragma once

#include <tebocore.h>

#include <initializer_list>
#include <optional>
#include <string>
#include <vector>

#include "base/system.h"

using Arguments = std::vector<std::string>;  // the path first

// The arguments joined with blanks, for a log line.
std::string CommandLine(const Arguments &command);

// The tool's exit status; negative when it could not be started or was killed.
int Run(const Arguments &command);

// The tool's standard output, read to its end before the exit status is taken.
struct ToolOutput {
  int status;  // as Run gives it
  std::string text;
  std::vector<std::string_view> Lines() const { return Split(text, "\n"); }  // without the empty ones
};
ToolOutput RunForOutput(const Arguments &command);
