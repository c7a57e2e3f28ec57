// A machine that may be a member of a domain.
#pragma once

#include "tests/test.h"

inline constexpr char kSamba[] = "/usr/tebo/etc/smb.conf", kSettings[] = "/etc/teboinfo.conf",
                      kSwitch[] = "/etc/nsswitch.conf";
inline const std::string kPrivate = "/usr/tebo/etc/private/";

// The controller of a domain: "lab", "old", "away" or "back".
inline void Controller(const char *action) {
  Shell(Format("tests/wins/controller %s; ln -sf %s /etc/samba/smb.conf", action, kSamba));
}
