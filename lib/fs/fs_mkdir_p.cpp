/*
 * Makes a folder together with those above it that don't exist yet. It goes down the path name by
 * name, each looked up from the descriptor of the folder before it, so renaming a folder on the
 * way can't lead the rest astray. Owner and mode are given only to folders that are made here, not
 * to those found.
 */
#include "common/common.h"

#include <tebosdk/fs.h>

namespace {

struct NewFolder {
  uid_t uid;
  gid_t gid;
  mode_t mode;
  // The largest number stands for an owner or group that isn't asked for; if just one is given,
  // MakeFolder fills in the caller's own for the other.
  bool Owned() const { return uid != UINT32_MAX || gid != UINT32_MAX; }
};

// File systems without owners and modes refuse them, and do without.
bool Refused(int result) { return result != 0 && errno != EPERM; }

// Makes a folder and opens it. It gets its owner and mode by its descriptor: nobody can put another one in its place.
Fd MakeFolder(int parent, const char *name, const NewFolder &as) {
  const bool hasMode = as.mode != static_cast<mode_t>(-1);
  // Group and others get nothing until the owner is right: 0775 is made as 0700 first. The mode
  // comes after the owner, since a change of owner may clear set-id bits, and fchmod isn't cut by
  // the umask.
  if (mkdirat(parent, name, hasMode ? as.mode & 0700 : 0777) != 0) return Fd();
  // Not O_PATH, as fchown and fchmod refuse such a descriptor.
  Fd folder(openat(parent, name, O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!folder) return folder;
  const uid_t uid = as.uid == UINT32_MAX ? geteuid() : as.uid;
  const gid_t gid = as.gid == UINT32_MAX ? getegid() : as.gid;
  if ((as.Owned() && Refused(fchown(folder.Get(), uid, gid))) || (hasMode && Refused(fchmod(folder.Get(), as.mode))))
    return Fd();
  return folder;
}

}  // namespace

int TEBOFSMkdirP(const char *path, const char **end, int replace, uid_t uid, gid_t gid, mode_t mode) {
  if (INVALID(!path || !*path)) return -1;
  Fd folder = Open(*path == '/' ? "/" : ".", O_PATH | O_DIRECTORY);
  const char *rest = path + strspn(path, "/");
  while (folder && *rest) {
    const std::string name(rest, strcspn(rest, "/"));
    rest += name.size();
    // Set before the work on the name, so that after a failure it points just behind the name that
    // failed: at "/c" if "b" fails in "/a/b/c".
    if (end) *end = rest;
    rest += strspn(rest, "/");
    const auto enter = [&] { return Fd(openat(folder.Get(), name.c_str(), O_PATH | O_DIRECTORY | O_CLOEXEC)); };
    const auto make = [&] { return MakeFolder(folder.Get(), name.c_str(), {uid, gid, mode}); };
    Fd next = enter();
    if (!next) next = make();
    if (!next && errno == EEXIST) next = enter();  // another process was faster
    struct stat file;
    // The link itself is looked at: one that leads nowhere is treated like a file, and replacing
    // removes the link. A link to a folder was entered above.
    if (!next && fstatat(folder.Get(), name.c_str(), &file, AT_SYMLINK_NOFOLLOW) == 0 && !S_ISDIR(file.st_mode)) {
      if (!replace) return errno = *rest ? ENOTDIR : EEXIST, RECORD(*rest ? kErrNotFolder : kErrExists);
      if (unlinkat(folder.Get(), name.c_str(), 0) != 0) return RECORD(kErrUnlink);
      next = make();
    }
    if (!next) return RECORD(kErrMakeFolder);
    folder = std::move(next);
  }
  if (!folder) return RECORD(kErrOpen);
  if (end) *end = path + strlen(path);
  return 0;
}
