/*
 * Removes a file, a link or a whole folder, going from one open folder to the next by single
 * names, so that below the parent no symbolic link is followed. The path form of RemoveTree opens
 * the parent and passes the last name on; the other form has the content deleted first and then
 * removes the emptied folder. Empty drives that walk without recursion: ListFolder gives it the
 * entries, and a Descent holds the folders on the way down. Failures travel in errno until they
 * are reported.
 */
#include "common/common.h"

#include "common/tree.h"

#include <sys/sysmacros.h>

#include "common/kernel/mounts.h"

namespace {

// Limits the descriptors of one Descent, however deep the tree: at 33 levels the second is closed,
// so the top and the lowest 31 stay open.
constexpr size_t kOpenLevels = 32;
constexpr int kFolder = O_RDONLY | O_DIRECTORY | O_CLOEXEC;

// 0, also when there was nothing; else errno.
int Unlink(int folder, const std::string &name, int flags) {
  return unlinkat(folder, name.c_str(), flags) == 0 || errno == ENOENT ? 0 : errno;
}

// Deletes what the folder holds, as far as that goes. 0 or the first errno, with the name that it was about.
int Empty(Fd top, std::string *culprit) {
  Descent way(std::move(top));
  // Grows and shrinks in step with the levels of the Descent, as begin adds a list even where
  // listing fails.
  std::vector<std::vector<std::string>> left;  // at each level, the folders still to be emptied: the last one is next
  int error = way ? 0 : errno;
  // Later errors are dropped, but the walk goes on and deletes what it can.
  const auto note = [&](int code, const std::string &name) {
    if (code && !error) *culprit = name, error = code;
  };
  const auto begin = [&] {
    auto &folders = left.emplace_back();
    auto entries = way.IsOnMountOfTop() ? ListFolder(way.Folder()) : (errno = EXDEV, std::nullopt);
    if (!entries) return note(errno, ".");
    for (FolderEntry &entry : *entries) {
      if (entry.type == DT_DIR)
        folders.push_back(std::move(entry.name));
      else
        note(Unlink(way.Folder(), entry.name, 0), entry.name);
    }
  };
  if (way) begin();
  while (!left.empty()) {
    if (!left.back().empty()) {
      const std::string name = left.back().back();
      if (way.Enter(name)) {
        begin();
      } else {
        // A folder that somebody else has removed meanwhile counts as done.
        if (errno != ENOENT) note(errno, name);
        left.back().pop_back();
      }
      continue;
    }
    left.pop_back();
    if (left.empty()) break;
    // Without the right parent the remaining names would be looked up in a wrong folder, so the
    // walk ends here.
    if (!way.Leave()) return note(errno, ".."), error;
    // The name stayed in the parent's list during the visit, and only now, with the folder
    // emptied, can it be removed.
    const std::string name = std::move(left.back().back());
    left.back().pop_back();
    note(Unlink(way.Folder(), name, AT_REMOVEDIR), name);
  }
  return error;
}

int EmptyUnmounted(Fd top, const std::string &shown, Place caller) {
  char path[PATH_MAX];  // where it lies now, whatever led there
  ssize_t length = readlink(Format("/proc/self/fd/%d", top.Get()).c_str(), path, sizeof path);
  // No mount table names what lies deeper than a path can say; the way down doesn't enter a mount there either.
  if (length < 0 && errno == ENAMETOOLONG) length = 0;
  if (length < 0) return FAIL_AT(caller, kErrUnlink, "Failed to find out where %s lies, errno=%m", shown.c_str());
  const auto mounts = ReadMounts(caller);
  if (!mounts) return -1;
  // Checked before anything is deleted, so that a refusal leaves the tree whole.
  for (const Mount &mount : *mounts)
    if (length > 0 && mount.IsBelow({path, static_cast<size_t>(length)}))
      return FAIL_AT(caller, kErrUnlink, "%s stays: %s is mounted", shown.c_str(), mount.path.c_str());
  std::string culprit;
  const int error = Empty(std::move(top), &culprit);
  if (!error) return 0;
  errno = error;
  return FAIL_AT(caller, kErrUnlink, "Failed to remove %s: '%s' in it, errno=%m", shown.c_str(), culprit.c_str());
}

}  // namespace

// When the top can't be opened or examined, no level is stored and errno tells why.
Descent::Descent(Fd top) {
  Level level{"", std::move(top), 0, 0, 0};
  if (level.folder && Examine(&level)) levels_.push_back(std::move(level));
}

bool Descent::Examine(Level *level) {
  struct statx status {};
  if (statx(level->folder.Get(), "", AT_EMPTY_PATH, STATX_INO | STATX_MNT_ID, &status) != 0) return false;
  level->device = makedev(status.stx_dev_major, status.stx_dev_minor);
  level->inode = status.stx_ino;
  // An older kernel doesn't tell mounts apart, only devices.
  level->mount = status.stx_mask & STATX_MNT_ID ? status.stx_mnt_id : level->device;
  return true;
}

