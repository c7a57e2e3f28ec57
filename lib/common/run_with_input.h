// Tools that read a secret, which must stand neither in their arguments nor in a file.
#pragma once

#include "common/run.h"

// As RunForOutput, or RunForOutputAndErrors, with a text as standard input. It lives in memory alone.
ToolOutput RunWithInput(const Arguments &command, std::string_view input, Place caller = Here(),
                        bool withErrors = false);

// As RunForOutputAndErrors, with one more variable in the tool's environment, "NAME=value", which root alone can read.
ToolOutput RunWithVariable(const Arguments &command, const std::string &variable, Place caller = Here());

// Both, for a tool that repeats what it reads: nothing of what it says is kept, nor logged. The exit status, as Run gives it.
int RunWithSecret(const Arguments &command, std::string_view secret, const std::string &variable,
                  Place caller = Here());
