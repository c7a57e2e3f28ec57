// Files that exist to be locked.
#pragma once

#include "base/system.h"

// Only root can open it, so no other user can block root's processes: each thing that only root changes has a place in
// it.
inline constexpr char kRootsLocks[] = "/run/tebosdk.lock";

// Others may have put something in the file's place, so no link is followed and nothing is written. It is not opened with
// O_CREAT when it is there: a folder that all may write to can refuse that for another user's file.
inline Fd OpenLockFile(const std::string &path, mode_t mode = 0600, bool *made = nullptr) {
  Fd file = Open(path.c_str(), O_RDWR | O_NOFOLLOW);
  if (file || errno != ENOENT) return file;
  file = Open(path.c_str(), O_RDWR | O_CREAT | O_EXCL, mode);
  if (file && made) *made = true;
  return file;
}

// Whether the path still leads to the open file: a process that waited for a lock may hold that of a deleted file.
inline bool IsStillAt(const Fd &file, const std::string &path) {
  struct stat here, there;
  return fstat(file.Get(), &here) == 0 && lstat(path.c_str(), &there) == 0 && here.st_ino == there.st_ino &&
         here.st_dev == there.st_dev;
}

// A lock of an open file, which belongs to its descriptor: those of the process would end with any close of the file.
inline struct flock LockPlace(short type, off_t start, off_t length) {
  struct flock lock {};
  lock.l_type = type;
  lock.l_whence = SEEK_SET;
  lock.l_start = start;
  lock.l_len = length;
  return lock;
}
inline bool SetLock(const Fd &file, short type, off_t start = 0, off_t length = 0) {
  struct flock lock = LockPlace(type, start, length);
  return fcntl(file.Get(), F_OFD_SETLK, &lock) == 0;
}

// Whether another process has a lock there, asked without taking it: a moment's lock would keep others out.
inline bool IsLocked(const Fd &file, off_t start = 0, off_t length = 0) {
  struct flock lock = LockPlace(F_WRLCK, start, length);
  return fcntl(file.Get(), F_OFD_GETLK, &lock) != 0 || lock.l_type != F_UNLCK;
}
