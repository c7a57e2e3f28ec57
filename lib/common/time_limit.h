// Tools that may wait for a network, or a device, that never answers.
#pragma once

#include "common/run.h"

// The tool, and what it has started, are ended after so many seconds: its exit status is 124 then, or more.
inline ToolCall WithinSeconds(int seconds, Arguments arguments) { return {std::move(arguments), seconds}; }
