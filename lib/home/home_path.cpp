// Where the homes of users are, and making them.
#include "common/common.h"

#include <teboacl.h>
#include <tebosdk/fs.h>
#include <tebosdk/share.h>

#include "common/folders.h"
#include "common/tree.h"
#include "home/home_internal.h"

namespace {

using User = Owned<TEBOUSER, TEBOUserFree>;
using Share = Owned<TEBOSHARE, TEBOShareFree>;

constexpr TEBOACLENTRY Allow(int kind, unsigned id, unsigned permissions) { return {kind, id, permissions, 6, 1, 0}; }

// "/var/services/homes/@DH-CORP/61/ann-1000003": some 16,000 users share a folder.
int DirectoryHome(int authType, const char *domain, const char *user, uint32_t uid, char *path, int size,
                  Place caller = Here()) {
  char upper[1024];
  // Upper case gives "corp" and "CORP" the same folder.
  if (TLIBCUnicodeUTF8StrUpper(domain, upper, sizeof upper) < 0)
    return FAIL_AT(caller, kErrBadParameter, "TLIBCUnicodeUTF8StrUpper(%s) failed", domain);
  // A slash would add a level to the path, and the fixed order of domain, number and user would no
  // longer hold.
  if (strchr(upper, '/') || strchr(user, '/')) return FAIL_AT(caller, kErrBadParameter, "No name of a user: %s", user);
  // The shift puts 16384 uids in one folder: 1000003 >> 14 is 61, and 1015808 is the first in 62.
  // The number in the path can thus be worked out from the uid alone.
  const std::string home =
      Format("%s/%s%s/%u/%s-%u", TEBOServiceRemoteHomeCheckAll(nullptr, 0) ? kDirectoryHomes : kLocalHomes,
             authType == AUTH_DOMAIN ? "@DH-" : "@LH-", upper, uid >> 14, user, uid);
  // Equal is too long as well, since the closing zero needs a byte.
  if (home.size() >= static_cast<size_t>(size))
    return FAIL_AT(caller, kErrNoSpace, "Too long for a home: %s", home.c_str());
  CopyText(path, static_cast<size_t>(size), home);
  return 0;
}

// A user or a domain may have had another name: the folder of the same uid takes the present one. One that holds something
// goes first.
int TakeOlderHome(const std::string &home, Place caller = Here()) {
  // The last hyphen has to be in the last part of the path; otherwise the one in "@DH-" would be
  // taken for the start of the uid. A path without a slash fails too, as npos is greater than any
  // position.
  const size_t slash = home.rfind('/'), hyphen = home.rfind('-');
  if (hyphen == std::string::npos || hyphen < slash) return RECORD(kErrMalformed);
  const std::string parent = home.substr(0, slash), suffix = home.substr(hyphen);
  // If the parent can't be opened there is nothing to take over, and the result is 0.
  const Fd folder = Open(parent.c_str(), O_RDONLY | O_DIRECTORY);
  std::string chosen;
  for (const FolderEntry &entry :
       folder ? ListFolder(folder.Get()).value_or(std::vector<FolderEntry>()) : std::vector<FolderEntry>()) {
    const std::string path = parent + '/' + entry.name;
    // The suffix has its hyphen, so "-1000003" finds "bob-1000003" but not "bob-21000003".
    if (!entry.name.ends_with(suffix) || !IsFolder(path)) continue;
    const Fd found = Open(path.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
    const auto content = found ? ListFolder(found.Get()) : std::nullopt;
    // A folder that can't be listed counts as full, so that it isn't passed over for an empty one.
    const bool hasContent = !content || !content->empty();
    // The first empty folder is only kept until one with content turns up, which replaces it and
    // ends the search.
    if (chosen.empty() || hasContent) chosen = path;
    if (hasContent) break;
  }
  // rename() replaces an empty folder at the present name, but fails with ENOTEMPTY on one with
  // content. In that case the present home is in use and the older one stays where it is.
  if (chosen.empty() || chosen == home || rename(chosen.c_str(), home.c_str()) == 0 || errno == ENOTEMPTY) return 0;
  return FAIL_AT(caller, kErrRename, "Failed to rename %s to %s, errno=%m", chosen.c_str(), home.c_str());
}

// The web pages of a user, for the web server to read.
int HaveSite(const std::string &home, uid_t uid, gid_t gid, Place caller = Here()) {
  if (KeyValue(kSettings, "supportweblocaluser") != "yes") return 0;
  const std::string site = home + "/www";
  struct stat status;
  if (lstat(site.c_str(), &status) == 0 && S_ISLNK(status.st_mode) && !IsFolder(site))
    return 0;  // on a disk that is away
  if (TEBOFSMkdirP(site.c_str(), nullptr, 1, uid, gid, 0755) < 0)
    return LogLineWithRecord(LOG_ERR, caller.file, caller.line, "TEBOFSMkdirP(%s, %u, %u) failed", site.c_str(), uid,
                             gid),
           -1;
  const KeepRecord record;
  const int server = TEBOACLAceNameToID(TEBOACL_KIND_SERVICE, "http");
  // The user may have put a link there, which would open any folder behind it to the web server.
  const Fd folder = Open(site.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW);
  if (server < 0 || !folder) return 0;
  // This path leads to the folder that is open, so the entry lands there even if the user swaps
  // "www" for a link in the meantime.
  const std::string opened = Format("/proc/self/fd/%d", folder.Get());
  if (!TEBOACLIsSupport(opened.c_str(), -1, 2)) return 0;
  const TEBOACLENTRY entry = Allow(TEBOACL_KIND_SERVICE, static_cast<unsigned>(server), 0x74);
  const Heap<TEBOACLENTRY> present(TEBOACLGet(opened.c_str(), -1, 1));
  // If the first entry already grants this, nothing is written, so a repeated call leaves the list
  // alone.
  if (present && present->kind == entry.kind && present->id == entry.id && present->permissions == entry.permissions &&
      present->allow == entry.allow)
    return 0;
  return TEBOACLAdd(opened.c_str(), &entry) < 0 || TEBOACLArchiveEnable(opened.c_str(), -1, 1) < 0
             ? FAIL_AT(caller, kErrNoAcl, "TEBOACLAdd(%s) failed", site.c_str())
             : 0;
}

// On a volume that isn't there, homes would fill the system's own disk.
bool HasVolume(const std::string &home) {
  // The slash at the end keeps a name such as "/var/services/homes2" from counting as one below
  // the homes. Paths elsewhere aren't checked.
  for (const char *homes : {kLocalHomes, kDirectoryHomes})
    if (home.starts_with(std::string(homes) + '/')) return IsFolder(homes);
  return true;
}

// The order matters. The volume is checked before anything is created, and the older home is
// renamed before HaveHome runs, because a home made first under the present name could stand in
// the way of the renaming. The web pages come last, as they need the home.
int HaveHomeOf(const TEBOUSER &user) {
  const std::string home = user.szHomeDir;
  if (INVALID(home.empty())) return -1;
  if (!HasVolume(home)) return FAIL(kErrNoVolume, "There is no place for the home %s", home.c_str());
  const bool isLocal = user.authType == AUTH_LOCAL;
  if (!isLocal && std::string_view(user.szName).ends_with('$')) return 0;  // a machine
  if (!isLocal && !IsFolder(home)) {
    // Only directory users need this: their home is two levels further down, as in "@DH-CORP/61".
    // These levels belong to root, so that users can't rename each other's homes.
    const std::string parent = home.substr(0, home.rfind('/'));
    if (TEBOFSMkdirP(parent.c_str(), nullptr, 0, 0, 0, 0755) < 0)  // a link may lead to a disk that is away
      return FAILED_BY("TEBOFSMkdirP(%s) failed (%m)", parent.c_str());
  }
  if (!isLocal && TakeOlderHome(home) < 0) return -1;
  if (HaveHome(home.c_str(), user.uid, user.gid) < 0) return -1;
  return HaveSite(home, user.uid, user.gid);
}

// The path goes to a buffer unless that is NULL.
int FindHome(const char *name, char *path, int size) {
  // For the guest this is a success without a home, and the buffer isn't written.
  if (strcasecmp(name, "guest") == 0) return 0;
  User user;
  if (TEBOUserGet(name, Out(user)) < 0) return -1;
  // The uid goes along because some accounts have no home even while their kind is on.
  if (!TEBOServiceUserHomeIsEnabled(static_cast<int>(user->authType), &user->uid)) return RECORD(kErrFeatureOff);
  if (path) {
    // A buffer that is too small fails before anything is created. Once it is filled, the making
    // of the home can still fail, so the path is only good when the result is 0.
    if (strlen(user->szHomeDir) >= static_cast<size_t>(size)) return RECORD(kErrFailure);
    CopyText(path, static_cast<size_t>(size), user->szHomeDir);
  }
  const AsRoot root;
  return HaveHomeOf(*user);
}

// The folders with the homes of local and of directory users; an empty one when it isn't there.
struct Bases {
  std::string local, directory;
};
// No result means that the setting names a share for directory users which can't be found. A
// missing "homes" only leaves its paths empty, and callers have to test for that before they build
// a path.
std::optional<Bases> FindBases() {
  const auto pathOf = [](const char *name) {
    Share share;
    return TEBOShareGet(name, Out(share)) == 0 ? std::string(share->szPath) : std::string();
  };
  Bases bases;
  // Directory users share "homes" with the local ones unless the setting names another share.
  bases.local = bases.directory = pathOf("homes");
  char name[256];
  if (TEBOServiceRemoteHomeCheckAll(name, sizeof name) && (bases.directory = pathOf(name)).empty()) return std::nullopt;
  return bases;
}

// Adds what a pattern finds: how much, or -1.
int AddFolders(const std::string &pattern, PTLIBSZLIST *paths) {
  // What was added before a failure stays in the caller's list.
  const auto found = Glob(pattern);
  if (!found) return -1;
  int count = 0;
  for (const std::string &path : *found) {
    if (!IsFolder(path)) continue;
    if (TLIBCSzListPush(paths, path.c_str()) < 0) return RECORD(kErrNoMemory);
    count++;
  }
  return count;
}

}  // namespace

// A folder stays, apart from an empty one of root's, which is removed and made anew. A link of
// root's is kept and has to lead to a folder. Anything else with this name, such as a file or a
// user's own link, is unlinked to make room. Only then is the home created.
int HaveHome(const char *path, uid_t uid, gid_t gid, Place caller) {
  struct stat status;
  const bool exists = lstat(path, &status) == 0;
  // Only ENOENT proves that the name is free. With any other error a home may be there that just
  // can't be seen.
  if (!exists && errno != ENOENT) return FAIL_AT(caller, kErrQuery, "Failed to look at the home %s, errno=%m", path);
  if (exists && S_ISDIR(status.st_mode)) {
    // Others look in while the web server does, and no longer.
    const mode_t mode = status.st_mode & 07777, wanted = HomeMode();
    // Only the modes 0700 and 0711 are switched, so one that the user chose, such as 0750, stays.
    // The change goes through an open folder and not the path, so a link put there meanwhile isn't
    // followed.
    const Fd home = mode != wanted && (mode == 0700 || mode == 0711) && status.st_uid == uid
                        ? Open(path, O_RDONLY | O_DIRECTORY | O_NOFOLLOW)
                        : Fd();
    if (home) fchmod(home.Get(), wanted);
    // An empty folder of root's is left by a process that was killed before it gave the folder to its user.
    if (status.st_uid == uid || status.st_uid != 0 || rmdir(path) != 0) return 0;
  } else if (exists && S_ISLNK(status.st_mode) && status.st_uid == 0) {  // an administrator has put this home elsewhere
    return IsFolder(path) ? 0 : FAIL_AT(caller, kErrNoVolume, "The home %s is on a disk that is away", path);
  } else if (exists && unlink(path) != 0) {
    return FAIL_AT(caller, kErrUnlink, "unlink(%s) failed (errno=%d message=%m)", path, errno);
  }
  if (MakeHome(path, uid, gid, caller) < 0) return -1;
  const TEBOACLENTRY entry = Allow(TEBOACL_KIND_USER, uid, 0x1FFF);
  // Where the file system has no such lists, the home is complete without the entry.
  return TEBOACLIsSupport(path, -1, 2) && TEBOACLAdd(path, &entry) < 0
             ? FAIL_AT(caller, kErrNoAcl, "Add ACL for home %s failed", path)
             : 0;
}

int TEBOServiceHomePathGet(const char *user, char *path, int size) {
  // FindHome also makes the home, so asking for the path can change the disk.
  return INVALID(!user) || INVALID(!path) || INVALID(size < 1) ? -1 : FindHome(user, path, size);
}

int TEBODomainUserHomePathGet(const char *user, char *path, int size) {
  return TEBOServiceHomePathGet(user, path, size);
}

// Without a buffer the path isn't copied, and the size of 0 doesn't matter.
int TLIBServiceHomePathCreate(const char *user) { return INVALID(!user) ? -1 : FindHome(user, nullptr, 0); }

// Only puts the path together; nothing is looked up or made here for the user.
int TLIBServiceHomePathGetForNslcd(const char *suffix, const char *user, uint32_t uid, char *path, int size) {
  if (INVALID(!suffix) || INVALID(!user) || INVALID(!path || size < 1)) return -1;
  return DirectoryHome(AUTH_LDAP, suffix, user, uid, path, size);
}

int TLIBServiceHomePathGetForWinbind(uint32_t uid, char *path, int size) {
  // The placeholders pass through for Winbind to fill in, while the uid is already worked out:
  // 1000003 gives "@DH-%D/61/%U-1000003".
  return INVALID(!path || size < 1) ? -1 : DirectoryHome(AUTH_DOMAIN, "%D", "%U", uid, path, size);
}

// The kinds can be combined, as each is a bit of the argument. The result is the number of folders
// added; after a failure the list may hold some of them.
int TEBOServiceHomePathEnum(PTLIBSZLIST *paths, int authTypes) {
  const AsRoot root;
  if (INVALID(!paths || !*paths || !authTypes)) return -1;
  const auto bases = FindBases();
  if (!bases) return -1;
  int count = 0;
  // The local pattern leaves out names with "@" in front, since the folders of domains may lie in
  // the same share. The others go down through domain and number to the user.
  for (const auto &[type, base, pattern] : {std::tuple(AUTH_LOCAL, bases->local, "/[^@]*"),
                                            {AUTH_DOMAIN, bases->directory, "/@DH-*/*/*"},
                                            {AUTH_LDAP, bases->directory, "/@LH-*/*/*"}}) {
    // A kind that wasn't asked for, or whose share is missing, adds 0 and is no failure.
    const int found = authTypes & type && !base.empty() ? AddFolders(base + pattern, paths) : 0;
    if (found < 0) return -1;
    count += found;
  }
  return count;
}

// The two halves differ: for local users the paths are built from their names, whether or not the
// folders exist, while for directory users only folders found on the disk are added.
int TEBOServiceHomeEnumRecyclePath(PTLIBSZLIST *paths) {
  const AsRoot root;
  if (INVALID(!paths || !*paths)) return -1;
  const auto bases = FindBases();
  if (!bases) return -1;
  StringList users;
  if (!bases->local.empty() && TLIBUserEnum(&users.get, AUTH_LOCAL, nullptr) < 0) return -1;
  for (const char *user : users)
    if (TLIBCSzListPush(paths, (bases->local + '/' + user + "/#recycle").c_str()) < 0) return RECORD(kErrNoMemory);
  for (const char *pattern : {"/@DH-*/*/*/#recycle", "/@LH-*/*/*/#recycle"})
    if (!bases->directory.empty() && AddFolders(bases->directory + pattern, paths) < 0) return -1;
  return 0;
}
