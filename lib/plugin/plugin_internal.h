#pragma once

#include <tebocore.h>

#include "base/system.h"

// Forks a host that plug-ins are started from. It has lost what they must not get of the caller, and its environment
// holds PATH and the run's arguments. Gives 0 in the host, which answers on its standard output and ends when its caller
// does; its process id in the caller; or -1. Without an answer nobody waits for the host.
pid_t ForkPluginHost(PTLIBSZHASH arguments, Fd *answer);
