/*
 * Works out from which time on a file counts as changed, though the clock may be set back
 * meanwhile. The beginning is kept on the clock that runs from the machine's start, and Look can
 * only lower ahead_; their sum is Since(). NoteAt writes both to the copy, Look and GoOnFrom renew
 * that note, and Of reads it in another process.
 */
#include "common/common.h"

#include "common/moves/copy_clock.h"

#include <sys/xattr.h>

#include "common/files.h"

namespace {

constexpr char kNote[] = "trusted.tebo.copy-begun";  // "MACHINE'S START|begun|ahead"

int64_t ReadClock(clockid_t clock) {
  timespec now{};
  clock_gettime(clock, &now);
  return Nanoseconds(now.tv_sec, now.tv_nsec);
}

std::string ThisStart() { return ReadFirstLine("/proc/sys/kernel/random/boot_id").value_or(""); }

}  // namespace

// The coarse clock is the one that files are marked with. It is read first: so the other one can't make it seem further ahead.
CopyClock::CopyClock() : time_(ReadClock(CLOCK_REALTIME_COARSE)) {
  begun_ = ReadClock(CLOCK_BOOTTIME);
  ahead_ = time_ - begun_;
}

CopyClock CopyClock::Of(const std::string &copy) {
  CopyClock clock;
  constexpr int64_t kCentury = 100LL * 365 * 86400;
  // Without a note from this start, the beginning lies a century before it, so that files count as
  // changed.
  clock.begun_ = Nanoseconds(-kCentury), clock.time_ = INT64_MAX;
  char note[128];
  const ssize_t length = lgetxattr(copy.c_str(), kNote, note, sizeof note);
  const auto parts = Split({note, static_cast<size_t>(std::max<ssize_t>(length, 0))}, "|");
  if (parts.size() != 3 || parts[0] != ThisStart()) return clock;
  const auto begun = ParseNumber<int64_t>(parts[1]), ahead = ParseNumber<int64_t>(parts[2]);
  if (begun && ahead) clock.begun_ = *begun, clock.ahead_ = std::min(clock.ahead_, *ahead);
  return clock;
}

CopyClock CopyClock::From(int64_t since) {
  CopyClock clock;
  clock.begun_ = since - clock.ahead_, clock.time_ = INT64_MAX;
  return clock;
}

void CopyClock::Forget(const std::string &copy) { lremovexattr(copy.c_str(), kNote); }

int64_t CopyClock::Look() {
  const int64_t time = ReadClock(CLOCK_REALTIME_COARSE), now = ReadClock(CLOCK_BOOTTIME);
  // Begun at 400 s with the clock at 1000, ahead_ is 600. Set back by 100, the clock shows 950 at
  // 450 s: ahead_ falls to 500 and Since() to 900, so a file written now is still new.
  ahead_ = std::min(ahead_, time - now);
  if (ahead_ < noted_ && !copy_.empty()) NoteAt(copy_);
  return now;
}

void CopyClock::GoOnFrom(int64_t moment) {
  begun_ = moment;
  if (!copy_.empty()) NoteAt(copy_);
}

void CopyClock::NoteAt(const std::string &copy) {
  copy_ = copy;
  // From 600 s it notes 599: a fall to 599.5 is covered by that and writes nothing.
  noted_ = ahead_ - Nanoseconds(1);  // so that not every tick is another one
  const std::string note =
      Format("%s|%lld|%lld", ThisStart().c_str(), static_cast<long long>(begun_), static_cast<long long>(noted_));
  lsetxattr(copy.c_str(), kNote, note.data(), note.size(), 0);
}
