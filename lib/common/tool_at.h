// Tools that the appliance brings in a place of its own, and that other systems have, too.
#pragma once

#include <unistd.h>

// The appliance's own build of a tool where it has one, else the system's.
inline const char *ToolAt(const char *own, const char *systems) { return eaccess(own, X_OK) == 0 ? own : systems; }
