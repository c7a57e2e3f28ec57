// When a copy of a folder was begun that others go on using. What they change meanwhile is known by the times of their files, which
// are wrong where the clock is set back, as by a time server after an empty battery: so it is compared over and over with the one
// that nobody can set.
#pragma once

#include <stdint.h>
#include <time.h>

#include <string>

inline int64_t Nanoseconds(int64_t seconds, int64_t rest = 0) { return seconds * 1'000'000'000 + rest; }

class CopyClock {
 public:
  CopyClock();  // now
  // That of a copy which another process has begun. Where nobody can tell, as after a restart, all counts as changed.
  static CopyClock Of(const std::string &copy);
  static CopyClock From(int64_t since);  // what Since() has given to another process
  static void Forget(const std::string &copy);

  int64_t Look();                 // before each file; gives the moment
  void GoOnFrom(int64_t moment);  // what has changed until that look is in the copy
  // Leaves a note for a process that goes on with the copy: again when that has another name.
  void NoteAt(const std::string &copy);
  void StopNoting() { copy_.clear(); }

  // All in nanoseconds. Nothing that was changed since has an earlier time.
  int64_t Since() const { return begun_ + ahead_; }
  // Whether a file with that time may have changed since. In whole seconds, that of a file system with units of two.
  bool IsNew(const timespec &time) const {
    return Nanoseconds(time.tv_sec + (time.tv_nsec ? 0 : 2), time.tv_nsec) >= Since();
  }
  // The clock's own time at the beginning: what is older isn't of this copy. None is when another process has begun it.
  int64_t Begun() const { return time_; }

 private:
  int64_t begun_;  // after the machine's start
  int64_t ahead_;  // by how much the clock is ahead of that, at least
  int64_t time_;
  int64_t noted_ = INT64_MAX;
  std::string copy_;
};

// For TEBOCopyDirectoryInUse.
inline void LookAtClock(void *clock) { static_cast<CopyClock *>(clock)->Look(); }
