#include "common/common.h"

#include "base/change.h"
#include "common/folders.h"
#include "share/share_internal.h"

namespace {

constexpr char kMark[] = "/usr/tebo/etc/.teboshare.changed";

// The mark for which this process tells Samba, or has failed to. It doesn't begin with that between two changes of its own.
struct {
  pid_t process;  // not its forked children
  timespec made;
} own;

bool IsMarked(bool *byThis) {
  struct stat mark;
  if (lstat(kMark, &mark) != 0) return false;
  *byThis =
      own.process == getpid() && own.made.tv_sec == mark.st_ctim.tv_sec && own.made.tv_nsec == mark.st_ctim.tv_nsec;
  return true;
}

void TakeMark() {
  struct stat mark;
  if (lstat(kMark, &mark) == 0) own = {getpid(), mark.st_ctim};
}

}  // namespace

int MarkSharesChanged(Place caller) {
  const AsRoot root;
  bool byThis = false;
  if (IsMarked(&byThis) && byThis) return 0;
  // Where there is one, its maker may have been killed before it was on the disk. Its time tells that it is this process's now.
  if ((utimensat(AT_FDCWD, kMark, nullptr, AT_SYMLINK_NOFOLLOW) != 0 &&
       !Open(kMark, O_WRONLY | O_CREAT | O_EXCL, 0600)) ||
      !IsSynced(std::string(kMark, strrchr(kMark, '/'))))
    return FAIL_AT(caller, kErrWrite, "Failed to make %s, errno=%m", kMark);
  TakeMark();
  return 0;
}

void UnmarkSharesChanged() {
  if (remove(kMark) == 0) own = {};
}

void FinishLeftShares() {
  const AsRoot root;
  bool byThis = false;
  if (!root || !IsMarked(&byThis) || byThis) return;
  const KeepRecord keep;
  const FileLock lock(LOCK_SHARE | TLIBC_LOCK_SHARED, 5);
  if (!lock) return;
  const ChangeLock file(FollowLinks(kSambaConf), 5);  // of many readers who come at once, one does it
  if (file.Code() || !IsMarked(&byThis)) return;
  TakeMark();
  const ShareDb db(TEBOShareDBOpen());
  if (db && TEBOShareDBDump(db.get()) == 0)
    LOG(LOG_WARNING, "Samba is told of shares that a killed process has changed");
}
