#include "common/common.h"

#include "common/moves/closed_copy.h"

#include <linux/limits.h>
#include <sys/xattr.h>
#include <teboacl.h>

#include "common/folders.h"
#include "common/moves/move_place.h"
#include "common/tree.h"

// Nobody else gives a folder such a mode.
static constexpr mode_t kClosed = S_ISVTX;

void CloseCopy(const std::string &copy) { chmod(copy.c_str(), kClosed); }

bool IsClosed(const std::string &copy) {
  struct stat status;
  return stat(copy.c_str(), &status) == 0 && (status.st_mode & 07777) == kClosed;
}

// The owner comes first and the mode last: a chown can clear the set-id bits, and a new access
// list changes the group's bits. A failure is logged, and the rest is still tried.
void CopyRights(int from, int to, mode_t mode, bool keepsOwner, bool hasLists) {
  struct stat status;
  if (keepsOwner && (fstat(from, &status) != 0 || fchown(to, status.st_uid, status.st_gid) != 0))
    LOG(LOG_DEBUG, "fchown: (errno:%d %m)", errno);
  std::string value(XATTR_SIZE_MAX, '\0');
  for (const char *list : {"system.posix_acl_access", "system.posix_acl_default"}) {
    const ssize_t length = hasLists ? fgetxattr(from, list, value.data(), value.size()) : -1;
    // Where the folder has no list, the copy loses its own, such as one inherited from the folder
    // above it.
    if (length < 0 ? fremovexattr(to, list) != 0 && errno != ENODATA && errno != EOPNOTSUPP
                   : fsetxattr(to, list, value.data(), static_cast<size_t>(length), 0) != 0)
      LOG(LOG_ERR, "Failed to copy an access-control list, errno=%m");
  }
  const std::string source = Reach(from, "."), target = Reach(to, ".");
  if (hasLists &&
      (TEBOACLCopy(source.c_str(), target.c_str()) < 0 || TEBOACLArchiveCopy(source.c_str(), target.c_str()) < 0))
    LOG(LOG_ERR, "Failed to copy ACL from [%s] to [%s]", source.c_str(), target.c_str());
  if (fchmod(to, mode & 07777) != 0) LOG(LOG_ERR, "Failed to set the mode of a copied folder, errno=%m");
}

// Leaves an open copy alone, so the second call that comes through OpenCopy does no harm.
void GiveRights(const std::string &folder, const std::string &copy, const Rest &rest) {
  if (!IsClosed(copy)) return;
  const Fd from = Open(folder.c_str(), O_RDONLY | O_DIRECTORY), to = Open(copy.c_str(), O_RDONLY | O_DIRECTORY);
  struct stat status {};
  const mode_t own = from && fstat(from.Get(), &status) == 0 ? status.st_mode : mode_t{S_IRWXU};
  if (from && to)
    CopyRights(from.Get(), to.Get(), rest.mode.value_or(own), !rest.options || rest.options->keepOwner == 1,
               rest.hasLists);
  else
    chmod(copy.c_str(), rest.mode.value_or(own));
  IsSynced(copy);  // closed after a power cut, it would let nobody in
}

// The mark goes after the rights: until then the copy still passes for an unfinished one, which
// DiscardCopy may delete.
void OpenCopy(const std::string &folder, const std::string &copy, const Rest &rest) {
  GiveRights(folder, copy, rest);
  FinishCopy(copy);
  CopyClock::Forget(copy);
}
