// Work that ends its own caller, such as the restart of the web server whose program asks for it, or a change of the network
// that the caller's user comes by.
#pragma once

#include <functional>
#include <optional>
#include <vector>

#include "common/failure.h"

// Does the work in a process of its own, which goes on when this one is killed, and waits for it. Gives the work's
// result, with its error record; nothing, recorded, when that process could not be made or was killed itself. The work
// holds none of this process's locks: a caller that holds a lock which the work takes would wait for itself. Inside of
// such work it just runs.
std::optional<int> OutliveCaller(const std::function<int()> &work, Place caller = Here());

// The same, but never in this process: for work that changes the process itself, such as what it sees mounted.
std::optional<int> InOwnProcess(const std::function<int()> &work, Place caller = Here());

// This process and those that wait for it, one for the other: they have started it, or it does their work.
std::vector<pid_t> WaitingCallers();

// Waits for what such a process has started and left, when it was killed: up to a minute.
void WaitForToolsOf(pid_t session);
