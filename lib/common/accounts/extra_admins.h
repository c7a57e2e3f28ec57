// The administrators whom a category of outside managers adds, by their numbers.
#pragma once

#include "common/failure.h"

std::string ExtraAdminPath(const char *category);

// Those of central management that are no local accounts go, while others who change the list wait. 0, or -1 recorded.
int ForgetDirectoryAdmins(Place caller = Here());
