#pragma once

#include <tebosdk/home.h>
#include <tebosdk/user.h>

#include "common/accounts/homes.h"

// The kinds of users that can have homes.
struct HomeKind {
  int authType;
  const char *runkey, *word;
};
inline constexpr HomeKind kHomeKinds[] = {{AUTH_LOCAL, "userHomeEnable", "local"},
                                          {AUTH_DOMAIN, "enableduserhome", "domain"},
                                          {AUTH_LDAP, "enableluserhome", "ldap"}};
const HomeKind *HomeKindOf(int authType);  // NULL: no such kind
bool IsHomeKindOn(const HomeKind &kind);

inline constexpr char kRemoteHomes[] = "remote_userhome";  // the setting that names their share

// Homes whose move was cut off are where their link leads again.
void FinishMoveOfHomes();

// Makes a user's home, unless he has it. 0 or -1.
int HaveHome(const char *path, uid_t uid, gid_t gid, Place caller = Here());
