// Tools that read a secret, which must stand neither in their arguments nor in a file, and others of a special kind.
#pragma once

#include <functional>

#include "common/run.h"

// As RunForOutput, or RunForOutputAndErrors, with a text as standard input. It lives in memory alone.
ToolOutput RunWithInput(const ToolCall &call, std::string_view input, Place caller = Here(), bool withErrors = false);

// As RunForOutputAndErrors, with one more variable in the tool's environment, "NAME=value", which root alone can read.
ToolOutput RunWithVariable(const ToolCall &call, const std::string &variable, Place caller = Here());

// Both, for a tool that repeats what it reads: nothing of what it says is kept, nor logged. The exit status, as Run gives it.
int RunWithSecret(const ToolCall &call, std::string_view secret, const std::string &variable, Place caller = Here());

// As RunForOutput, for a tool that asks a server whose answer may be endless: it ends after so many bytes.
ToolOutput RunForBeginning(size_t limit, const ToolCall &call, Place caller = Here());

// As RunForOutput, for a tool that tells how far it is: the function gets what it has said until then, each time there is more.
ToolOutput RunWatched(const ToolCall &call, const std::function<void(const std::string &text)> &watch,
                      Place caller = Here());
