// Several files that change as one, such as the account files: all of them or none, whatever interrupts.
#pragma once

#include <sys/types.h>

#include <string>
#include <vector>

#include "base/change.h"
#include "common/failure.h"

// A file that is replaced as a whole. One that exists keeps its owner and mode; with kGone, and no text, it goes.
struct NewText {
  std::string path, text;
  mode_t mode;
};
inline constexpr mode_t kGone = 0;
// Bytes that change where they stand, for files that other programs write in place. Both texts have one length.
struct Patch {
  std::string path;
  off_t offset;
  std::string old, now;
};

// Held from the first look at such files to the end of their change: one at a time. What a killed change has left half-way
// is completed first.
class TogetherLock {
 public:
  explicit TogetherLock(const std::string &journal, int seconds = 30, Place caller = Here());
  explicit operator bool() const { return isReady_; }

 private:
  ChangeLock lock_;
  bool isReady_;
};

// The journal is the path of a file that exists only meanwhile. Callers hold a TogetherLock, or the locks of all files and
// have called FinishTogether before they read them. 0; -1 and nothing has changed.
int ReplaceTogether(const std::string &journal, const std::vector<NewText> &texts,
                    const std::vector<Patch> &patches = {}, Place caller = Here());

// Completes what a killed process has left half-way, or takes it back. 0, also when there was nothing; or -1.
int FinishTogether(const std::string &journal, Place caller = Here());
