// Tools that may wait for a network, or a device, that never answers.
#pragma once

#include <string>

#include "base/deadline.h"
#include "common/run.h"

inline constexpr char kTimeoutTool[] = "/usr/bin/timeout";
inline constexpr int kKillAfter = 5;

// The command that ends another one, and what that has started, after so many seconds: with the exit status 124, or more.
inline Arguments WithinSeconds(int seconds, Arguments command) {
  command.insert(command.begin(), {kTimeoutTool, Format("--kill-after=%d", kKillAfter), std::to_string(seconds)});
  return command;
}

// How long to wait for a command: a tool that is stuck in the kernel, on a dead disk, doesn't even end when it is killed.
inline Deadline EndOf(const Arguments &command) {
  return command[0] == kTimeoutTool ? Deadline(atoi(command[2].c_str()) + kKillAfter + 1) : Deadline::Never();
}
