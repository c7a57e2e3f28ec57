// Tools whose output is kept in a file for people.
#pragma once

#include "common/run.h"

// Runs a tool with its output and errors in a log file, which is written anew or appended to. The exit status, negative
// when it could not be started or was killed. A log that can't be had does not keep the tool from running.
int RunLogged(const ToolCall &call, const char *log, int flags = O_TRUNC, Place caller = Here());
