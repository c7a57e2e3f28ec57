#include "common/common.h"

#include <tebosdk/home.h>
#include <tebosdk/user.h>

#include "common/accounts/homes.h"
#include "common/time_limit.h"
#include "fs/fs_internal.h"

namespace {

constexpr unsigned int kImageOrRemote = FS_FILTER_ISO9660 | FS_FILTER_UDF | FS_FILTER_CIFS;

bool IsMounted(const std::string &path) {
  const auto mounts = ReadMounts();
  return !mounts || std::any_of(mounts->begin(), mounts->end(), [&](const Mount &each) { return each.path == path; });
}

// A file server that is gone blocks each process that looks at its folder, for minutes: then the folder is detached
// without a look.
bool Unmount(const std::string &path) {
  constexpr int kSeconds = 5, kStopped = 124;                 // what the limit's own answers begin with
  constexpr char kMountHelper[] = "/usr/tebo/bin/tebomount";  // it also forgets what it has mounted for a user
  const bool hasTool = access(kMountHelper, X_OK) == 0;
  const int status = Run(
      WithinSeconds(kSeconds, hasTool ? Arguments{kMountHelper, "--remove", path} : Arguments{"/bin/umount", path}));
  if (status >= 0 && status < kStopped) return status == 0;
  return !IsMounted(path) || Run(WithinSeconds(kSeconds, {"/bin/umount", "-l", "-c", path})) == 0 || !IsMounted(path);
}

// Unmounts those of the types that are chosen. The last comes first: it may lie inside another.
template <class Chosen>
int UnmountEach(unsigned int filter, const Chosen &isChosen, Place caller = Here()) {
  const auto mounts = ReadMounts(caller);
  if (!mounts) return -1;
  for (auto mount = mounts->rbegin(); mount != mounts->rend(); ++mount) {
    if (!(TEBOFSType2fsFilter(mount->type.c_str()) & filter) || !isChosen(*mount)) continue;
    if (!Unmount(mount->path)) return FAIL_AT(caller, kErrUnmount, "Fail to umount %s", mount->path.c_str());
  }
  return 0;
}

}  // namespace

int TEBOFSISORemoteUnmount(const char *path, unsigned int filter, int mode) {
  const AsRoot root;
  if (!path) return RECORD(kErrBadParameter);
  if (!(filter & kImageOrRemote)) return 0;
  const std::string folder = ResolveFolder(path);
  return UnmountEach(filter,
                     [&](const Mount &mount) { return mode == 1 ? mount.IsBelow(folder) : mount.path == folder; });
}

int TEBOFSISORemoteUnmountHomeMp(unsigned int authTypes, unsigned int filter) {
  const AsRoot root;
  if (!(authTypes & (AUTH_LOCAL | AUTH_DOMAIN | AUTH_LDAP)) || !(filter & kImageOrRemote)) return 0;
  const bool isRemote = [authTypes] {
    const KeepRecord keep;
    return TEBOServiceRemoteHomeCheck(static_cast<int>(authTypes), nullptr, 0) == 1;
  }();
  const char *const link = isRemote ? kDirectoryHomes : kLocalHomes;
  char target[PATH_MAX];
  const ssize_t length = readlink(link, target, sizeof target);
  if (length < 0) return FAILED("Fail to read the symbolic link '%s' (%m)", link);
  const std::string homes = std::string(target, static_cast<size_t>(length)) + '/';
  return UnmountEach(filter, [&](const Mount &mount) {
    if (!mount.path.starts_with(homes)) return false;
    const std::string_view home = std::string_view(mount.path).substr(homes.size());
    return (authTypes & AUTH_LOCAL && !home.starts_with('@')) ||
           (authTypes & AUTH_DOMAIN && home.starts_with("@DH-")) || (authTypes & AUTH_LDAP && home.starts_with("@LH-"));
  });
}
