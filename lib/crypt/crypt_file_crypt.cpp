#include "common/common.h"

#include <tebosdk/crypt.h>

#include "crypt/crypt_internal.h"

namespace {

int Transform(int from, int to) {
  Rotor rotor;
  char block[65536];
  for (;;) {
    const ssize_t count = read(from, block, sizeof block);
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) return FAIL(kErrRead, "Failed to read data. (%s) ", strerror(errno));
    if (count == 0) return 0;
    rotor.Transform(block, static_cast<size_t>(count), block);
    if (!WriteAll(to, {block, static_cast<size_t>(count)}))
      return FAIL(kErrWrite, "Failed to write date. (%s) ", strerror(errno));
  }
}

int Rewrite(int from, const struct stat &old, const char *path, const std::string &beside) {
  const Fd to = Open(beside.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_NOFOLLOW, 0600);
  if (!to) return FAIL(kErrOpen, "Failed to open target file.(%s) ", strerror(errno));
  if (Transform(from, to.Get()) < 0) return -1;
  if (!KeepRights(path, old, to)) return FAIL(kErrWrite, "Failed to keep the rights of %s, errno=%m", path);
  if (fsync(to.Get()) != 0) return FAIL(kErrWrite, "TEBOFileCrypt: fsync failed");
  if (rename(beside.c_str(), path) != 0) return FAIL(kErrRename, "Failed to rename %s, errno=%m", beside.c_str());
  return 0;
}

}  // namespace

int TEBOFileCrypt(const char *path) {
  if (INVALID(!path)) return -1;
  const std::string file = FollowLinks(path);
  const Fd from = Open(file.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);  // a pipe would wait for its other end
  struct stat old;
  if (!from || fstat(from.Get(), &old) != 0) return FAIL(kErrOpen, "Failed to open source file.(%s) ", strerror(errno));
  // Under its other names it would stay as it was.
  if (!S_ISREG(old.st_mode) || old.st_nlink > 1)
    return FAIL(kErrNotSupported, "%s is no file or has several names", path);
  if (TEBOICryptInit() < 0) return -1;
  const std::string beside = Format("%s.%d", file.c_str(), getpid());
  unlink(beside.c_str());  // left by a process of the same number that was killed
  const int result = Rewrite(from.Get(), old, file.c_str(), beside);
  if (result < 0) unlink(beside.c_str());
  return result;
}
