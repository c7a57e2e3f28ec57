// Where the system looks accounts up: words such as "files" and "winbind" in the lines of /etc/nsswitch.conf.
#pragma once

#include <functional>
#include <string>

#include "common/failure.h"

// Looks a database up with a service, last, or without it.
std::string WithService(std::string_view text, const char *database, const char *service, bool add);

// Makes all changes at once: a process killed between two of them would leave users out. 0 or -1, recorded.
int ChangeNameSwitch(const std::function<void(std::string &text)> &change, Place caller = Here());