// Each level's name ends in a slash and the top's is empty: inside a and then b, the name c gives
// "a/b/c".
std::string Descent::WayTo(const std::string &name) const {
  std::string way;
  for (const Level &level : levels_) way += level.name;
  return way + name;
}

bool Descent::Enter(const std::string &name) {
  Level level{name + '/', Fd(openat(Folder(), name.c_str(), kFolder | O_NOFOLLOW)), 0, 0, 0};
  if (!level.folder || !Examine(&level)) return false;
  levels_.push_back(std::move(level));
  if (levels_.size() > kOpenLevels) levels_[levels_.size() - kOpenLevels].folder.Reset();  // the top stays open
  return true;
}

// Where Enter has closed the parent, it is opened again through ".." of the folder being left,
// which therefore must stay open until then.
bool Descent::Leave() {
  const Fd below = std::move(levels_.back().folder);
  levels_.pop_back();
  Level &level = levels_.back();
  if (level.folder) return true;
  Level above{"", Fd(openat(below.Get(), "..", kFolder)), 0, 0, 0};
  if (!above.folder || !Examine(&above)) return false;
  // If the folder was moved during the visit, ".." leads elsewhere; device and inode reveal that.
  if (above.device != level.device || above.inode != level.inode) return errno = ESTALE, false;
  level.folder = std::move(above.folder);
  return true;
}

Fd OpenBelow(int folder, std::string_view path) {
  Fd below(openat(folder, ".", O_PATH | kFolder));
  for (const std::string_view name : Split(path, "/"))
    if (below) below = Fd(openat(below.Get(), std::string(name).c_str(), O_PATH | kFolder | O_NOFOLLOW));
  return below;
}

std::optional<std::vector<FolderEntry>> ListFolder(int folder) {
  // Opening "." anew gives a read position of its own, and also works where the caller's
  // descriptor is O_PATH.
  const Dir listing(fdopendir(openat(folder, ".", kFolder)));
  if (!listing) return std::nullopt;
  std::vector<FolderEntry> entries;
  // A null from readdir means the end or an error, and only errno, cleared before each call, tells
  // which.
  while (const dirent *entry = (errno = 0, readdir(listing.get()))) {
    if (strcmp(entry->d_name, ".") == 0 || strcmp(entry->d_name, "..") == 0) continue;
    unsigned char type = entry->d_type;
    struct stat status;
    // Some file systems leave the type out; links are not followed, so one to a folder is still
    // deleted as a link.
    if (type == DT_UNKNOWN && fstatat(folder, entry->d_name, &status, AT_SYMLINK_NOFOLLOW) == 0)
      type = IFTODT(status.st_mode);
    entries.push_back({entry->d_ino, type, entry->d_name});
  }
  if (errno) return std::nullopt;
  std::sort(entries.begin(), entries.end(),
            [](const FolderEntry &a, const FolderEntry &b) { return a.inode < b.inode; });
  return entries;
}

int RemoveTree(int folder, const std::string &name, Place caller) {
  if (name.empty() || name == "." || name == ".." || name.find('/') != std::string::npos)
    return FAIL_AT(caller, kErrBadParameter, "'%s' can't be removed", name.c_str());
  // A file or a symbolic link fails to open here with ENOTDIR or ELOOP and is unlinked itself,
  // never its target.
  if (Fd top(openat(folder, name.c_str(), kFolder | O_NOFOLLOW)); top) {
    if (EmptyUnmounted(std::move(top), name, caller) < 0) return -1;
  } else if (errno == ENOENT) {
    return 0;
  } else if (errno != ENOTDIR && errno != ELOOP) {
    return FAIL_AT(caller, kErrUnlink, "Failed to open %s, errno=%m", name.c_str());
  } else if (Unlink(folder, name, 0) == 0) {
    return 0;
  }
  if (Unlink(folder, name, AT_REMOVEDIR) == 0) return 0;
  return FAIL_AT(caller, kErrUnlink, "Failed to remove %s, errno=%m", name.c_str());
}

int RemoveTree(const std::string &path, Place caller) {
  // Trailing slashes are skipped: "/a/b//" gives end 4 and name 3, so "b" is removed in "/a/". For
  // "/" end is 0, and the empty name passed on is refused.
  const size_t end = path.find_last_not_of('/') + 1, name = path.rfind('/', end ? end - 1 : 0) + 1;
  const std::string above = name ? path.substr(0, name) : ".";
  const Fd folder = Open(above.c_str(), O_PATH | O_DIRECTORY);
  if (!folder && errno == ENOENT && !path.empty()) return 0;
  if (!folder) return FAIL_AT(caller, kErrUnlink, "Failed to open %s, errno=%m", above.c_str());
  return RemoveTree(folder.Get(), end ? path.substr(name, end - name) : "", caller);
}
