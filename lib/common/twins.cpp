/*
 * Remembers by device and inode where a source file's copy went, and hands it out again only while
 * copy and source still match.
 */
#include "common/common.h"

#include "common/twins.h"

#include "common/copied_time.h"

void Twins::Note(const struct stat &file, const std::string &way, const struct stat &copy) {
  // Another name changes the copy's ctim, so it must be noted again or the next Find gives
  // nothing.
  copies_[{file.st_dev, file.st_ino}] = {way, copy.st_ctim};
}

Fd Twins::Find(const struct stat &file, const Descent &copy) const {
  const auto found = copies_.find({file.st_dev, file.st_ino});
  if (found == copies_.end()) return Fd();
  const auto &[way, changed] = found->second;
  // For "a/b" this opens "a/", for "b" the top itself, as npos + 1 is 0.
  const Fd folder = OpenBelow(copy.Top(), way.substr(0, way.rfind('/') + 1));
  Fd twin(folder ? openat(folder.Get(), BaseName(way), O_RDONLY | O_NOFOLLOW | O_CLOEXEC | O_NONBLOCK) : -1);
  struct stat now;
  const bool isSame = twin && fstat(twin.Get(), &now) == 0 && now.st_ctim.tv_sec == changed.tv_sec &&
                      now.st_ctim.tv_nsec == changed.tv_nsec && now.st_size == file.st_size &&
                      HasSameTime(file.st_mtim, now.st_mtim);
  return isSame ? std::move(twin) : Fd();
}
