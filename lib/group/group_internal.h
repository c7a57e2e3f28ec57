#pragma once

#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "common/account_cache.h"

inline constexpr char kGroup[] = "/etc/group", kGroupDesc[] = "/etc/group_desc",
                      kDirectoryGroups[] = "/usr/tebo/etc/private/ldap_group";
inline constexpr char kCurrentGid[] = "#CURRENT_GID", kGidIndex[] = "_@GID__INDEX@_";
inline constexpr unsigned kFirstGid = 65536, kLastGid = 95536;

// The places of the files in the list of changes.
enum { kGroupLines, kGroupDescLines };

extern const AccountCaches<GROUP_DB> kGroupCaches;

using Group = Owned<TEBOGROUP, TEBOGroupFree>;
