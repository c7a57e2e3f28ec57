#pragma once

#include <grp.h>
#include <tebosdk/group.h>
#include <tebosdk/user.h>

#include "common/accounts/account_list.h"
#include "common/samba/samba_global.h"

inline constexpr char kGroup[] = "/etc/group", kGroupDesc[] = "/etc/group_desc", kGroupShadow[] = "/etc/gshadow",
                      kDirectoryGroups[] = "/usr/tebo/etc/private/ldap_group";
inline constexpr char kCurrentGid[] = "#CURRENT_GID", kGidIndex[] = "_@GID__INDEX@_";
inline constexpr unsigned kFirstGid = 65536, kLastGid = 95536;

// Members of this group administer the machine, when it has this gid.
inline constexpr char kAdministrators[] = "administrators";
inline constexpr unsigned kAdministratorsGid = 101;
// Administrators of the domain and of the directory: a setting of Samba's, and a cache of earlier answers.
inline constexpr char kAdminUsers[] = "admin users", kCurrentAdmins[] = "/tmp/current.admins";

// The places of the files in the list of changes.
enum { kGroupLines, kGroupDescLines };

extern const AccountCaches<GROUP_DB> kGroupCaches;

using Group = Owned<TEBOGROUP, TEBOGroupFree>;
// Takes the users' lock, too: members are local users, which may have to be looked up anew.
using GroupsToRead = LockedToRead<LOCK_USER | LOCK_GROUP, TEBOGroupDbOpen, TEBOGroupDbClose>;

// The gid that a name has before plug-ins run; UINT32_MAX: none. They take their time, and the name may be another group's when
// they have ended: that one is left alone.
inline uint32_t GidBefore(const char *name) {
  const KeepRecord keep;
  Group group;
  return name && TEBOGroupGetLocal(name, Out(group)) == 0 ? group->gid : UINT32_MAX;
}
inline bool IsAnotherNow(const TEBOGROUP &group, uint32_t gidBefore) {
  return gidBefore != UINT32_MAX && group.gid != gidBefore;
}

// A group keeps a name that was valid once.
inline bool MayBeCalled(const TEBOGROUP *old, const char *name) {
  return (old && strcmp(old->szName, name) == 0) || TLIBGroupNameIsValid(name);
}

// Those who are local users, each once and spelled as the user is, with commas between them.
std::string KnownMembers(const std::vector<std::string_view> &members, USER_DB *users);

bool IsListedGroup(const std::string &name, unsigned gid);  // others are the system's own

// A group that the name service gave.
int GroupOfEntry(const struct group &entry, TEBOGROUP **group);

// The gids of all groups of a user, the primary one too; nothing, recorded, on failure.
std::optional<std::vector<gid_t>> GidsOfUser(const char *name, Place caller = Here());

// The directory's group of administrators; nothing, recorded, when the directory is unknown.
std::optional<std::string> DirectoryAdminGroup();

// Whether central management made a user or a group's members administrators: 1, 0 or -1. It lists accounts of this machine
// and of others apart.
int IsExtraAdmin(const char *user, bool local);
int IsExtraAdminGid(uint32_t gid, bool local);
