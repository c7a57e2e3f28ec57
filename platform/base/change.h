// Reading, changing and replacing a whole file, so that no process undoes what another one has just written.
//
//   const int code = ChangeFile("/etc/ntp.conf", [&](std::string &text) {
//     text += server;
//     return true;  // false: nothing to write
//   });
//   if (code) return FAIL(code, "Failed to change ntp.conf, errno=%m");
//
// Where more than one step stands between reading and writing:
//
//   FileChange file(path, {.create = true, .mode = 0600});
//   if (!file) return FAIL(file.Code(), "Failed to read %s, errno=%m", path);
//   ... file.text ...
//   if (const int code = file.Save()) return FAIL(code, "Failed to write %s, errno=%m", path);
//
// The file is locked until the object's end or the function's. Only users who may replace the file can lock it, and
// each thread excludes all others, of this process too. One that holds a file can take it again, also through the core
// library; but what an inner change writes the outer one's Save would undo. Reading needs no lock.
#pragma once

#include "base/deadline.h"
#include "base/forks.h"
#include "base/lock_file.h"
#include "base/lock_log.h"
#include "base/replace.h"

struct ChangeOptions {
  bool create = false;  // a missing file is an empty text; else it is a failure: kErrOpen with ENOENT
  mode_t mode = 0644;   // of a file that was missing
  int seconds = 30;     // how long to wait for others; then kErrLock
};

// The lock of one file. A lock on the file itself would go when it is replaced, and every user who may read the file
// could hold it.
class ChangeLock {
 public:
  // Where only root can replace a file, the lock is a place of its own in a file that only root can open. Elsewhere a lock
  // file stands beside the file while it is held, open to those who may write there.
  ChangeLock(const std::string &path, int seconds) {
    const size_t name = path.rfind('/') + 1;
    if (stat((path.substr(0, name) + ".").c_str(), &folder_) != 0) {
      code_ = TLIBC_ERR_OPEN;
      return;
    }
    const bool sticky = folder_.st_mode & S_ISVTX, othersWrite = folder_.st_mode & 022;
    beside_ = folder_.st_uid != 0 || (othersWrite && !(sticky && geteuid() == 0));
    lockPath_ = beside_ ? path.substr(0, name) + "." + path.substr(name) + ".lock" : kRootsLocks;
    // It stays open with the lock: some file systems give a folder another inode once nobody has it open.
    if (!beside_)
      open_ = KeptFromForks::Opened([&] { return Open(path.substr(0, name).append(".").c_str(), O_RDONLY); });
    if (open_) fstat(open_.Get(), &folder_);
    uint64_t hash = 14695981039346656037U;  // FNV-1a: the same in programs of 32 and 64 bits
    const auto add = [&](uint64_t value) { hash = (hash ^ value) * 1099511628211U; };
    add(folder_.st_dev), add(folder_.st_ino);
    for (const char letter : std::string_view(path).substr(name)) add(static_cast<unsigned char>(letter));
    place_ = static_cast<off_t>(hash >> 25) * kPlaceSize;
    for (Deadline end(seconds); (code_ = Take()) == TLIBC_ERR_LOCK && errno != ENOLCK && end.Sleep();) {
    }
    if (holder_) LogLock("%s %s", seconds ? "takes" : "tries", (name_ = path).c_str());
  }
  ~ChangeLock() {
    if (holder_ != gettid()) return;  // another object's, or inherited by a forked child
    const int saved = errno;
    LogLock("leaves %s", name_.c_str());
    if (beside_) unlink(lockPath_.c_str());
    SetLock(file_, F_UNLCK, place_,
            kPlaceSize);  // a forked child may still have the descriptor: closing it is not enough
    errno = saved;
  }
  ChangeLock(const ChangeLock &) = delete;
  ChangeLock &operator=(const ChangeLock &) = delete;
  int Code() const { return code_; }  // 0: held

 private:
  static constexpr off_t kPlaceSize = 1 << 23;  // above every thread's number

  int Take() {
    bool made = false;
    const auto open = [&] { return OpenLockFile(lockPath_, 0600, &made); };
    for (int tries = 0; !(file_ = KeptFromForks::Opened(open)); tries++) {
      const int why = errno;
      // Another user's lock file, until it goes; or another process is making it this moment.
      if (why == EEXIST || (why == EACCES && beside_ && lstat(lockPath_.c_str(), &other_) == 0)) return TLIBC_ERR_LOCK;
      if (why == EACCES && beside_ && tries < 9) continue;  // it may have gone between the two looks
      errno = why;
      return TLIBC_ERR_OPEN;
    }
    if (made && beside_ && !(folder_.st_mode & S_ISVTX)) {
      const mode_t writers = folder_.st_mode & 0222;
      if (fchown(file_.Get(), folder_.st_uid, folder_.st_gid) == 0) fchmod(file_.Get(), writers | writers << 1);
    }
    // A lock is as long as its holder's number, by which a thread knows its own.
    if (!SetLock(file_, F_WRLCK, place_, gettid())) {
      struct flock other = LockPlace(F_WRLCK, place_, 1);
      const bool own =
          fcntl(file_.Get(), F_OFD_GETLK, &other) == 0 && other.l_type == F_WRLCK && other.l_len == gettid();
      return own ? 0 : TLIBC_ERR_LOCK;
    }
    if (beside_ && !IsStillAt(file_, lockPath_)) return TLIBC_ERR_LOCK;  // the last holder has just removed it
    holder_ = gettid();
    return 0;
  }

  struct stat folder_ {
  }, other_{};
  std::string lockPath_, name_;
  bool beside_ = false;
  off_t place_ = 0;
  Fd open_, file_;
  pid_t holder_ = 0;
  int code_ = 0;
};

class FileChange {
 public:
  explicit FileChange(const std::string &path, ChangeOptions options = {})
      : path_(FollowLinks(path)), mode_(options.mode), lock_(path_, options.seconds), code_(lock_.Code()) {
    if (code_) return;
    const Fd fd = Open(path_.c_str(), O_RDONLY | O_NOFOLLOW | O_NONBLOCK);  // a pipe in its place holds nobody up
    if (fd) old_ = ReadAll(fd.Get());
    if (!old_ && !(!fd && errno == ENOENT && options.create)) code_ = fd ? TLIBC_ERR_READ : TLIBC_ERR_OPEN;
    text = old_.value_or("");
  }
  explicit operator bool() const { return code_ == 0; }
  int Code() const { return code_; }  // why not, with errno

  // Replaces the file by the text, unless it is the same. 0, or the error code to record, with errno.
  int Save() { return text == old_ ? 0 : ReplaceFile(path_, text, mode_); }

  std::string text;

 private:
  std::string path_;
  mode_t mode_;
  ChangeLock lock_;
  int code_;
  std::optional<std::string> old_;
};

// Calls change(std::string &text), which says whether to write. 0, or the error code to record, with errno.
template <class Change>
int ChangeFile(const std::string &path, Change change, ChangeOptions options = {}) {
  FileChange file(path, options);
  if (!file) return file.Code();
  return change(file.text) ? file.Save() : 0;
}
