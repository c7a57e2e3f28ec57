// The administrators whom a category of outside managers adds, by their numbers.
#pragma once

#include "common/failure.h"

std::string ExtraAdminPath(const char *category);

// Those of central management that are no local accounts go, while others who change the list wait. 0, or -1 recorded.
int ForgetDirectoryAdmins(Place caller = Here());

// The number of a local account in "local_uid" or "local_gid" of all categories becomes its new one; 0: the account is gone, and
// the next one of its number is no administrator. 0, or -1 recorded.
int ReplaceLocalAdmin(const char *list, uint32_t id, uint32_t now, Place caller = Here());
