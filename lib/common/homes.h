// The home folders of users.
#pragma once

#include <sys/types.h>

#include "common/failure.h"

inline constexpr char kLocalHomes[] = "/var/services/homes", kDirectoryHomes[] = "/var/services/dirhomes";

// Nobody else looks into a home, but the web server passes through while it shows pages or photos there.
mode_t HomeMode();

// An existing folder is given to the user. 0; or -1, recorded, when there is none.
int MakeHome(const char *path, uid_t uid, gid_t gid, Place caller = Here());
