// The home folders of users.
#pragma once

#include <sys/types.h>

#include "base/change.h"
#include "common/failure.h"
#include "common/files.h"

inline constexpr char kLocalHomes[] = "/var/services/homes", kDirectoryHomes[] = "/var/services/dirhomes";
// Is there while the share with homes moves, and until what a cut-off move has left is put in order.
inline constexpr char kHomesMove[] = "/var/services/.homes-move";
inline constexpr char kNoHomes[] = "/volume1/@fake_home_link";  // where these links lead while homes are off
// Whether a folder is the one of all homes, on any volume.
inline bool IsHomes(const std::string &folder) {
  const std::string_view name = BaseName(folder);
  return name == BaseName(kLocalHomes) || name == BaseName(kDirectoryHomes);
}

// Held as long as homes move to another volume, which may take hours, and while accounts are renamed or deleted: the
// copy would miss what that changes in the homes, and the next user of a name would get the files of an earlier one.
//
//   const AsRoot root;
//   const HomesLock homes(30);  // before the locks of accounts and shares
//   if (homes.Code()) return FAIL(homes.Code(), "The homes are on their way to another volume, errno=%m");
//   TEBOServiceUserHomeIsEnabled(AUTH_LOCAL, nullptr);  // finishes a move that was cut off: the homes are in one place
//
// A caller that has those locks already takes this one with 0 seconds, and leaves for later what it can't do now. A
// thread that holds it can take it again.
struct HomesLock : ChangeLock {
  explicit HomesLock(int seconds) : ChangeLock("/run/homes", seconds) {}
};

// Nobody else looks into a home, but the web server passes through while it shows pages or photos there.
mode_t HomeMode();

// An existing folder is given to the user. 0; or -1, recorded, when there is none.
int MakeHome(const char *path, uid_t uid, gid_t gid, Place caller = Here());
