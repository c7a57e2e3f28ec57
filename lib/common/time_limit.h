// Tools that may wait for a network, or a device, that never answers.
#pragma once

#include <string>

#include "common/run.h"

// The command that ends another one, and what that has started, after so many seconds: with the exit status 124.
inline Arguments WithinSeconds(int seconds, Arguments command) {
  command.insert(command.begin(), {"/usr/bin/timeout", "--kill-after=5", std::to_string(seconds)});
  return command;
}
